// Records that callers of the graphics library own: textures, palettes, colours.
//
// Host layout with host pointers. The renderer keeps copies of the texture records.
#pragma once

#include "gx/gx_enums.h"

struct GXColor {
  u8 r, g, b, a;
};

struct GXColorS10 {
  s16 r, g, b, a;
};

// Bits of GXTexObj_::flags.
inline constexpr u8 kTexObjMipmapped = 0x01;
inline constexpr u8 kTexObjNotIndexed = 0x02;
// Only in the renderer's copies: the texels are guest memory that may change at any time, so
// equal fields do not prove an equal picture.
inline constexpr u8 kTexObjRawBinding = 0x80;

// In GXTexObj_::format of the renderer's copies: the format stands in `image0`.
inline constexpr u32 kFormatFromImage0 = 0xFFFFFFFF;

// `id` is not 0 from initialisation to GXDestroyTexObj. `dataGeneration` changes whenever the
// object is pointed at new texels.
struct GXTexObj_ {
  // Wrap S bits 0-1, wrap T 2-3, linear magnification 4, minification 5-7 (hardware code),
  // edge LOD off 8, LOD bias * 32 (signed) 9-16, anisotropy 19-20, bias clamp 21.
  u32 mode0;
  u32 mode1;   // minimum LOD * 16 in bits 0-7, maximum in bits 8-15
  u32 image0;  // width - 1 in bits 0-9, height - 1 in bits 10-19, low format bits 20-23
  u32 image3;
  u64 userData;  // the caller's
  u64 data;      // host pointer of the texels
  u32 width;
  u32 height;
  u32 format;    // GXTexFmt
  u32 tlutName;  // palette slot of colour-indexed textures
  u32 id;
  u32 dataGeneration;
  u8 flags;
};

// (`id`, `version`) changes whenever the entries may have changed.
struct GXTlutObj_ {
  u32 tlutReg;  // format in bits 10-11
  u32 loadReg;
  u16 count;
  u64 data;  // host pointer of big-endian 16-bit entries
  u32 format;
  u32 id;
  u32 version;
};

using GXTexObj = GXTexObj_;
using GXTlutObj = GXTlutObj_;
