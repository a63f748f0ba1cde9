// What the game passes to the graphics library by its address, as the renderer wants it, and what
// it gets back. Addresses outside of memory throw Memory::AccessViolation.
#pragma once

#include "drifmoor/guest_field.h"
#include "drifmoor/plain_call.h"
#include "gx/gx_transform.h"

template <>
struct FromGuest<GXColor> {
  static GXColor Convert(u32 address) {
    const u32 rgba = Memory::Read32(address);
    return {static_cast<u8>(rgba >> 24), static_cast<u8>(rgba >> 16), static_cast<u8>(rgba >> 8),
            static_cast<u8>(rgba)};
  }
};

template <>
struct FromGuest<GXColorS10> {
  static GXColorS10 Convert(u32 address) {
    const auto component = [&](u32 index) -> s16 { return Field<s16>{address + index * 2}; };
    return {component(0), component(1), component(2), component(3)};
  }
};

// A result for which the game may have given no place.
template <typename T>
void StoreUnlessNull(u32 address, T value) {
  if (address != 0) Field<T>{address} = value;
}

// Floats row by row. What the game doesn't give is 0.
template <u32 Rows, u32 Columns>
struct GuestMatrix {
  using Row = f32[Columns];

  explicit GuestMatrix(u32 address, u32 givenRows = Rows, u32 givenColumns = Columns) {
    for (u32 row = 0; row < givenRows; ++row) {
      for (u32 column = 0; column < givenColumns; ++column, address += 4)
        rows[row][column] = Field<f32>{address};
    }
  }
  operator const Row*() const { return rows; }

  f32 rows[Rows][Columns] = {};
};

// Only indirect texturing has rows of three.
template <>
struct FromGuest<const f32 (*)[3]> {
  static GuestMatrix<2, 3> Convert(u32 address) { return GuestMatrix<2, 3>(address); }
};
