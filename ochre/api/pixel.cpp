// Fog, tests, blending and the format of the frame buffer.
#include "gx/gx_pixel.h"

#include <bit>
#include <cmath>

#include "ochre/api/register_shadow.h"
#include "ochre/core/log.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre;
using namespace ochre::gx;

namespace {

constexpr Module Log{"ochre::gx"};

// The defaults serve as the curve for an empty depth or fog range, where the formulas would divide
// by zero.
struct FogCurve {
  f32 a = 0;
  f32 b = 0.5f;
  s32 exponent = 0;
  f32 c = 0;
};

// With near 1, far 5, start 0 and end 4, a begins as 0.3125 and b as 1.25. One halving brings b to
// 0.625 with exponent 1, and a is then scaled by 2^-2 to 0.078125.
FogCurve PerspectiveFog(f32 start, f32 end, f32 nearZ, f32 farZ) {
  FogCurve fog;
  if (farZ != nearZ && end != start) {
    fog.a = farZ * nearZ / ((farZ - nearZ) * (end - start));
    fog.b = farZ / (farZ - nearZ);
    fog.c = start / (end - start);
  }
  // The register wants a magnitude between a half and one.
  if (std::isfinite(fog.b)) {
    // The finite check around the loops matters because halving infinity would never end. Likewise
    // the next loop tests for more than 0, since doubling 0 never reaches a half.
    for (; fog.b > 1; fog.b *= 0.5f) ++fog.exponent;
    for (; fog.b > 0 && fog.b < 0.5f; fog.b *= 2) --fog.exponent;
  }
  // a is divided by 2^(exponent + 1), the same power that GXSetFog writes as the shift, so the two
  // must change together.
  fog.a = std::ldexp(fog.a, -fog.exponent - 1);
  return fog;
}

// Fog here is linear in depth: a * z - c. With near 0, far 100, start 20 and end 70, a is 2 and c
// is 0.4, so depth 0.2 gives 0 and depth 0.7 gives 1. GXSetFog writes zeros for the magnitude and
// shift of this curve.
FogCurve OrthographicFog(f32 start, f32 end, f32 nearZ, f32 farZ) {
  if (farZ == nearZ || end == start) return {};
  return {.a = (farZ - nearZ) / (end - start), .c = (start - nearZ) / (end - start)};
}

void SetBlendBits(u32 first, u32 count, u32 value) {
  set_bits(g_shadow.blendControl, first, count, value);
}

}  // namespace

void GXSetFog(GXFogType type, f32 startZ, f32 endZ, f32 nearZ, f32 farZ, GXColor color) {
  constexpr f32 kMagnitudeScale = 8388638;  // not quite 2^23; the decoder undoes the same factor
  const bool orthographic = type & 8;
  const FogCurve fog = orthographic ? OrthographicFog(startZ, endZ, nearZ, farZ)
                                    : PerspectiveFog(startZ, endZ, nearZ, farZ);
  const u32 magnitude = orthographic ? 0 : u32(s32(fog.b * kMagnitudeScale)) & 0xFFFFFF;
  const u32 shift = orthographic ? 0 : u32(fog.exponent + 1) & 0x1F;
  // Dropping 12 bits leaves the sign, the 8 exponent bits and the top 11 bits of the fraction, so
  // 1.0f is sent as 0x3F800.
  fifo::write_bp(0xEE000000 | std::bit_cast<u32>(fog.a) >> 12);
  fifo::write_bp(0xEF000000 | magnitude);
  fifo::write_bp(0xF0000000 | shift);
  // The 20 bits of c fill the bottom. The orthographic flag, bit 3 of the type, moves to bit 20,
  // and the low three bits of the type go to bits 21 to 23.
  fifo::write_bp(0xF1000000 | std::bit_cast<u32>(fog.c) >> 12 | (type & 8u) << 17 |
                 (type & 7u) << 21);
  GXSetFogColor(color);
}

void GXSetFogColor(GXColor color) {
  fifo::write_bp(0xF2000000 | color.r << 16 | color.g << 8 | color.b);
}

// The table must have ten entries if the adjustment is enabled; two go into each register. It is
// not read otherwise and may then be null. The entries are written before the register that
// switches them on.
void GXSetFogRangeAdj(bool enable, u16 center, const u16* table) {
  if (enable) {
    for (u32 i = 0; i < 5; ++i) {
      fifo::write_bp((0xE9 + i) << 24 | (table[2 * i] & 0xFFF) | (table[2 * i + 1] & 0xFFF) << 12);
    }
  }
  fifo::write_bp(0xE8000000 | ((center + u32{fifo::kCoordinateBias}) & 0x3FF) | u32{enable} << 10);
}

void GXSetAlphaCompare(GXCompare comp0, u8 ref0, GXAlphaOp op, GXCompare comp1, u8 ref1) {
  fifo::write_bp(0xF3000000 | ref0 | ref1 << 8 | comp0 << 16 | comp1 << 19 | op << 22);
}

void GXSetZMode(bool compare, GXCompare function, bool update) {
  set_bits(g_shadow.zMode, 0, 1, compare);
  set_bits(g_shadow.zMode, 1, 3, function);
  set_bits(g_shadow.zMode, 4, 1, update);
  fifo::write_bp(g_shadow.zMode);
}

void GXSetZCompLoc(bool beforeTexturing) {
  set_bits(g_shadow.peControl, 6, 1, beforeTexturing);
  fifo::write_bp(g_shadow.peControl);
}

void GXSetZTexture(GXZTexOp op, GXTexFmt format, u32 bias) {
  // Each format other than GX_TF_Z8 and GX_TF_Z16 gets code 2.
  const u32 code = format == GX_TF_Z8 ? 0 : format == GX_TF_Z16 ? 1 : 2;
  fifo::write_bp(0xF4000000 | (bias & 0xFFFFFF));
  fifo::write_bp(0xF5000000 | code | (op & 3) << 2);
}

void GXSetBlendMode(GXBlendMode mode, GXBlendFactor source, GXBlendFactor destination,
                    GXLogicOp op) {
  // Subtraction needs the general blend bit as well as its own bit 11.
  SetBlendBits(0, 1, mode == GX_BM_BLEND || mode == GX_BM_SUBTRACT);
  SetBlendBits(1, 1, mode == GX_BM_LOGIC);
  SetBlendBits(11, 1, mode == GX_BM_SUBTRACT);
  SetBlendBits(5, 3, destination);
  SetBlendBits(8, 3, source);
  SetBlendBits(12, 4, op);
  fifo::write_bp(g_shadow.blendControl);
}
// Dithering, the two update switches and the blend mode share one register. Each setter changes
// only its own bits in the shadow and sends the whole word, which keeps the others' settings.
void GXSetDither(bool enable) {
  SetBlendBits(2, 1, enable);
  fifo::write_bp(g_shadow.blendControl);
}
void GXSetColorUpdate(bool enable) {
  SetBlendBits(3, 1, enable);
  fifo::write_bp(g_shadow.blendControl);
}
void GXSetAlphaUpdate(bool enable) {
  SetBlendBits(4, 1, enable);
  fifo::write_bp(g_shadow.blendControl);
}

void GXSetDstAlpha(bool enable, u8 alpha) {
  set_bits(g_shadow.constAlpha, 0, 8, alpha);
  set_bits(g_shadow.constAlpha, 8, 1, enable);
  fifo::write_bp(g_shadow.constAlpha);
}

void GXSetPixelFmt(GXPixelFmt format, GXZFmt16 zFormat) {
  // The table is indexed by the pixel format. Y8, U8 and V8 at indices 4 to 6 share code 4 and are
  // told apart further down.
  constexpr u32 kCodes[] = {0, 1, 2, 3, 4, 4, 4, 5};
  if (format >= std::size(kCodes))
    Log.fatal("GXSetPixelFmt: unsupported pixel format {}", u32{format});
  const u32 before = g_shadow.peControl;
  set_bits(g_shadow.peControl, 0, 3, kCodes[format]);
  set_bits(g_shadow.peControl, 3, 3, zFormat);
  // A repeated format writes nothing here. The bit in generalMode depends on the format alone, so
  // it needs no update either when the word is unchanged.
  if (g_shadow.peControl != before) {
    fifo::write_bp(g_shadow.peControl);
    set_bits(g_shadow.generalMode, 9, 1, format == GX_PF_RGB565_Z16);
    g_shadow.dirtyFlags |= kDirtyGeneralMode;
  }
  // This stands outside the change test because going from Y8 to U8 leaves peControl as it was.
  // Only these two bits of constAlpha, 0 to 2 for the three formats, tell which component is
  // meant.
  if (format >= GX_PF_Y8 && format <= GX_PF_V8) {
    set_bits(g_shadow.constAlpha, 9, 2, format - GX_PF_Y8);
    fifo::write_bp(g_shadow.constAlpha);
  }
}

void GXSetFieldMask(bool odd, bool even) { fifo::write_bp(0x44000000 | u32{even} | u32{odd} << 1); }

void GXSetFieldMode(bool fieldMode, bool halfAspect) {
  set_bits(g_shadow.lineAndPointSize, 22, 1, halfAspect);
  fifo::write_bp(g_shadow.lineAndPointSize);
  // The field mode register is written between two writes of the indirect mask, as GXLoadTlut does
  // with its load.
  flush_texture_state();
  fifo::write_bp(0x68000000 | u32{fieldMode});
  flush_texture_state();
}
