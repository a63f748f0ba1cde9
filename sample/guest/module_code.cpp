// The functions of the relocatable modules, translated for any place of their module in memory:
// every address that depends on it is asked for, and every call goes through the runtime.
#include "guest.h"
#include "rso_modules.h"

namespace {

// Both modules have the same code, at different nominal addresses.
template <u32 kModule, u32 kCode>
struct Code {
  static void Link(CpuContext* c, u32 site) {
    c->lr = PPC_RsoRuntimeAddress(kModule, kCode + site + 4);
  }

  // The address that two instructions hold in their patched halves.
  static u32 Address(u32 site) {
    return PPC_RsoReadImmediate(kModule, kCode + site, 3) +
           PPC_RsoReadImmediate(kModule, kCode + site + 4, 1);
  }

  static void Prolog(CpuContext* c) {
    const Frame frame(c, 0x10);
    r(3) = Address(0x0C);
    Link(c, 0x14);
    PPC_RsoImportCall(c, kModule, kCode + 0x14);
  }
  static void Epilog(CpuContext* c) {
    const Frame frame(c, 0x10);
    Link(c, 0x34);
    PPC_RsoImportCall(c, kModule, kCode + 0x34);
  }
  static void Draw(CpuContext* c) {
    const Frame frame(c, 0x10);
    Link(c, 0x54);
    InvokeIndirectCpu(PPC_RsoRuntimeAddress(kModule, kCode + 0x6C), c);
  }
  static void Colour(CpuContext* c) { r(3) = lw(Address(0x6C)); }
};

using Comets = Code<1, 0x80690078>;
using Title = Code<3, 0x80690080>;

}  // namespace

extern "C" {
void rso1_func_80690078(CpuContext* c) { Comets::Prolog(c); }
void rso1_func_806900A0(CpuContext* c) { Comets::Epilog(c); }
void rso1_func_806900C0(CpuContext* c) { Comets::Draw(c); }
void rso1_func_806900E4(CpuContext* c) { Comets::Colour(c); }
void rso3_func_80690080(CpuContext* c) { Title::Prolog(c); }
void rso3_func_806900A8(CpuContext* c) { Title::Epilog(c); }
void rso3_func_806900C8(CpuContext* c) { Title::Draw(c); }
void rso3_func_806900EC(CpuContext* c) { Title::Colour(c); }
}
