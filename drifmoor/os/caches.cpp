// Cache operations. The host has no such caches, so moving data through them is a plain copy, and
// what remains is to tell the renderer which memory was rewritten.
#include <cstdio>
#include <cstring>

#include "bridge/guest_write_generations.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "guest_memory.h"
#include "interrupts/cache_ranges.h"

namespace {

constexpr u32 kLine = 32;

void ReportFailure(const char* name, u32 length, const Memory::AccessViolation& violation) {
  std::fprintf(stderr, "[os] %s: memory access failed @0x%x len=0x%x (%s)\n", name,
               violation.address, length, violation.what());
}

// Both ranges are looked up before a byte moves, and the renderer hears of the copy only when it
// is done. A bad address ends in a line in the log, and the game goes on.
void CopyGuestRange(const char* name, u32 destination, u32 source, u32 length) {
  if (length == 0) return;
  try {
    // The ranges may overlap, which memcpy doesn't allow.
    std::memmove(Memory::GetPointer(destination, length), Memory::GetPointer(source, length),
                 length);
    GxNotifyGuestRamDmaWrite(destination, length);
  } catch (const Memory::AccessViolation& violation) {
    ReportFailure(name, length, violation);
  }
}

// The locked cache moves 1 to 128 lines at a time; 128 is written as 0.
void CopyBlocks(const char* name, CpuContext* context) {
  const GuestCall call(context);
  // Seven bits hold the count: 1 gives 32 bytes, 127 gives 4064, and 0 gives 128 lines or 4096
  // bytes.
  const u32 blocks = call.Argument(2) & 0x7F;
  CopyGuestRange(name, call.Argument(0), call.Argument(1), (blocks != 0 ? blocks : 128) * kLine);
}

}  // namespace

// Invalidating, flushing and storing all end in the same operation; these five differ only in the
// name that they hand on.
void DCInvalidateRange_801a1600(u32 address, u32 length) {
  DcRangeOp("DCInvalidateRange_801a1600", address, length);
}
void DCFlushRange_801a162c(u32 address, u32 length) {
  DcRangeOp("DCFlushRange_801a162c", address, length);
}
void DCStoreRange_801a165c(u32 address, u32 length) {
  DcRangeOp("DCStoreRange_801a165c", address, length);
}
void DCFlushRangeNoSync_801a168c(u32 address, u32 length) {
  DcRangeOp("DCFlushRangeNoSync_801a168c", address, length);
}
void DCStoreRangeNoSync_801a16b8(u32 address, u32 length) {
  DcRangeOp("DCStoreRangeNoSync_801a16b8", address, length);
}

// Clears whole lines, as the cache would, so bytes beside the range are cleared too when it
// doesn't begin and end on a line.
void DCZeroRange_HLE_801a16e4(CpuContext* context) {
  const GuestCall call(context);
  const u32 address = call.Argument(0);
  const u32 length = call.Argument(1);
  if (length == 0) return;
  const u32 start = address & ~(kLine - 1);
  // The part of the first line before the address is added before rounding up. For 0x80001010 and
  // 32 bytes the start is 0x80001000 and the size (32 + 16 + 31) rounded down to 64, which covers
  // both lines touched.
  const u32 size = (length + address % kLine + kLine - 1) & ~(kLine - 1);
  try {
    std::memset(Memory::GetPointer(start, size), 0, size);
    GxNotifyGuestRamDmaWrite(start, size);
  } catch (const Memory::AccessViolation& violation) {
    ReportFailure("DCZeroRange", size, violation);
  }
}

void LCLoadBlocks_HLE_801a1894(CpuContext* context) { CopyBlocks("LCLoadBlocks", context); }
void LCStoreBlocks_HLE_801a18b8(CpuContext* context) { CopyBlocks("LCStoreBlocks", context); }

void LCStoreData_HLE_801a18dc(CpuContext* context) {
  constexpr u32 kPiece = 4096;
  const GuestCall call(context);
  const u32 length = call.Argument(2);
  CopyGuestRange("LCStoreData", call.Argument(0), call.Argument(1), length);
  // The number of 4096-byte pieces, the last one perhaps not full: 4096 bytes give 1, 4097 give 2.
  // It is answered even when the copy failed.
  call.Return((length + kPiece - 1) / kPiece);
}

void LCQueueLength_HLE_801a197c(CpuContext*) {}
// The copies above are finished when they return, so there is nothing to wait for.
void LCQueueWait_HLE_801a1988(CpuContext*) {}
void Cache_Maintenance_Stub() {}
