/*
 * Builds GX command streams byte by byte. The number writers append big-endian values, the
 * register writers put an opcode and an address in front of them, and the Flat functions combine
 * these into state and geometry. Calls return the object itself and so can be chained. Nothing is
 * checked: a draw must be followed by exactly as many vertices as it announces, in the layout that
 * the state before it has set.
 */
#include "tests/ochre/support/command_bytes.h"

#include <bit>

#include "ochre/stream/command_format.h"

namespace test {

using namespace ochre::gx::fifo;

CommandBytes& CommandBytes::U8(u8 value) {
  bytes_.push_back(value);
  return *this;
}
CommandBytes& CommandBytes::U16(u16 value) { return U8(value >> 8).U8(value & 0xFF); }
CommandBytes& CommandBytes::U32(u32 value) { return U16(value >> 16).U16(value & 0xFFFF); }
CommandBytes& CommandBytes::F32(f32 value) { return U32(std::bit_cast<u32>(value)); }

CommandBytes& CommandBytes::Bp(u8 address, u32 value) {
  // Address and value share one word, so the value is cut to 24 bits to keep it out of the
  // address. Bp(0x41, 1) gives the opcode and then 41 00 00 01.
  return U8(kOpLoadBp).U32(u32{address} << 24 | (value & 0xFFFFFF));
}

CommandBytes& CommandBytes::Cp(u8 address, u32 value) {
  return U8(kOpLoadCp).U8(address).U32(value);
}

CommandBytes& CommandBytes::Xf(u16 address, std::initializer_list<u32> words) {
  // The upper half holds the number of words less one: twelve words give 0x000B0000 plus the
  // address. An empty list would wrap around, so pass at least one word.
  U8(kOpLoadXf).U32(static_cast<u32>(words.size() - 1) << 16 | address);
  for (const u32 word : words) U32(word);
  return *this;
}

CommandBytes& CommandBytes::XfFloats(u16 address, std::initializer_list<f32> values) {
  U8(kOpLoadXf).U32(static_cast<u32>(values.size() - 1) << 16 | address);
  for (const f32 value : values) F32(value);
  return *this;
}

CommandBytes& CommandBytes::Draw(GXPrimitive primitive, GXVtxFmt format, u16 count) {
  // The format goes into the low three bits of the opcode, which the primitive values leave free.
  return U8(static_cast<u8>(u32{primitive} | u32{format})).U16(count);
}

CommandBytes& CommandBytes::FlatState() {
  // Position and colour 0 are both direct, that is, stored in the vertex itself.
  constexpr u32 kPositionAndColor = 1 << 9 | 1 << 13;
  constexpr u32 kFloatXyzAndRgba8 = 1 | GX_F32 << 1 | 1 << 13 | GX_RGBA8 << 14;
  constexpr u32 kVertexColor = 1;
  Cp(kCpVertexDescriptorLow, kPositionAndColor).Cp(kCpVertexDescriptorHigh, 0);
  Cp(kCpVertexFormatA, kFloatXyzAndRgba8).Cp(kCpMatrixIndexA, 0);

  // An identity matrix of three rows at address 0, where the matrix index of 0 set above looks for
  // it.
  XfFloats(0, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
  Xf(kXfNumChans, {1}).Xf(kXfNumTexGens, {0});
  Xf(kXfChannelControl0, {kVertexColor, kVertexColor, kVertexColor, kVertexColor});
  // Together with the projection this maps positions to pixels. For x = 640, 2/640 * 640 - 1 = 1,
  // and 320 * 1 + 320 = 640. For y = 0 the projection gives 1, and -264 + 264 = 0, the top row.
  // Depth 0 becomes -1 and lands on 0; depth 1 becomes 0 and lands on 16777215.
  XfFloats(kXfViewport,
           {320, -264, 16777215, 320 + kCoordinateBias, 264 + kCoordinateBias, 16777215});
  XfFloats(kXfProjection, {2.0f / 640, -1, -2.0f / 528, 1, 1, -1})
      .Xf(kXfProjection + 6, {GX_ORTHOGRAPHIC});

  Bp(0x00, 1 << 4);  // one channel, one stage, no culling
  // The scissor corners carry the same bias as the viewport, and the second is inclusive, hence
  // 639 and 527. The offset in 0x59 takes the bias away again and is stored halved.
  Bp(0x20, kCoordinateBias << 12 | kCoordinateBias);
  Bp(0x21, (kCoordinateBias + 639) << 12 | (kCoordinateBias + 527));
  Bp(0x59, kCoordinateBias / 2 << 10 | kCoordinateBias / 2);
  Bp(0x40, 0)
      .Bp(0x41, 1 << 3 | 1 << 4)
      .Bp(0x42, 0)
      .Bp(0x43, GX_PF_RGBA6_Z24);  // no depth test, all written
  // Inputs a, b and c of the stage are zero, so it passes on d, the rasterized colour or alpha.
  Bp(0x28, 0)
      .Bp(0xC0, 1 << 19 | 0xFFF0 | 10)
      .Bp(0xC1, 1 << 19 | 0xFF80 | 5 << 4);             // the vertex colour
  Bp(0xF1, 0).Bp(0xF3, 7 << 16 | 7 << 19).Bp(0xF5, 0);  // no fog, alpha test or depth texture
  return *this;
}

CommandBytes& CommandBytes::FlatVertex(f32 x, f32 y, f32 depth, u32 rgba) {
  return F32(x).F32(y).F32(depth).U32(rgba);
}

CommandBytes& CommandBytes::FlatRectangle(f32 x, f32 y, f32 width, f32 height, f32 depth,
                                          u32 rgba) {
  // Clockwise from the top left; 3 bytes for the draw and 16 for each corner, 67 in all.
  return Draw(GX_QUADS, GX_VTXFMT0, 4)
      .FlatVertex(x, y, depth, rgba)
      .FlatVertex(x + width, y, depth, rgba)
      .FlatVertex(x + width, y + height, depth, rgba)
      .FlatVertex(x, y + height, depth, rgba);
}

}  // namespace test
