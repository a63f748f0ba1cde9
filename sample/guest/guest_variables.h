// Numbers in guest memory that read and write like variables. Each access is a guest load or store.
#pragma once

#include "guest.h"
#include "vector.h"

// Holds nothing but an address, so a copy refers to the same guest number. Assignment is const
// because it changes guest memory, not the object; that is how constants such as Game::clock can
// be assigned to.
struct GuestReal {
  u32 address;
  operator f32() const { return static_cast<f32>(lfs(address)); }
  void operator=(f32 value) const { stfs(address, value); }
  void operator+=(f32 value) const { *this = *this + value; }
};

struct GuestWord {
  u32 address;
  operator u32() const { return lw(address); }
  void operator=(u32 value) const { sw(address, value); }
  // One load, then one store; the sum wraps at 32 bits.
  void operator+=(u32 value) const { *this = *this + value; }
};

// Three floats in a row, 12 bytes. Converting to Vec takes a snapshot that later stores don't
// change.
struct GuestVec {
  u32 address;
  operator Vec() const {
    return {GuestReal{address}, GuestReal{address + 4}, GuestReal{address + 8}};
  }
  void operator=(Vec value) const {
    GuestReal{address} = value.x;
    GuestReal{address + 4} = value.y;
    GuestReal{address + 8} = value.z;
  }
};

struct GuestMatrix {
  u32 address;
  operator Matrix() const {
    Matrix matrix;
    // Row by row: i = 6 is row 1, column 2, at address + 24.
    for (u32 i = 0; i < 12; ++i) matrix.rows[i / 4][i % 4] = GuestReal{address + i * 4};
    return matrix;
  }
  void operator=(const Matrix& matrix) const {
    for (u32 i = 0; i < 12; ++i) GuestReal{address + i* 4} = matrix.rows[i / 4][i % 4];
  }
};
