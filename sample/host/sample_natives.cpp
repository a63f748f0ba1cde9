// The two host functions of the sample game: it prints through one and reads its options from the
// environment through the other.
#include <cstdio>
#include <cstdlib>

#include "guest_memory.h"
#include "sample_calls.h"

namespace {

// The entries are in the order of the option numbers, since ReadOption uses the number as the
// index.
constexpr const char* kOptionVariables[kOptionCount] = {
    "OXBARROW_SAMPLE_STAGE",
    "OXBARROW_SAMPLE_FRAMES",
    "OXBARROW_SAMPLE_AUTO",
    "OXBARROW_SAMPLE_FAULT",
};

// Register 3 holds the guest address of the text, whose zero byte ends the loop; registers 4 and 5
// are printed in hexadecimal.
void PrintLine(CpuContext* c) {
  std::string text;
  for (u32 at = r(3); const u8 letter = Memory::Read8(at); ++at) text += static_cast<char>(letter);
  std::fprintf(stderr, "[sample] %s %x %x\n", text.c_str(), r(4), r(5));
}

void ReadOption(CpuContext* c) {
  // The number is checked before it indexes the table. An unknown option, an unset variable and
  // text without a leading number all give 0.
  const char* value = r(3) < kOptionCount ? std::getenv(kOptionVariables[r(3)]) : nullptr;
  r(3) = value ? static_cast<u32>(std::strtoul(value, nullptr, 10)) : 0;
}

void RegisterNative(u32 address, const char* name, TranslatedFunction function) {
  TranslatedFunctionInfo info;
  info.guestAddress = address;
  info.name = name;
  info.hostEntry = function;
  info.invoke = function;
  info.rawDispatchable = 1;
  info.kind = kNative;
  TranslatedFunctionRegistry::Register(info);
}

// Filling this constant registers both functions during static initialization; the comma
// expression then yields true.
[[maybe_unused]] const bool kRegistered =
    (RegisterNative(kPrintFunction, "sample_print", PrintLine),
     RegisterNative(kOptionFunction, "sample_option", ReadOption), true);

}  // namespace
