// Bytes on their way to the GPU: borrowed views and one owned buffer.
#pragma once

#include <cstddef>
#include <cstdlib>
#include <new>
#include <span>
#include <utility>

#include "platform/types.h"

namespace ochre::gfx {

// Borrows elements; whoever passes one keeps them alive for the call.
template <class T>
using ArrayRef = std::span<const T>;

// Owns one allocation. Its bytes start undefined: the decoders write each of them exactly once,
// and clearing first would cost as much as decoding.
class ByteBuffer {
 public:
  ByteBuffer() = default;
  explicit ByteBuffer(size_t size) : data_(static_cast<u8*>(std::malloc(size))), size_(size) {
    if (data_ == nullptr && size != 0) throw std::bad_alloc();
  }
  ByteBuffer(ByteBuffer&& other) noexcept
      : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)) {}
  ByteBuffer& operator=(ByteBuffer&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~ByteBuffer() { std::free(data_); }

  u8* data() { return data_; }
  const u8* data() const { return data_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  operator ArrayRef<u8>() const { return {data_, size_}; }

 private:
  u8* data_ = nullptr;
  size_t size_ = 0;
};

}  // namespace ochre::gfx
