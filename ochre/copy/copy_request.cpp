/*
 * Derives from the graphics state what a copy needs: the scale to the render target, the clear
 * values and the filter weights.
 */
#include "ochre/copy/copy_request.h"

#include <algorithm>
#include <cmath>

#include "ochre/core/render_target.h"
#include "ochre/pass/viewport_mapping.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"

namespace ochre::gx {
namespace {

u32 Scale(u32 size, u32 target, u32 logical) {
  // A size of 100 with logical 480 and target 1080 gives 225; results that round to 0 become 1.
  const f32 scaled = static_cast<f32>(size) * static_cast<f32>(target) / static_cast<f32>(logical);
  return static_cast<u32>(std::max(std::lround(scaled), 1l));
}

}  // namespace

gfx::Size RenderScale::Apply(u32 width, u32 height) const {
  return {Scale(width, target.width, logical.width), Scale(height, target.height, logical.height)};
}

RenderScale current_render_scale() {
  const RenderScale scale{logical_fb_size(), gfx::get_render_target_size()};
  const bool known = scale.logical.width != 0 && scale.logical.height != 0 &&
                     scale.target.width != 0 && scale.target.height != 0;
  if (g_gxState.viewportPolicy == kViewportPassThrough || !known) return {};
  return scale;
}

void drain_before_copy() {
  if (!fifo::on_decoder_thread() && fifo::get_buffer_size() != 0) fifo::drain();
}

void fill_clear(gfx::ResolveRequest& request, bool clear) {
  if (clear) {
    request.clearColor = g_gxState.colorUpdate;
    // Of the framebuffer formats only GX_PF_RGBA6_Z24 stores alpha.
    request.clearAlpha = g_gxState.alphaUpdate && g_gxState.pixelFormat == GX_PF_RGBA6_Z24;
    request.clearDepth = g_gxState.depthUpdate;
    request.color = g_gxState.clearColor;
  } else {
    request.color = {0, 0, 0, 1};
  }
  // Depth is reversed: a clearDepth of 0 becomes 1, and 0xFFFFFF becomes 2^-24. The cap keeps the
  // result above 0.
  request.depth = 1.0f - std::min(static_cast<f32>(g_gxState.clearDepth) * 0x1p-24f, 0.99999994f);
}

std::array<u32, 3> vertical_filter_taps() {
  if (!g_gxState.copyVerticalFilter) return {0, 64, 0};
  const std::array<u8, 7>& c = g_gxState.copyVFilter;
  // Weights 8 8 10 12 10 8 8 become 16 32 16; the unfiltered case puts the same sum, 64, on the
  // middle row.
  return {u32{c[0]} + c[1], u32{c[2]} + c[3] + c[4], u32{c[5]} + c[6]};
}

}  // namespace ochre::gx
