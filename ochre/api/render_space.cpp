/*
 * Sets viewport, scissor and copy source in pixels of the render target, switches to offscreen
 * buffers and applies the viewport policy. Some functions only append a command to the stream and
 * so take effect in order. Others read or change the decoder's state directly and drain the stream
 * first, so that earlier commands are finished with the old state. The safe area and restore
 * functions do both: they drain, take the mapped logical state and write their result back as
 * commands.
 */
#include "gx/gx_render_space.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/pass/recording.h"
#include "ochre/pass/viewport_mapping.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"
#include "ochre/window/window.h"

using namespace ochre;
using namespace ochre::gx;

namespace {

constexpr Module Log{"ochre::gx"};

// The text is sent as a 16-bit length and its bytes, without a terminator. A longer text is cut to
// 65535 bytes, because a truncated length before the full text would make the decoder read the
// rest as commands.
void WriteString(std::string_view text) {
  constexpr size_t kMaxLength = 0xFFFF;
  if (text.size() > kMaxLength) {
    Log.report(OCHRE_LOG_WARNING, "Debug marker size over u16 max, truncating");
    text = text.substr(0, kMaxLength);
  }
  fifo::write_u16(u16(text.size()));
  fifo::write_data_bulk(text.data(), u32(text.size()));
}

void WriteViewport(const webgpu::Viewport& v) {
  GXSetViewportRender(v.left, v.top, v.width, v.height, v.znear, v.zfar);
}

void WriteScissor(const gfx::ClipRect& rect) {
  // A negative value would turn into a huge unsigned one, so it becomes 0 first.
  const auto atLeast0 = [](s32 value) { return u32(std::max(value, 0)); };
  GXSetScissorRender(atLeast0(rect.x), atLeast0(rect.y), atLeast0(rect.width),
                     atLeast0(rect.height));
}

// The part of one axis that the safe area takes.
struct Fit {
  f32 scale;
  f32 offset;

  f32 Position(f32 value) const { return value * scale + offset; }
  // The edges are rounded outward, so that pixels covered in part are kept, and then held within
  // the target. With scale 0.75 and offset 160, a span from 0 to 1280 becomes 160 to 1120. A span
  // that lies wholly outside ends with length 0, not a negative one.
  void Clip(s32& start, s32& length, u32 size) const {
    const f32 limit = f32(size);
    const f32 low = std::clamp(std::floor(Position(f32(start))), 0.0f, limit);
    const f32 high = std::min(std::ceil(Position(f32(start + length))), limit);
    start = s32(low);
    length = s32(std::max(high - low, 0.0f));
  }
};
// The area is centred: 960 out of 1280 gives scale 0.75 and offset 160.
Fit FitAxis(f32 area, f32 size) { return {area / size, (size - area) * 0.5f}; }

}  // namespace

void GXSetViewportRender(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ) {
  fifo::write_subcommand(fifo::kSubRenderViewport);
  for (const f32 value : {left, top, width, height, nearZ, farZ}) fifo::write_f32(value);
}

void GXSetScissorRender(u32 left, u32 top, u32 width, u32 height) {
  fifo::write_subcommand(fifo::kSubRenderScissor);
  for (const u32 value : {left, top, width, height}) fifo::write_u32(value);
}

void GXSetViewportScissorRenderSafeArea(f32 aspect) {
  const gfx::Size size = gfx::get_render_target_size();
  // The negated comparison also refuses a NaN. Nothing is written then, and the current viewport
  // and scissor stay.
  if (size.width == 0 || size.height == 0 || !(aspect > 0)) return;
  fifo::drain();
  auto [viewport, scissor] = map_logical_render_state();

  const f32 width = f32(size.width);
  const f32 height = f32(size.height);
  // At most one axis shrinks, up to rounding. An aspect of 4:3 in 1280 by 720 gives 960 across,
  // while the height that would fit, 960, is capped at 720 and so keeps scale 1.
  const Fit x = FitAxis(std::min(aspect * height, width), width);
  const Fit y = FitAxis(std::min(width / aspect, height), height);
  // The viewport keeps its fractions and depth range; only the scissor has to be whole pixels.
  viewport.left = x.Position(viewport.left);
  viewport.width *= x.scale;
  viewport.top = y.Position(viewport.top);
  viewport.height *= y.scale;
  WriteViewport(viewport);

  x.Clip(scissor.x, scissor.width, size.width);
  y.Clip(scissor.y, scissor.height, size.height);
  WriteScissor(scissor);
}

// This writes the mapped logical state without the safe area, which undoes
// GXSetViewportScissorRenderSafeArea.
void GXRestoreViewportScissorRender() {
  fifo::drain();
  const RenderState state = map_logical_render_state();
  WriteViewport(state.viewport);
  WriteScissor(state.scissor);
}

// The rectangle goes straight into the decoder's state. Without the drain, a copy that is still
// buffered would use it too.
void GXSetTexCopySrcRender(u16 left, u16 top, u16 width, u16 height) {
  fifo::drain();
  g_gxState.texCopySrc = {left, top, width, height};
  g_gxState.texCopySrcRender = true;
}

void GXCreateFrameBuffer(u32 width, u32 height) {
  fifo::drain();
  gfx::begin_offscreen(width, height);
}

void GXRestoreFrameBuffer() {
  fifo::drain();
  gfx::end_offscreen();
}

// The window switches are set on every call, but the drain and the remapping are done only if the
// policy changes.
void OchreSetViewportPolicy(u32 policy) {
  const bool changed = policy != g_gxState.viewportPolicy;
  if (changed) {
    fifo::drain();  // earlier commands meant the old policy
    g_gxState.viewportPolicy = policy;
  }
  window::set_frame_buffer_aspect_fit(policy == OCHRE_VIEWPORT_FIT);
  window::set_force_aspect_16_9(policy == OCHRE_VIEWPORT_16_9);
  window::set_present_surface_fill(policy == OCHRE_VIEWPORT_FILL);
  if (changed) {
    // Setting the logical rectangles to their own values maps them again. This comes last, after
    // the new policy and the window switches are in place.
    set_logical_viewport(g_gxState.logicalViewport);
    set_logical_scissor(g_gxState.logicalScissor);
  }
}

// Either pointer may be null if the caller wants only one of the sizes.
void OchreGetRenderSize(u32* width, u32* height) {
  const gfx::Size size = gfx::get_frame_buffer_size();
  if (width != nullptr) *width = size.width;
  if (height != nullptr) *height = size.height;
}

void OchreGetSurfaceSize(u32* width, u32* height) {
  const OchreWindowSize size = window::get_window_size();
  if (width != nullptr) *width = size.nativeFbWidth;
  if (height != nullptr) *height = size.nativeFbHeight;
}

// The name must not be null, since WriteString takes its length by looking for the terminator.
void GXPushDebugGroup(const char* name) {
  fifo::write_subcommand(fifo::kSubPushDebugGroup);
  WriteString(name);
}
void GXPopDebugGroup() { fifo::write_subcommand(fifo::kSubPopDebugGroup); }
void GXInsertDebugMarker(const char* name) {
  fifo::write_subcommand(fifo::kSubInsertDebugMarker);
  WriteString(name);
}
