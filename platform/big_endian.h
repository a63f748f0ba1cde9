// Reads and writes the console's byte order (most significant byte first) in host memory.
// The pointers need no alignment. With constant sizes each call is one byte-swapping move.
#pragma once

#include <cstring>

#include "platform/types.h"

template <typename T>
constexpr T ByteSwap(T value) {
  if constexpr (sizeof(T) == 1) return value;
  if constexpr (sizeof(T) == 2) return static_cast<T>(__builtin_bswap16(static_cast<u16>(value)));
  if constexpr (sizeof(T) == 4) return static_cast<T>(__builtin_bswap32(static_cast<u32>(value)));
  if constexpr (sizeof(T) == 8) return static_cast<T>(__builtin_bswap64(static_cast<u64>(value)));
}

template <typename T>
inline T LoadBigEndian(const void* host) {
  T value;
  std::memcpy(&value, host, sizeof(T));
  return ByteSwap(value);
}

template <typename T>
inline void StoreBigEndian(void* host, T value) {
  value = ByteSwap(value);
  std::memcpy(host, &value, sizeof(T));
}
