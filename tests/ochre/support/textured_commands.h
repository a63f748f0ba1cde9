// Draws with one texture, for tests of textures and copies.
#pragma once

#include "tests/ochre/support/command_bytes.h"

namespace test {

// State for rectangles that show texture map 0 as it is, on top of CommandBytes::FlatState.
inline CommandBytes& TexturedState(CommandBytes& commands) {
  constexpr u32 kPositionAndColor = 1 << 9 | 1 << 13;
  constexpr u32 kVertex = 1 | GX_F32 << 1 | 1 << 13 | GX_RGBA8 << 14 | 1 << 21 | GX_F32 << 22;
  constexpr u32 kFromTexCoord0 = 5 << 7;
  commands.FlatState();
  commands.Cp(0x50, kPositionAndColor).Cp(0x60, 1).Cp(0x70, kVertex).Cp(0x30, GX_IDENTITY << 6);
  commands.Xf(0x103F, {1})
      .Xf(0x1040, {kFromTexCoord0})
      .Xf(0x1012, {0})
      .Xf(0x1018, {GX_IDENTITY << 6});
  commands.Bp(0x00, 1 | 1 << 4);
  commands.Bp(0x28, 1 << 6)
      .Bp(0xC0, 1 << 19 | 0xFFF0 | GX_CC_TEXC)
      .Bp(0xC1, 1 << 19 | 0xFF80 | GX_CA_TEXA << 4);
  commands.Bp(0x80, 0).Bp(0x84, 0);  // clamped, nearest texel, level 0
  return commands;
}

// The whole texture of `width` x `height` texels, `scale` pixels for each.
inline CommandBytes& TexturedRectangle(CommandBytes& commands, f32 x, f32 y, u16 width, u16 height,
                                       f32 scale = 1) {
  const f32 right = x + width * scale, bottom = y + height * scale;
  commands.Bp(0x30, width - 1u).Bp(0x31, height - 1u);
  commands.Draw(GX_QUADS, GX_VTXFMT0, 4);
  commands.FlatVertex(x, y, 0.5, ~0u).F32(0).F32(0);
  commands.FlatVertex(right, y, 0.5, ~0u).F32(1).F32(0);
  commands.FlatVertex(right, bottom, 0.5, ~0u).F32(1).F32(1);
  commands.FlatVertex(x, bottom, 0.5, ~0u).F32(0).F32(1);
  return commands;
}

}  // namespace test
