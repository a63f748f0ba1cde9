// The formats that copies of the embedded frame buffer can have: one row says all of each.
#pragma once

#include <array>

#include "gx/gx_enums.h"

namespace ochre::gfx {

// How a tile in guest memory holds its texels. kNone: the console's way is not known.
enum class TexelPacking : u8 {
  kNone,
  kNibble,
  kByte,
  kNibblePair,
  kBytePair,
  kColor565,
  kColor5A3,
  kSplit,
};

struct CopyFormat {
  u32 format;  // GXTexFmt
  bool depth;  // of the depth buffer instead of the colours
  TexelPacking packing;
  const char* label;
  // WGSL over the copied texel `c` (of depth: its high, middle and low byte); every channel that
  // the packing reads must be filled. Null: the texel as it is.
  const char* texel;
  u64 sampledAs = 0;  // bit n: a texture of format n reads the same bytes
};

constexpr u64 Formats(auto... formats) { return ((u64{1} << formats) | ...); }

inline constexpr auto kCopyFormats = [] {
  using enum TexelPacking;
  return std::to_array<CopyFormat>({
      {GX_TF_I4, false, kNibble, "I4", "vec4f(quantize4(intensity(c.rgb)))", Formats(GX_TF_C4)},
      {GX_TF_I8, false, kByte, "I8", "vec4f(intensity(c.rgb))", Formats(GX_TF_C8)},
      {GX_TF_IA4, false, kNibblePair, "IA4",
       "vec4f(vec3f(quantize4(intensity(c.rgb))), quantize4(c.a))"},
      {GX_TF_IA8, false, kBytePair, "IA8", "vec4f(vec3f(intensity(c.rgb)), c.a)"},
      {GX_TF_RGB565, false, kColor565, "RGB565", "vec4f(c.rgb, 1)"},
      {GX_TF_RGB5A3, false, kColor5A3, "RGB5A3", nullptr},
      {GX_TF_RGBA8, false, kSplit, "RGBA8", nullptr},
      {GX_CTF_R4, false, kNibble, "R4", "vec4f(quantize4(c.r))", Formats(GX_TF_C4, GX_TF_I4)},
      {GX_CTF_RA4, false, kNibblePair, "RA4", "vec4f(vec3f(quantize4(c.r)), quantize4(c.a))",
       Formats(GX_TF_IA4)},
      {GX_CTF_RA8, false, kBytePair, "RA8", "c.rrra", Formats(GX_TF_IA8)},
      {GX_CTF_YUVA8, false, kNone, "YUVA8", nullptr, Formats(GX_TF_RGBA8)},
      {GX_CTF_A8, false, kByte, "A8", "c.aaaa", Formats(GX_TF_C8, GX_TF_I8)},
      {GX_CTF_R8, false, kByte, "R8", "c.rrrr", Formats(GX_TF_C8, GX_TF_I8, GX_CTF_A8)},
      {GX_CTF_G8, false, kByte, "G8", "c.gggg", Formats(GX_TF_C8, GX_TF_I8, GX_CTF_A8)},
      {GX_CTF_B8, false, kByte, "B8", "c.bbbb", Formats(GX_TF_C8, GX_TF_I8, GX_CTF_A8)},
      {GX_CTF_RG8, false, kBytePair, "RG8", "c.rrrg", Formats(GX_TF_IA8)},
      {GX_CTF_GB8, false, kBytePair, "GB8", "c.gggb", Formats(GX_TF_IA8)},
      {GX_TF_Z8, true, kByte, "Z8", "c.rrrr", Formats(GX_TF_C8, GX_TF_I8, GX_CTF_A8)},
      {GX_TF_Z16, true, kBytePair, "Z16", "c.rrrg", Formats(GX_TF_IA8)},
      {GX_TF_Z24X8, true, kSplit, "Z24X8", "c", Formats(GX_TF_RGBA8)},
      {GX_CTF_Z4, true, kNibble, "Z4", "vec4f(f32(u32(round(c.r * 255.0)) >> 4) / 15.0)",
       Formats(GX_TF_C4, GX_TF_I4)},
      {GX_CTF_Z8M, true, kByte, "Z8M", "c.gggg", Formats(GX_TF_C8, GX_TF_I8, GX_CTF_A8)},
      {GX_CTF_Z8L, true, kByte, "Z8L", "c.bbbb", Formats(GX_TF_C8, GX_TF_I8, GX_CTF_A8)},
      {GX_CTF_Z16L, true, kBytePair, "Z16L", "c.gggb", Formats(GX_TF_IA8)},
  });
}();

// Null: copies cannot have it.
constexpr const CopyFormat* copy_format(u32 format) {
  constexpr auto kRows = [] {
    std::array<u8, 64> rows{};  // counted from 1
    for (u8 row = 0; row < std::size(kCopyFormats); ++row) rows[kCopyFormats[row].format] = row + 1;
    return rows;
  }();
  const u8 row = format < kRows.size() ? kRows[format] : 0;
  return row == 0 ? nullptr : &kCopyFormats[row - 1];
}

constexpr bool is_depth_format(u32 format) {
  const CopyFormat* copy = copy_format(format);
  return copy != nullptr && copy->depth;
}

// Whether the texels change on their way from the frame buffer.
constexpr bool needs_conversion(u32 format) {
  const CopyFormat* copy = copy_format(format);
  return copy != nullptr && copy->texel != nullptr;
}

}  // namespace ochre::gfx
