// Writes command streams as the game does: big-endian registers, then vertices.
#pragma once

#include <initializer_list>
#include <span>
#include <vector>

#include "gx/gx_enums.h"
#include "platform/types.h"

namespace test {

class CommandBytes {
 public:
  CommandBytes& U8(u8 value);
  CommandBytes& U16(u16 value);
  CommandBytes& U32(u32 value);
  CommandBytes& F32(f32 value);

  CommandBytes& Bp(u8 address, u32 value);
  CommandBytes& Cp(u8 address, u32 value);
  CommandBytes& Xf(u16 address, std::initializer_list<u32> words);
  CommandBytes& XfFloats(u16 address, std::initializer_list<f32> values);
  // The vertices follow.
  CommandBytes& Draw(GXPrimitive primitive, GXVtxFmt format, u16 count);

  // State for flat triangles: position x, y, z as floats and colour RGBA8 in format 0, drawn in
  // pixels of a 640 x 528 frame buffer without depth test, texture or blending.
  CommandBytes& FlatState();
  // After FlatState. Depth from 0 (near) to 1.
  CommandBytes& FlatVertex(f32 x, f32 y, f32 depth, u32 rgba);
  CommandBytes& FlatRectangle(f32 x, f32 y, f32 width, f32 height, f32 depth, u32 rgba);

  operator std::span<const u8>() const { return bytes_; }
  size_t size() const { return bytes_.size(); }

 private:
  std::vector<u8> bytes_;
};

}  // namespace test
