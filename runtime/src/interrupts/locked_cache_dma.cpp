/*
 * Turns the values of the two DMA registers into a transfer and carries it out as a single memcpy.
 * Decode makes the checks and throws before anything is copied; Run makes none of its own, so the
 * transfer it gets should come from Decode. The only state kept here is a counter that limits the
 * trace output.
 */
#include "interrupts/locked_cache_dma.h"

#include <fmt/format.h>

#include <cstdio>
#include <cstring>
#include <stdexcept>

#include "bridge/guest_write_generations.h"
#include "cpu_context_scope.h"
#include "guest_memory.h"

namespace KelvaneLockedCacheDma {
namespace {

constexpr u32 kCacheBase = 0xE0000000;
constexpr u32 kCacheSize = 0x4000;
constexpr u32 kCacheOffsetBits = 0x0003FFE0;
constexpr u32 kLineSize = 32;
constexpr u32 kMaxLines = 128;  // what a length of 0 means
constexpr u32 kIntoCacheBit = 0x10;
constexpr u32 kHid2LockedCacheEnabled = 0x10000000;
constexpr u32 kLastPhysicalAddress = 0x1FFFFFFF;

u32 g_tracedTransfers = 0;  // guest CPU thread

}  // namespace

Transfer Decode(u32 upper, u32 lower) {
  // The line count is split: its five high bits are in the upper register, its two low bits in the
  // lower one. With 1 in the former and 2 in the latter it is 6 lines, 192 bytes.
  const u32 lines = ((upper & 0x1F) << 2) | ((lower >> 2) & 3);
  const u32 byteCount = (lines == 0 ? kMaxLines : lines) * kLineSize;
  const u32 cacheOffset = lower & kCacheOffsetBits;
  // The offset can reach 0x3FFE0, far beyond the cache, so the end needs a check. Offset 0x3F80
  // with 4 lines ends at exactly 0x4000 and passes; a fifth line throws.
  if (cacheOffset + byteCount > kCacheSize) {
    throw std::runtime_error("Kelvane LC DMA exceeds 16 KiB locked cache");
  }
  if (!g_currentCpuContext || (g_currentCpuContext->hid2 & kHid2LockedCacheEnabled) == 0) {
    throw std::runtime_error("Kelvane LC DMA requires enabled locked cache");
  }
  // The low five bits belong to the line count, not to the address.
  const u32 memoryAddress = upper & ~(kLineSize - 1);
  if (upper > kLastPhysicalAddress || !Memory::Contains(memoryAddress, byteCount)) {
    throw std::runtime_error("Kelvane LC DMA memory range is not resident RAM");
  }
  return {memoryAddress, kCacheBase | cacheOffset, byteCount,
          (lower & kIntoCacheBit) != 0 ? Direction::kIntoCache : Direction::kIntoMemory};
}

void Run(const Transfer& transfer) {
  constexpr u32 kTraceLimit = 32;

  u8* memory = Memory::GetPointer(transfer.memoryAddress, transfer.byteCount);
  u8* cache = Memory::GetPointer(transfer.cacheAddress, transfer.byteCount);
  const bool intoCache = transfer.direction == Direction::kIntoCache;
  if (intoCache) {
    std::memcpy(cache, memory, transfer.byteCount);
  } else {
    std::memcpy(memory, cache, transfer.byteCount);
    // Only this direction changes main memory.
    GxNotifyGuestRamDmaWrite(transfer.memoryAddress, transfer.byteCount);
  }
  if (g_tracedTransfers < kTraceLimit) {
    ++g_tracedTransfers;
    fmt::print(stderr,
               "[runtime] [kelvane-locked-cache-dma] memory=0x{:x} cache=0x{:x} bytes={} load={}\n",
               transfer.memoryAddress, transfer.cacheAddress, transfer.byteCount,
               intoCache ? 1 : 0);
  }
}

}  // namespace KelvaneLockedCacheDma
