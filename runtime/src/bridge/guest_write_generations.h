// Notices that guest memory changed behind the processor's back: a counter for each 64 KiB, which
// caches of guest data compare. The game's own stores are not counted; it flushes its cache before
// the graphics processor reads what it wrote, and the flush is counted.
#pragma once

#include <array>
#include <atomic>

#include "platform/types.h"

// For a range written by DMA, the disc or a cache operation: textures and palettes in it count as
// changed, and so do display lists. Length 0 does nothing. Any thread.
extern "C" void GxNotifyGuestRamDmaWrite(u32 guestAddress, u32 length);
// The same without a look at the pictures that the renderer copied there.
extern "C" void GxNotifyDisplayListMemoryWrite(u32 guestAddress, u32 length);

// The physical address behind the cached and uncached mirrors of both memories; others stay.
constexpr u32 CanonicalizeGxMainRamAddress(u32 address) {
  const u32 region = address & 0xF0000000, offset = address & 0x0FFFFFFF;
  if ((region == 0x80000000 || region == 0xC0000000) && offset < 0x01800000) return offset;
  if ((region == 0x90000000 || region == 0xD0000000) && offset < 0x08000000)
    return 0x10000000 + offset;
  return address;
}

namespace GxGuestWrite {

inline constexpr u32 kPageShift = 16;
inline constexpr u64 kPhysicalEnd = 0x18000000;
inline constexpr u64 kUnknown = ~u64{0};  // compare it with nothing, not even itself

extern std::array<std::atomic<u32>, (kPhysicalEnd >> kPageShift)> g_generations;

// The sum of the counters under a physical range; kUnknown for an empty one or one that leaves
// memory.
u64 SumGenerations(u32 physicalAddress, u64 length);

// Lets the renderer ask which guest memory changed. Once, after it has started.
void InstallOchreHooks();

}  // namespace GxGuestWrite
