// What a network request brings along, and how its answers get back into guest memory.
//
// The buffers' places are copied out before anything is written, so a game whose buffers overlap
// can't mislead a request halfway.
#pragma once

#include <optional>
#include <vector>

#include "ios/ios_device.h"

namespace NetworkHle {

struct GuestVectors {
  std::vector<RuntimeHle::IoVector> in;
  std::vector<RuntimeHle::IoVector> io;

  // Empty when there are too many, or their array isn't guest memory.
  static std::optional<GuestVectors> Read(const IosVectorRequest& request);
};

// Entry `index`; one without any room when there are fewer.
RuntimeHle::IoVector VectorAt(const std::vector<RuntimeHle::IoVector>& list, size_t index);

// The big-endian word at `offset`. The buffer must accept it.
u32 WordAt(const RuntimeHle::IoVector& buffer, u32 offset);

// These do nothing when the buffer is too short or not guest memory.
void WriteWord(const RuntimeHle::IoVector& buffer, u32 offset, u32 value);
void WriteLong(const RuntimeHle::IoVector& buffer, u32 offset, u64 value);
void Clear(const RuntimeHle::IoVector& buffer);  // all of it

}  // namespace NetworkHle
