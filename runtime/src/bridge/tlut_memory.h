// The part of the console's texture memory that holds palettes.
//
// Threads: the renderer's decoding one.
#pragma once

#include <vector>

#include "platform/types.h"

class KelvaneTlutMemory {
 public:
  static constexpr u32 kBytes = 1 << 20;
  static constexpr u32 kBlockBytes = 512;

  KelvaneTlutMemory();

  // Throws std::out_of_range when the range leaves the memory.
  void Load(u32 offset, const u8* source, u32 bytes);
  // Throws std::runtime_error unless every byte was loaded before.
  const u8* Span(u32 offset, u32 bytes) const;
  // Changes when a byte of the range may have: palettes are converted again only then.
  u64 Generation(u32 offset, u32 bytes) const;

  u64 loads = 0;

 private:
  std::vector<u8> data_;
  std::vector<u8> loaded_;  // 1: this byte was loaded
  std::vector<u64> generations_;
};

// Never destroyed: the renderer's thread may outlive main.
extern KelvaneTlutMemory& g_kelvaneTlutMemory;
