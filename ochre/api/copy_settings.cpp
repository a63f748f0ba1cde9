// Parameters of the next copies. They take effect at once in the graphics state; most are written
// to the command stream too, so that whatever replays it sees the same registers.
#include <algorithm>
#include <cstring>

#include "gx/gx_copy.h"
#include "ochre/core/render_target.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_writer.h"
#include "vi.h"

namespace ochre::gx {
namespace {

constexpr u32 kMaxLines = 1024;

void WriteRegister(u32 address, u32 value) { fifo::write_bp(address << 24 | value); }

u32 Point(u32 x, u32 y) { return (x & 0x3FF) | (y & 0x3FF) << 10; }

// The hardware's scale register: framebuffer lines per 256 lines of the copy. Scales of 0.5 and
// below do not fit its nine bits; the smallest value keeps the division defined.
u32 ScaleRegister(f32 scale) {
  const f32 value = 256.0f / scale;
  const u32 whole = value >= 0 && value < 4294967040.0f ? static_cast<u32>(value) : 0;
  return std::max(whole & 0x1FF, 1u);
}

u32 LineCount(u32 efbHeight, u32 scale) {
  if (efbHeight == 0) return 0;
  u32 lines = (efbHeight - 1) * 256 / scale + 1;
  if (scale > 128 && scale < 256) {
    const u32 odd = scale >> __builtin_ctz(scale);
    if (efbHeight % odd == 0) ++lines;
  }
  return std::min(lines, kMaxLines);
}

// Weights or coordinates, `bits` each, lowest first.
u32 PackFields(const u8* values, u32 count, u32 bits) {
  u32 word = 0;
  for (u32 i = 0; i < count; ++i) word |= (values[i] & ((1u << bits) - 1)) << (i * bits);
  return word;
}

}  // namespace
}  // namespace ochre::gx

using namespace ochre::gx;

void GXSetDispCopySrc(u16 left, u16 top, u16 width, u16 height) {
  g_gxState.dispCopySrc = {left, top, width, height};
  WriteRegister(0x49, Point(left, top));
  WriteRegister(0x4A, Point(width - 1u, height - 1u));
}

void GXSetTexCopySrc(u16 left, u16 top, u16 width, u16 height) {
  g_gxState.texCopySrc = {left, top, width, height};
  g_gxState.texCopySrcRender = false;
}

void GXSetDispCopyDst(u16 width, u16 height) {
  g_gxState.dispCopyWidth = width;
  g_gxState.dispCopyHeight = height;
  WriteRegister(0x4D, width >> 4);  // in units of 32 bytes
}

void GXSetTexCopyDst(u16 width, u16 height, GXTexFmt format, bool halfSize) {
  g_gxState.texCopyFmt = format;
  g_gxState.texCopyWidth = width;
  g_gxState.texCopyHeight = height;
  g_gxState.texCopyMipmap = halfSize;
}

void GXSetDispCopyFrame2Field(u32) {}  // copies to the screen are whole pictures

void GXSetCopyClamp(u32 clamp) { g_gxState.copyClamp = clamp & 3; }

u32 GXSetDispCopyYScale(f32 scale) {
  const u32 value = ScaleRegister(scale);
  WriteRegister(0x4E, value);
  return LineCount(g_gxState.dispCopySrc[3], value);
}

void GXSetCopyClear(GXColor color, u32 depth) {
  WriteRegister(0x4F, color.r | color.a << 8);
  WriteRegister(0x50, color.b | color.g << 8);
  WriteRegister(0x51, depth & 0xFFFFFF);
}

void GXSetCopyFilter(bool antialias, const u8 samplePattern[12][2], bool verticalFilter,
                     const u8 filter[7]) {
  g_gxState.copyVerticalFilter = verticalFilter;
  auto& pattern = g_gxState.copySamplePattern;
  if (!antialias) {
    pattern.fill({kNeutralCopySample, kNeutralCopySample});
  } else if (samplePattern != nullptr) {
    std::memcpy(pattern.data(), samplePattern, sizeof(pattern));
  }
  auto& weights = g_gxState.copyVFilter;
  if (!verticalFilter) {
    weights = kNeutralCopyFilter;
  } else if (filter != nullptr) {
    std::copy_n(filter, weights.size(), weights.begin());
  }
  for (u32 i = 0; i < 4; ++i) WriteRegister(0x01 + i, PackFields(pattern[3 * i].data(), 6, 4));
  WriteRegister(0x53, PackFields(weights.data(), 4, 6));
  WriteRegister(0x54, PackFields(weights.data() + 4, 3, 6));
}

void GXSetDispCopyGamma(u32 gamma) {
  u32& control = g_gxState.bpRegs[0x52];
  control = (control & ~0x180u) | (gamma & 3) << 7;
}

void GXClearBoundingBox() {
  g_gxState.boundingBox = {0x3FF, 0, 0x3FF, 0};
  WriteRegister(0x55, 0x3FF);
  WriteRegister(0x56, 0x3FF);
}

void GXReadBoundingBox(u16* left, u16* right, u16* top, u16* bottom) {
  u16* const edges[] = {left, right, top, bottom};
  for (u32 i = 0; i < 4; ++i) {
    if (edges[i] != nullptr) *edges[i] = g_gxState.boundingBox[i];
  }
}

void GXAdjustForOverscan(const GXRenderModeObj* in, GXRenderModeObj* out, u16, u16) {
  *out = *in;
  const ochre::gfx::Size size = ochre::gfx::get_render_target_size();
  out->fbWidth = static_cast<u16>(std::min(size.width, 0xFFFFu));
  out->efbHeight = out->xfbHeight = static_cast<u16>(std::min(size.height, 0xFFFFu));
}

u32 GXGetNumXfbLines(u16 efbHeight, f32 scale) {
  return LineCount(efbHeight, ScaleRegister(scale));
}

// The largest scale that gives no more than the wanted lines. Steps through the line counts because
// the register's rounding makes them jump.
f32 GXGetYScaleFactor(u16 efbHeight, u16 xfbHeight) {
  if (efbHeight == 0) return 1;
  const f32 perLine = 1.0f / static_cast<f32>(efbHeight);
  f32 factor = static_cast<f32>(xfbHeight) / static_cast<f32>(efbHeight);
  u32 lines = GXGetNumXfbLines(efbHeight, factor);
  u32 tried = xfbHeight;
  while (tried >= 2 && lines > xfbHeight) {
    factor = static_cast<f32>(--tried) * perLine;
    lines = GXGetNumXfbLines(efbHeight, factor);
  }
  if (tried >= kMaxLines || lines >= xfbHeight) return factor;
  f32 best;
  do {
    best = factor;
    factor = static_cast<f32>(++tried) * perLine;
    lines = GXGetNumXfbLines(efbHeight, factor);
  } while (tried < kMaxLines && lines < xfbHeight);
  return best;
}
