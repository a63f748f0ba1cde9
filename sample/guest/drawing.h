// Commands to the graphics processor, in the game's own words: each call is a few stores to the
// pipe.
#pragma once

#include <initializer_list>

#include "graphics_hooks.h"
#include "guest.h"
#include "vector.h"

namespace Draw {

// ---- Register loads

// Pixel side: the top byte names the register.
inline void Pixel(u32 word) {
  GX_HLE_FIFO_Write8(0x61);
  GX_HLE_FIFO_Write32(word);
}
inline void Pixel(u32 address, u32 value) { Pixel(address << 24 | value); }
// Vertex descriptions and arrays.
inline void Vertex(u32 address, u32 value) {
  GX_HLE_FIFO_Write8(0x08);
  GX_HLE_FIFO_Write8(address);
  GX_HLE_FIFO_Write32(value);
}
// Transformation and lighting: consecutive words.
inline void Transform(u32 address, std::initializer_list<u32> words) {
  GX_HLE_FIFO_Write8(0x10);
  GX_HLE_FIFO_Write32(static_cast<u32>(words.size() - 1) << 16 | address);
  for (const u32 word : words) GX_HLE_FIFO_Write32(word);
}
inline void TransformReals(u32 address, std::initializer_list<f32> values) {
  GX_HLE_FIFO_Write8(0x10);
  GX_HLE_FIFO_Write32(static_cast<u32>(values.size() - 1) << 16 | address);
  for (const f32 value : values) GX_HLE_FIFO_WriteFloat(value);
}

// ---- Matrices. Three rows each; textures have theirs behind the positions'.

inline constexpr u32 kModelMatrix = 0;
inline constexpr u32 kSecondModelMatrix = 3;
inline constexpr u32 kTextureMatrix = 30;
inline constexpr u32 kSecondTextureMatrix = 33;

inline void LoadMatrix(u32 index, const Matrix& m) {
  const auto& r = m.rows;
  TransformReals(index * 4, {r[0][0], r[0][1], r[0][2], r[0][3], r[1][0], r[1][1], r[1][2], r[1][3],
                             r[2][0], r[2][1], r[2][2], r[2][3]});
}
// The same for normals, whose matrices have no offset.
inline void LoadNormalMatrix(u32 index, const Matrix& m) {
  const auto& r = m.rows;
  TransformReals(0x400 + index * 3,
                 {r[0][0], r[0][1], r[0][2], r[1][0], r[1][1], r[1][2], r[2][0], r[2][1], r[2][2]});
}

// ---- Vertices

enum Primitive : u32 {
  kQuads = 0x80,
  kTriangles = 0x90,
  kTriangleStrip = 0x98,
  kLineStrip = 0xB0,
  kPoints = 0xB8,
};
inline void Begin(Primitive primitive, u32 format, u32 count) {
  GX_HLE_FIFO_Write8(primitive | format);
  GX_HLE_FIFO_Write16(count);
}

// Position, colour, texture coordinate: format 0 with a texture.
struct Corner {
  Vec position;
  u32 colour;
  f32 u = 0, v = 0;
};

// Several words at once, as the game's unrolled stores arrive.
template <size_t kCount>
inline void Burst(const u32 (&words)[kCount]) {
  u8 bytes[kCount * 4];
  for (size_t i = 0; i < kCount; ++i) StoreBigEndian<u32>(bytes + i * 4, words[i]);
  GX_HLE_FIFO_WriteBurst(bytes, sizeof bytes);
}
inline u32 Bits(f32 value) { return std::bit_cast<u32>(value); }

inline void Coloured(Vec p, u32 colour) { Burst({Bits(p.x), Bits(p.y), Bits(p.z), colour}); }
inline void Textured(const Corner& c) {
  Burst(
      {Bits(c.position.x), Bits(c.position.y), Bits(c.position.z), c.colour, Bits(c.u), Bits(c.v)});
}
// Position, normal, texture coordinate: format 1.
inline void Lit(Vec p, Vec n, f32 u, f32 v) {
  Burst({Bits(p.x), Bits(p.y), Bits(p.z), Bits(n.x), Bits(n.y), Bits(n.z), Bits(u), Bits(v)});
}

// The last bytes of a batch reach the processor only when 32 are together.
inline void Flush() {
  for (u32 i = 0; i < 8; ++i) GX_HLE_FIFO_Write32(0);
}

// ---- States that the parts of the scene choose from

enum Depth : u32 { kIgnoreDepth = 0x0E, kTestDepth = 0x07, kWriteDepth = 0x17 };
inline void UseDepth(Depth depth) { Pixel(0x40, depth); }

enum Blending : u32 {
  kReplace = 0x018,
  kMix = 0x4B9,     // by the new colour's alpha
  kAdd = 0x439,     // light on light
  kDarken = 0x079,  // takes the new colour away from the old one
};
inline void UseBlending(Blending blending) { Pixel(0x41, blending); }

enum Combiner { kColourOnly, kTextureTimesColour };
// One colour channel that the vertices bring, with or without a texture. Vertices: format 0.
void UsePlainColours(Combiner combiner);
// A texture lit by the scene's lights. Vertices: format 1, or `format` of arrays.
void UseLighting(u32 ambient);

// Names a texture: its place among the assets or elsewhere in main memory, its size and its
// registers.
struct Texture {
  u32 address;  // of the texels, at a multiple of 32
  u32 width, height;
  u32 format;                // 0 I4, 3 IA8, 4 RGB565, 5 RGB5A3, 6 RGBA8, 9 C8, 14 CMPR
  u32 wrapAndFilter = 0x95;  // repeats, smooth; 0x90: ends at its edges
  u32 largestLevel = 0;      // of its mipmaps
};
void Bind(u32 map, const Texture& texture);

}  // namespace Draw
