// A value in guest memory that reads and writes like a variable of its own.
//
//   struct Door {
//     u32 address;
//     Field<u32> Owner() const { return {address + 4}; }
//   };
//   if (door.Owner() == 0) door.Owner() = thread;
//
// Nothing is kept on the host: each use is an access, which throws Memory::AccessViolation where
// there is no memory.
#pragma once

#include <bit>
#include <type_traits>

#include "guest_memory.h"

template <typename T>
struct FieldBits : std::make_unsigned<T> {};
template <>
struct FieldBits<f32> {
  using type = u32;
};

template <typename T>
struct Field {
  using Bits = typename FieldBits<T>::type;
  u32 address;

  operator T() const { return std::bit_cast<T>(MemoryInline::Read<Bits>(address)); }
  const Field& operator=(T value) const {
    MemoryInline::Write<Bits>(address, std::bit_cast<Bits>(value));
    return *this;
  }
  const Field& operator=(const Field& other) const { return *this = static_cast<T>(other); }
};
