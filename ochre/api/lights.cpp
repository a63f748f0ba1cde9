// Light objects and lighting channels.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "gx/gx_transform.h"
#include "ochre/api/register_shadow.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

namespace {

// The braced list that callers pass holds exactly as many values as the array reference takes, so
// the copy fills the target without a length check.
void Store(f32 (&target)[3], const std::array<f32, 3>& values) {
  std::copy(values.begin(), values.end(), target);
}
void Fetch(const f32 (&source)[3], f32* x, f32* y, f32* z) {
  *x = source[0];
  *y = source[1];
  *z = source[2];
}

// Red goes to the top byte and alpha to the lowest, so {0x12, 0x34, 0x56, 0x78} becomes
// 0x12345678.
u32 ColorWord(GXColor c) { return u32{c.r} << 24 | u32{c.g} << 16 | u32{c.b} << 8 | c.a; }

// A specular light is infinitely far away.
constexpr f32 kSpecularDistance = -1048576;

// The results are a0, a1, a2 of a0 + a1 * x + a2 * x * x, where x is the cosine of the angle from
// the light's axis and c is that cosine at the cutoff. For GX_SP_COS at 60 degrees c is 0.5 and d
// is 2, which gives {-1, 2, 0}: 0 at the cutoff and 1 on the axis.
std::array<f32, 3> SpotCoefficients(f32 cutoffDegrees, GXSpotFn function) {
  // The negated comparison also catches a NaN. A cutoff of 0 would make c equal to 1 and d
  // infinite, so such angles take the constant {1, 0, 0} of the default case.
  if (!(cutoffDegrees > 0) || cutoffDegrees > 90) function = GX_SP_OFF;
  const f32 c = std::cos(cutoffDegrees * 0.017453294f);
  const f32 d = 1 / (1 - c);
  const f32 d2 = d * d;
  switch (function) {
    case GX_SP_FLAT: return {-1000 * c, 1000, 0};
    case GX_SP_COS: return {-c * d, d, 0};
    case GX_SP_COS2: return {0, -c * d, d};
    case GX_SP_SHARP: return {(c - 2) * c * d2, 2 * d2, -d2};
    // This factors into 4 * d2 * (x - c) * (1 - x), which is 0 both on the axis and at the cutoff
    // and reaches 1 halfway between them.
    case GX_SP_RING1: return {-4 * c * d2, 4 * (1 + c) * d2, -4 * d2};
    case GX_SP_RING2: return {1 - 2 * c * c * d2, 4 * c * d2, -2 * d2};
    default: return {1, 0, 0};
  }
}

// The light is divided by k0 + k1 * d + k2 * d * d, and the coefficients are solved so that the
// quotient is b at distance r. GX_DA_GENTLE with r = 100 and b = 0.5 gives k1 = 0.01, so the
// divisor at 100 is 2 and half the light is left.
std::array<f32, 3> DistanceCoefficients(f32 r, f32 b, GXDistAttnFn function) {
  if (b >= 1 || b < 0 || r < 0) function = GX_DA_OFF;
  switch (function) {
    case GX_DA_GENTLE: return {1, (1 - b) / (b * r), 0};
    case GX_DA_MEDIUM: return {1, 0.5f * (1 - b) / (b * r), 0.5f * (1 - b) / (b * r * r)};
    case GX_DA_STEEP: return {1, 0, (1 - b) / (b * r * r)};
    default: return {1, 0, 0};
  }
}

// One register holds colour and alpha of a channel.
u32 ChannelPair(GXChannelID channel) { return channel & 1; }

}  // namespace

void GXInitLightAttnA(GXLightObj* light, f32 a0, f32 a1, f32 a2) {
  Store(light->angleAttn, {a0, a1, a2});
}
void GXInitLightAttnK(GXLightObj* light, f32 k0, f32 k1, f32 k2) {
  Store(light->distAttn, {k0, k1, k2});
}
void GXInitLightAttn(GXLightObj* light, f32 a0, f32 a1, f32 a2, f32 k0, f32 k1, f32 k2) {
  GXInitLightAttnA(light, a0, a1, a2);
  GXInitLightAttnK(light, k0, k1, k2);
}
// This fills the same array as GXInitLightAttnA, so whichever of the two is called last decides.
// GXInitLightDistAttn and GXInitLightAttnK share distAttn in the same way.
void GXInitLightSpot(GXLightObj* light, f32 cutoffDegrees, GXSpotFn function) {
  Store(light->angleAttn, SpotCoefficients(cutoffDegrees, function));
}
void GXInitLightDistAttn(GXLightObj* light, f32 distance, f32 brightness, GXDistAttnFn function) {
  Store(light->distAttn, DistanceCoefficients(distance, brightness, function));
}
void GXInitLightPos(GXLightObj* light, f32 x, f32 y, f32 z) { Store(light->pos, {x, y, z}); }
// The direction is kept negated, and GXGetLightDir turns the sign back.
void GXInitLightDir(GXLightObj* light, f32 x, f32 y, f32 z) { Store(light->dir, {-x, -y, -z}); }
void GXInitLightColor(GXLightObj* light, GXColor color) { light->color = color; }

// The half vector is the reversed light direction plus the view axis (0, 0, 1), scaled to length
// 1. For (0, 0, -1) the sum is (0, 0, 2), so the half vector is (0, 0, 1).
void GXInitSpecularDir(GXLightObj* light, f32 x, f32 y, f32 z) {
  const f32 halfZ = 1 - z;
  const f32 length = std::sqrt(x * x + y * y + halfZ * halfZ);
  // The direction (0, 0, 1) cancels the view axis and leaves no length. A scale of 0 then stores a
  // zero vector instead of dividing by zero.
  const f32 scale = length == 0 ? 0 : 1 / length;
  GXInitSpecularDirHA(light, x, y, z, -x * scale, -y * scale, halfZ * scale);
}
// A specular light reuses the fields of an ordinary one: pos takes the far point opposite to the
// direction, and dir takes the half vector. A later GXInitLightPos or GXInitLightDir overwrites
// them.
void GXInitSpecularDirHA(GXLightObj* light, f32 x, f32 y, f32 z, f32 halfX, f32 halfY, f32 halfZ) {
  Store(light->pos, {x * kSpecularDistance, y * kSpecularDistance, z * kSpecularDistance});
  Store(light->dir, {halfX, halfY, halfZ});
}

void GXGetLightAttnA(const GXLightObj* light, f32* a0, f32* a1, f32* a2) {
  Fetch(light->angleAttn, a0, a1, a2);
}
void GXGetLightAttnK(const GXLightObj* light, f32* k0, f32* k1, f32* k2) {
  Fetch(light->distAttn, k0, k1, k2);
}
void GXGetLightPos(const GXLightObj* light, f32* x, f32* y, f32* z) { Fetch(light->pos, x, y, z); }
void GXGetLightDir(const GXLightObj* light, f32* x, f32* y, f32* z) {
  Fetch(light->dir, x, y, z);
  // For a light set up by GXInitSpecularDirHA, which stores its half vector without negating it,
  // this returns the half vector with its sign reversed.
  for (f32* value : {x, y, z}) *value = -*value;
}
void GXGetLightColor(const GXLightObj* light, GXColor* color) { *color = light->color; }

void GXLoadLightObjImm(const GXLightObj* light, u32 idBit) {
  // The highest of the low eight bits chooses the light: 0x04 has bit width 3, hence index 2 and
  // address 0x620. With no bit set the index is 0, which the conditional keeps from wrapping below
  // zero.
  const u32 index = std::bit_width(idBit & 0xFF) - (idBit & 0xFF ? 1 : 0);
  // The header announces 16 words, and exactly that many must follow: three zeros, the colour and
  // four vectors of three floats. Changing one side alone would make the reader take later
  // commands for light data.
  fifo::write_xf_header(u16(0x600 + 16 * index), 16);
  for (u32 i = 0; i < 3; ++i) fifo::write_u32(0);
  fifo::write_u32(ColorWord(light->color));
  for (const auto* vector : {&light->angleAttn, &light->distAttn, &light->pos, &light->dir}) {
    for (const f32 value : *vector) fifo::write_f32(value);
  }
}

// The count is needed in two places. The transform unit's copy is written at once, while the field
// in generalMode waits for write_dirty_state.
void GXSetNumChans(u8 count) {
  set_bits(g_shadow.generalMode, 4, 3, count);
  g_shadow.dirtyFlags |= kDirtyGeneralMode;
  fifo::write_xf(fifo::kXfNumChans, count);
}

// The whole word is replaced even if the channel names only the colour or only the alpha, so the
// caller's other components take effect too.
void GXSetChanAmbColor(GXChannelID channel, GXColor color) {
  const u32 pair = ChannelPair(channel);
  g_shadow.ambientColor[pair] = ColorWord(color);
  fifo::write_xf(u16(fifo::kXfAmbientColor0 + pair), ColorWord(color));
}

void GXSetChanMatColor(GXChannelID channel, GXColor color) {
  const u32 pair = ChannelPair(channel);
  g_shadow.materialColor[pair] = ColorWord(color);
  fifo::write_xf(u16(fifo::kXfMaterialColor0 + pair), ColorWord(color));
}

void GXSetChanCtrl(GXChannelID channel, bool lighting, GXColorSrc ambient, GXColorSrc material,
                   u32 lightMask, GXDiffuseFn diffuse, GXAttnFn attenuation) {
  u32 control = 0;
  set_bits(control, 0, 1, material);
  set_bits(control, 1, 1, lighting);
  // The eight lights are split over two fields: set_bits keeps only the low four here, and the
  // high four go to bit 11. A mask of 0xA5 puts 5 at bit 2 and 0xA at bit 11.
  set_bits(control, 2, 4, lightMask);
  set_bits(control, 6, 1, ambient);
  // Specular attenuation overrides the caller's diffuse function with GX_DF_NONE.
  set_bits(control, 7, 2, attenuation == GX_AF_SPEC ? u32{GX_DF_NONE} : u32{diffuse});
  // Bits 9 and 10 together encode the attenuation: 0 and 1 for GX_AF_NONE, 1 and 0 for GX_AF_SPEC,
  // 1 and 1 for the remaining function.
  set_bits(control, 9, 1, attenuation != GX_AF_NONE);
  set_bits(control, 10, 1, attenuation != GX_AF_SPEC);
  set_bits(control, 11, 4, lightMask >> 4);
  // A combined channel has no register of its own, so the same word goes to the colour register
  // and to the alpha register two further on. GX_COLOR1A1 writes offsets 1 and 3; a single
  // channel's number is its offset already.
  if (channel == GX_COLOR0A0 || channel == GX_COLOR1A1) {
    const u32 pair = ChannelPair(channel);
    fifo::write_xf(u16(fifo::kXfChannelControl0 + pair), control);
    fifo::write_xf(u16(fifo::kXfChannelControl0 + 2 + pair), control);
  } else {
    fifo::write_xf(u16(fifo::kXfChannelControl0 + channel), control);
  }
}
