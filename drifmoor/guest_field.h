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

#include <type_traits>

#include "guest_memory.h"

template <typename T>
struct Field {
  u32 address;

  operator T() const {
    return static_cast<T>(MemoryInline::Read<std::make_unsigned_t<T>>(address));
  }
  const Field& operator=(T value) const {
    MemoryInline::Write<std::make_unsigned_t<T>>(address, value);
    return *this;
  }
  const Field& operator=(const Field& other) const { return *this = static_cast<T>(other); }
};
