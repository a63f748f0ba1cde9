// Block copies between main memory and the 16 KiB of locked cache, which the console starts by
// writing two special registers.
#pragma once

#include "platform/types.h"

namespace KelvaneLockedCacheDma {

enum class Direction { kIntoCache, kIntoMemory };

struct Transfer {
  u32 memoryAddress;  // physical
  u32 cacheAddress;
  u32 byteCount;
  Direction direction;
};

inline constexpr u32 kTrigger = 0x2;  // in the lower register: start now

// What the registers DMA_U and DMA_L ask for. Throws std::runtime_error when the console couldn't
// do it: outside the cache, with the cache off, or without memory behind it.
Transfer Decode(u32 upper, u32 lower);

// Copies at once, and tells the renderer about changed memory.
void Run(const Transfer& transfer);

}  // namespace KelvaneLockedCacheDma
