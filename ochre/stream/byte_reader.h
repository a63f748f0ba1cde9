// Reads command fields in the byte order of their buffer.
//
// Ask Has() before reading: the reads themselves do not check.
#pragma once

#include <bit>
#include <cstring>

#include "platform/types.h"

namespace ochre::gx::fifo {

// Words of a command or of a host array, each read on its own.
class WordSource {
 public:
  // Keeps only the pointer, so the buffer must outlive this object.
  WordSource(const u8* data, bool bigEndian) : data_(data), bigEndian_(bigEndian) {}

  u32 operator[](u32 index) const {
    u32 word;
    // Words may lie at any address, so they are copied rather than read through a cast pointer.
    // The index is widened first to keep the product from overflowing.
    std::memcpy(&word, data_ + u64{index} * 4, 4);
    return bigEndian_ ? __builtin_bswap32(word) : word;
  }
  f32 Float(u32 index) const { return std::bit_cast<f32>((*this)[index]); }

 private:
  const u8* data_;
  bool bigEndian_;
};

// A cursor over a borrowed buffer: each read moves the position on.
class ByteReader {
 public:
  ByteReader(const u8* data, u32 size, bool bigEndian)
      : data_(data), size_(size), bigEndian_(bigEndian) {}

  // Subtracting avoids the overflow that adding to the position could cause. It relies on the
  // position never passing the size.
  bool Has(u64 bytes) const { return bytes <= size_ - position_; }
  bool AtEnd() const { return position_ == size_; }
  u32 Position() const { return position_; }
  u32 Size() const { return size_; }
  bool BigEndian() const { return bigEndian_; }
  const u8* Data() const { return data_; }

  u8 Read8() { return data_[position_++]; }
  u16 Read16() {
    const u16 value = Load<u16>();
    return bigEndian_ ? __builtin_bswap16(value) : value;
  }
  u32 Read32() {
    const u32 value = Load<u32>();
    return bigEndian_ ? __builtin_bswap32(value) : value;
  }
  u64 Read64() {
    const u64 value = Load<u64>();
    return bigEndian_ ? __builtin_bswap64(value) : value;
  }
  f32 ReadFloat() { return std::bit_cast<f32>(Read32()); }
  // Returns a pointer into the buffer, with bytes in their original order.
  const u8* ReadBytes(u32 count) {
    const u8* bytes = data_ + position_;
    position_ += count;
    return bytes;
  }
  // The byte count is computed in 32 bits, so the word count must stay below 2^30.
  WordSource ReadWords(u32 count) { return {ReadBytes(count * 4), bigEndian_}; }

 private:
  template <class T>
  T Load() {
    T value;
    std::memcpy(&value, data_ + position_, sizeof(T));
    position_ += sizeof(T);
    return value;
  }

  const u8* data_;
  u32 size_;
  u32 position_ = 0;
  bool bigEndian_;
};

}  // namespace ochre::gx::fifo
