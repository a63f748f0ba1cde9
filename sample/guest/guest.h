// The vocabulary of hand-written guest functions, so that they have the form of translated code.
//
// A guest function works on the registers of its context and on guest memory alone; C++ locals
// stand for intermediate values. All registers live in the context, so nothing needs to be written
// back before a call. Only guest units include this header: its macros imitate generated text.
#pragma once

#include "guest_access.h"
#include "guest_functions.h"
#include "guest_texts.h"
#include "os_hooks.h"
#include "ppc_helpers.h"
#include "quantized_access.h"

// The body of the guest function at an address.
#define G(A) extern "C" void func_##A([[maybe_unused]] CpuContext* c)
#define r(n) (c->gpr[n])

// bl: each call site has a return address of its own.
#define LINK (c->lr = 0x80012000 + 4 * (__LINE__ & 1023))
#define CALL(A) (LINK, func_##A(c), OS_HLE_PollPendingKelvaneIpcInterrupt(c, 0x##A))
// bl to a function that keeps some of its caller's floating-point registers.
#define STUB(A) (LINK, DispatchKnownTranslatedCpuTargetStatic<0x##A>(c))
// bctrl
#define ICALL(address) (LINK, InvokeIndirectCpu((address), c))
// b to another function, as the last thing a function does.
#define TAIL(A) (func_##A(c), (void)OS_HLE_PollPendingKelvaneIpcInterrupt(c, 0x##A))

inline u32 lw(u32 address) { return Guest::Load<u32>(address); }
inline u32 lhz(u32 address) { return Guest::Load<u16>(address); }
inline u32 lbz(u32 address) { return Guest::Load<u8>(address); }
inline f64 lfs(u32 address) { return Guest::LoadFloat32(address); }
inline void sw(u32 address, u32 value) { Guest::Store<u32>(address, value); }
inline void sth(u32 address, u32 value) { Guest::Store<u16>(address, static_cast<u16>(value)); }
inline void stb(u32 address, u32 value) { Guest::Store<u8>(address, static_cast<u8>(value)); }
inline void stfs(u32 address, f64 value) { Guest::StoreFloat32(address, value); }

// A function's stack frame: opened with stwu, the return address above it, closed at the return.
// Registers that the function promised to keep are its own business.
class Frame {
 public:
  Frame(CpuContext* context, u32 size) : c(context) {
    const u32 caller = r(1);
    r(1) = caller - size;
    sw(r(1), caller);
    sw(caller + 4, c->lr);
  }
  ~Frame() {
    r(1) = lw(r(1));
    c->lr = lw(r(1) + 4);
  }
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

 private:
  CpuContext* c;
};
