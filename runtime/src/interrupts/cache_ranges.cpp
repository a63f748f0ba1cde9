// The host has no data cache to manage. What remains of the game's cache operations is their hint
// that memory was rewritten behind the copies that the renderer keeps of it.
#include "interrupts/cache_ranges.h"

#include <cstdio>

#include "bridge/guest_write_generations.h"
#include "guest_memory.h"
#include "os_hooks.h"

namespace {

constexpr u64 kCacheLine = 32;
constexpr u64 kHighestEnd = 0xFFFFFFE0;

}  // namespace

void KelvaneNotifyGuestDcRange(u32 guestAddress, u32 length) noexcept {
  DcRangeOp("KelvaneDcRange", guestAddress, length);
}

void DcRangeOp(const char* name, u32 guestAddress, u32 length) noexcept {
  const u64 end = u64{guestAddress} + length;
  if (length == 0 || end > kHighestEnd) return;
  const u32 start = guestAddress & ~static_cast<u32>(kCacheLine - 1);
  const u32 size = static_cast<u32>(((end + kCacheLine - 1) & ~(kCacheLine - 1)) - start);
  if (Memory::Contains(start, size)) {
    GxNotifyGuestRamDmaWrite(start, size);
  } else {
    std::fprintf(stderr, "[os] %s: range 0x%x len=0x%x outside guest memory; skipping\n", name,
                 start, size);
  }
}
