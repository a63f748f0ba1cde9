// One block of command bytes. Whoever holds it owns its memory.
#pragma once

#include <cstdlib>
#include <utility>

#include "platform/types.h"

namespace ochre::gx::fifo {

class StreamBuffer {
 public:
  constexpr StreamBuffer() = default;
  explicit StreamBuffer(u32 capacity) { Reserve(capacity); }
  StreamBuffer(StreamBuffer&& other) noexcept
      : data(std::exchange(other.data, nullptr)),
        size(std::exchange(other.size, 0)),
        capacity(std::exchange(other.capacity, 0)) {}
  StreamBuffer& operator=(StreamBuffer&& other) noexcept {
    std::swap(data, other.data);
    std::swap(size, other.size);
    std::swap(capacity, other.capacity);
    return *this;
  }
  ~StreamBuffer() { std::free(data); }

  // Keeps the contents. Throws std::bad_alloc.
  void Reserve(u64 bytes);
  void Append(const void* bytes, u32 count);

  u8* data = nullptr;
  u32 size = 0;
  u32 capacity = 0;
};

}  // namespace ochre::gx::fifo
