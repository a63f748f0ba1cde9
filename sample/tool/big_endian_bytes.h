// Bytes in the console's order, collected front to back or placed at an offset.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/big_endian.h"

class BigEndianBytes {
 public:
  BigEndianBytes() = default;
  explicit BigEndianBytes(size_t size) : bytes_(size) {}

  template <typename T>
  void Put(T value) {
    bytes_.resize(bytes_.size() + sizeof(T));
    StoreBigEndian<T>(bytes_.data() + bytes_.size() - sizeof(T), value);
  }
  // Grows the bytes with zeros where the offset lies behind them.
  template <typename T>
  void PutAt(size_t offset, T value) requires std::is_integral_v<T> {
    Grow(offset + sizeof(T));
    StoreBigEndian<T>(bytes_.data() + offset, value);
  }
  void PutAt(size_t offset, std::span<const u8> bytes) {
    Grow(offset + bytes.size());
    std::ranges::copy(bytes, bytes_.begin() + static_cast<ptrdiff_t>(offset));
  }
  void PutAt(size_t offset, std::string_view text) {
    PutAt(offset, std::span(reinterpret_cast<const u8*>(text.data()), text.size()));
  }
  void Grow(size_t size) { bytes_.resize(std::max(bytes_.size(), size)); }
  void AlignTo(size_t alignment) {
    bytes_.resize((bytes_.size() + alignment - 1) / alignment * alignment);
  }

  size_t Size() const { return bytes_.size(); }
  const std::vector<u8>& Bytes() const { return bytes_; }

 private:
  std::vector<u8> bytes_;
};
