// Which title runs and where its data is. Titles have no other contents on the host.
#include "diagnostics/trace_budget.h"
#include "drifmoor/nand/functions.h"
#include "drifmoor/os/guest_text.h"
#include "guest_memory.h"
#include "ios/title_identity.h"

#include <cstdio>

namespace {

constexpr s32 kRejected = -1017;
constexpr u32 kTitleKind = 0x00010004;

// The caller brings the budget, so that each kind of mistake is counted for itself. The answer is
// the same whether or not a line is printed.
s32 Reject(const char* function, const char* reason, TraceBudget& log) {
  if (log.Take()) std::fprintf(stderr, "[hle] %s: %s\n", function, reason);
  return kRejected;
}

}  // namespace

s32 contentFastOpenNAND_HLE() { return -106; }
s32 contentReadNAND_HLE() { return -101; }

s32 ESP_InitLib_stub() { return 0; }
s32 ESP_CloseLib_stub() { return 0; }

s32 ESP_GetTitleId_stub(u32 result) {
  static TraceBudget log(1);
  if (result == 0) return Reject("ESP_GetTitleId", "null output pointer, returning error", log);
  // The high word comes first and the low one four bytes on, eight bytes in all.
  Memory::Write32(result, kTitleKind);
  Memory::Write32(result + 4, CurrentVrkTitleIdLo());
  return 0;
}

s32 ESP_GetDataDir_stub(u32 titleHigh, u32 titleLow, u32 result) {
  constexpr const char* kName = "ESP_GetDataDir";
  static TraceBudget nullLog(1), unalignedLog(1);
  if (result == 0) return Reject(kName, "null output pointer, returning error", nullLog);
  // 0x80001010 leaves 16 and is refused; 0x80001020 passes.
  if (result % 32 != 0) {
    return Reject(kName, "output pointer is not 32-byte aligned, returning error", unalignedLog);
  }
  // Widened before the shift, which would push the high word out of 32 bits: 0x00010004 and 0x52
  // give 0x0001000400000052.
  WriteGuestText(result, TitleDataFolder(u64{titleHigh} << 32 | titleLow));
  return 0;
}
