// Unpacks files in the game's memory.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "diagnostics/fatal_report.h"
#include "drifmoor/dvd/functions.h"
#include "drifmoor/dvd/yaz0.h"
#include "guest_memory.h"

namespace {

// It ends in abort and never comes back, which is why the damage cases in the decoder's switch
// need no break.
[[noreturn]] void ReportDamage(u32 source, const std::string& what) {
  std::fprintf(stderr, "[hle] decodeSZS: malformed stream from 0x%x%s\n", source, what.c_str());
  std::fflush(stderr);
  ShowRuntimeFatalPopup("corrupt compressed file",
                        "The game stopped decoding a malformed Yaz0 file.");
  std::abort();
}

// As much of the range as there is memory.
u32 Available(u32 address, u64 wanted) {
  if (Memory::Contains(address, wanted)) return static_cast<u32>(wanted);
  u64 fits = 0;
  // Tries step sizes from the top bit down and keeps each that still fits. With 100 wanted and 37
  // there, the steps 32, 4 and 1 are kept.
  for (u64 step = u64{1} << 31; step != 0; step /= 2) {
    if (fits + step < wanted && Memory::Contains(address, fits + step)) fits += step;
  }
  return static_cast<u32>(fits);
}

}  // namespace

s32 EGG_Decomp_decodeSZS_80218c2c(u32 source, u32 destination) {
  constexpr u32 kHeaderBytes = 16;
  const s32 length = static_cast<s32>(Memory::Read32(source + 4));
  // An empty or negative length goes back as it was read, before the destination is looked at.
  if (length <= 0) return length;
  const u32 size = static_cast<u32>(length);
  if (!Memory::Contains(destination, size)) {
    ReportDamage(source, ", no memory for " + std::to_string(size) + " bytes of output");
  }
  // The file doesn't tell its own length. At most it holds each byte and its flag, and one copy too many.
  const u32 input = source + kHeaderBytes;
  // The 4 covers a flag byte just begun and a copy of three bytes: 16 bytes of output need at most
  // 16 + 2 + 4 = 22. A shorter range is no error by itself, only if the decoder runs out.
  const u32 inputLength = Available(input, u64{size} + size / 8 + 4);
  const Yaz0Result result =
      DecodeYaz0({inputLength != 0 ? Memory::GetPointer(input, inputLength) : nullptr, inputLength},
                 {Memory::GetPointer(destination, size), size});
  switch (result) {
    case Yaz0Result::kDone: return length;
    case Yaz0Result::kReferenceBeforeOutput: ReportDamage(source, ", back-reference before output");
    case Yaz0Result::kOutputOverrun:
      ReportDamage(source, ", output overran " + std::to_string(size) + " bytes");
    case Yaz0Result::kInputEnds: break;
  }
  ReportDamage(source, ", input ends early");
}
