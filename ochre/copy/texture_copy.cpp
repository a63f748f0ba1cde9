// Copies to a texture that the game samples later.
#include <algorithm>

#include "gx/gx_copy.h"
#include "ochre/copy/copy_request.h"
#include "ochre/copy/efb_ram.h"
#include "ochre/core/render_target.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/sampling/copy_texture_cache.h"
#include "ochre/state/gx_state.h"
#include "ochre/texture/copy_formats.h"

namespace ochre::gx {
namespace {

// To the nearest, halves away from zero.
s64 DivideRounded(s64 value, s64 divisor) {
  // The remainder has the sign of the value, hence the abs. 7 / 2 leaves 1, which is not below (2
  // + 1) / 2 = 1, so 3 becomes 4; -7 / 2 becomes -4 the same way. The divisor must be positive.
  const s64 remainder = value % divisor;
  const s64 quotient = value / divisor;
  if (std::abs(remainder) < (divisor + 1) / 2) return quotient;
  return value < 0 ? quotient - 1 : quotient + 1;
}

// The stored source rectangle in render pixels: whole, and exact for scaling.
void FillSource(gfx::ResolveRequest& request, const RenderScale& scale) {
  const auto [left, top, width, height] = g_gxState.texCopySrc;
  struct Edge {
    s64 whole;
    f32 exact;
  };
  // Scales one edge. Position 5 with 640 logical and 960 target pixels gives 7.5 as the exact
  // value and 8 as the whole one.
  const auto edge = [](s64 position, u32 target, u32 logical) {
    const s64 product = position * target;
    return Edge{DivideRounded(product, logical),
                static_cast<f32>(static_cast<f64>(product) * (1.0 / static_cast<f64>(logical)))};
  };
  const gfx::Size logical = scale.logical, target = scale.target;
  // Both edges are scaled and the size is their difference. Rounding a width by itself could open
  // a gap or an overlap between neighbouring rectangles.
  const Edge x0 = edge(s32(left), target.width, logical.width);
  const Edge x1 = edge(s64{s32(left)} + s32(width), target.width, logical.width);
  const Edge y0 = edge(s32(top), target.height, logical.height);
  const Edge y1 = edge(s64{s32(top)} + s32(height), target.height, logical.height);
  // Two edges may round to the same pixel when scaling down; the rectangle still keeps one.
  request.rect = {static_cast<s32>(x0.whole), static_cast<s32>(y0.whole),
                  static_cast<s32>(std::max(x1.whole - x0.whole, s64{1})),
                  static_cast<s32>(std::max(y1.whole - y0.whole, s64{1}))};
  request.source = {x0.exact, y0.exact, x1.exact - x0.exact, y1.exact - y0.exact};
}

// The record that the copy goes into, with a texture that no recorded draw still needs.
CopyTextureRef& PrepareRecord(const CopyTextureKey& key, gfx::Size size) {
  // A copy of another size or format to this address replaces what was there, so records under its
  // other keys go.
  std::erase_if(g_copyTextures.byKey, [&](const auto& item) {
    return item.first.destination == key.destination && item.first != key;
  });
  // A new key starts with an empty record, whose null texture leads to the acquisition below.
  CopyTextureRef& record = g_copyTextures.byKey[key];
  const bool sampledThisFrame = record.sampled && record.sampledFrame == gfx::current_frame();
  if (sampledThisFrame || record.texture == nullptr || record.texture->width != size.width ||
      record.texture->height != size.height) {
    // Draws of this frame may still read the old texture, so the copy must not overwrite it.
    // Version and last copy frame stay in the record, because CopyTexture judges by them.
    record.texture = acquire_copy_texture(key, size);
    record.sampled = false;
    record.sampledFrame = 0;
  }
  return record;
}

void CopyTexture(void* destination, bool clear) {
  drain_before_copy();
  const RenderScale scale = current_render_scale();
  gfx::ResolveRequest request;
  // The choice concerns the source rectangle alone; the target's size below follows the current
  // scale either way.
  FillSource(request, g_gxState.texCopySrcRender ? RenderScale{} : scale);

  const u32 width = std::max<u32>(g_gxState.texCopyWidth, 1),
            height = std::max<u32>(g_gxState.texCopyHeight, 1);
  const u32 format = g_gxState.texCopyFmt;
  const bool isDepth = gfx::is_depth_format(format);
  CopyTextureRef& record =
      PrepareRecord({destination, width, height, format}, scale.Apply(width, height));

  request.target = record.texture;
  fill_clear(request, clear);
  request.format = format;
  request.half = g_gxState.texCopyMipmap;
  request.taps = vertical_filter_taps();
  request.opaque = g_gxState.pixelFormat != GX_PF_RGBA6_Z24 && !isDepth;
  // Render rows per game row: 480 rows that cover 1440 render pixels give 3. It reads the source
  // that FillSource has set, and the lower bound avoids a division by zero.
  request.rowStride =
      (*request.source)[3] / std::max(static_cast<f32>(g_gxState.texCopySrc[3]), 1.0f);
  request.clampTop = g_gxState.copyClamp & 1;
  request.clampBottom = g_gxState.copyClamp & 2;
  // A picture that is made once stays for long: a draw missing in it would be missed. One that is
  // made every frame heals itself.
  const u32 frame = gfx::current_frame();
  // Last copied in frame 10, a record is not persistent in frame 11 but is in frame 12. This must
  // be decided before version and lastCopyFrame are updated below.
  request.persistent = !isDepth && (record.version == 0 || frame - record.lastCopyFrame >= 2);
  gfx::resolve_pass(request);

  static u64 lastVersion = 0;
  // Counts from 1 across all destinations, which leaves 0 to mean that the record was never copied
  // to.
  record.version = ++lastVersion;
  record.lastCopyFrame = frame;
  record.width = width;
  record.height = height;
  record.format = format;
  // Stored after the fields above are set, so the entry by address carries them too.
  g_copyTextures.byAddress[destination] = record;
  // Gets the size in game pixels, while the texture has render size; the read-back scales where
  // they differ.
  gfx::efb_ram::schedule(destination, width, height, static_cast<GXTexFmt>(format), record.texture);
}

}  // namespace

}  // namespace ochre::gx

using ochre::gx::g_gxState;

void GXCopyTex(void* destination, bool clear) { ochre::gx::CopyTexture(destination, clear); }

void GXCopyTexWithParams(void* destination, bool clear, u16 left, u16 top, u16 width, u16 height,
                         u16 copyWidth, u16 copyHeight, GXTexFmt format, bool halfSize) {
  // These values replace the stored copy state and remain in it after the call.
  g_gxState.texCopySrc = {left, top, width, height};
  g_gxState.texCopySrcRender = false;
  g_gxState.texCopyFmt = format;
  g_gxState.texCopyWidth = copyWidth;
  g_gxState.texCopyHeight = copyHeight;
  g_gxState.texCopyMipmap = halfSize;
  GXCopyTex(destination, clear);
}
