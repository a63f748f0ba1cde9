/*
 * Copies a request's buffer list out of guest memory and gives checked writes into those buffers.
 * WordAt doesn't check, so its callers must ask Accepts first.
 */
#include "network/guest_vectors.h"

#include <cstring>

#include "guest_memory.h"

namespace NetworkHle {

using RuntimeHle::IoVector;

std::optional<GuestVectors> GuestVectors::Read(const IosVectorRequest& request) {
  constexpr u64 kMost = 32;
  // Added in 64 bits, as two large counts could wrap to a small sum and pass the limit.
  const u64 count = u64{request.inputs} + request.outputs;
  if (count > kMost || (count != 0 && !request.ArrayIsMapped())) return std::nullopt;
  GuestVectors vectors;
  for (u32 i = 0; i < count; ++i) {
    (i < request.inputs ? vectors.in : vectors.io).push_back(request[i]);
  }
  return vectors;
}

IoVector VectorAt(const std::vector<IoVector>& list, size_t index) {
  return index < list.size() ? list[index] : IoVector{};
}

u32 WordAt(const IoVector& buffer, u32 offset) { return Memory::Read32(buffer.address + offset); }

void WriteWord(const IoVector& buffer, u32 offset, u32 value) {
  // The end is also computed in 64 bits, so an offset near the top can't wrap to a small one.
  if (Accepts(buffer, u64{offset} + 4)) Memory::Write32(buffer.address + offset, value);
}

void WriteLong(const IoVector& buffer, u32 offset, u64 value) {
  if (Accepts(buffer, u64{offset} + 8)) Memory::Write64(buffer.address + offset, value);
}

void Clear(const IoVector& buffer) {
  // An empty buffer is left alone before a pointer to it is asked for.
  if (buffer.length == 0 || !Accepts(buffer, buffer.length)) return;
  std::memset(Memory::GetPointer(buffer.address, buffer.length), 0, buffer.length);
}

}  // namespace NetworkHle
