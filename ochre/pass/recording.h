// Recording into the open frame: draws, viewports, copies of the embedded frame buffer (EFB).
//
// The thread that decodes the command stream records; it holds the GPU mutex unless a line says
// "self". What is recorded outside a pass is dropped with a log line.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include <webgpu/webgpu_cpp.h>

#include "ochre/core/geometry.h"
#include "ochre/texture/texture_ref.h"

namespace ochre::gx {
struct DrawData;
}

namespace ochre::gfx {

// The open pass's last command when it is a draw, to be merged into; else null.
// Use: get_last_draw_command<gx::DrawData>()
template <class T>
T* get_last_draw_command();
template <>
gx::DrawData* get_last_draw_command<gx::DrawData>();

// Use: push_draw_command(std::move(draw))
void push_draw_command(gx::DrawData draw);
u32 open_pass_number();  // counted from the start of the batch

// In pixels of the render target. znear and zfar are the game's; depth is reversed when encoding.
void set_viewport(const webgpu::Viewport& viewport);
void set_scissor(const ClipRect& rect);

// ---- Targets ----

// Draws into a target of its own until end_offscreen. Self.
void begin_offscreen(u32 width, u32 height);
void end_offscreen();

// ---- Copies ----

// A rectangle of the EFB goes into a texture; then parts of the EFB may be cleared.
struct ResolveRequest {
  TexturePtr target;
  ClipRect rect;  // in render pixels; also the rectangle that is cleared
  bool clearColor = false;
  bool clearAlpha = false;
  bool clearDepth = false;
  std::array<f32, 4> color{};
  f32 depth = 0;                             // already reversed: 0 is far
  u32 format = 6;                            // GXTexFmt; decides the conversion
  std::optional<std::array<f32, 4>> source;  // x, y, width, height in render pixels, else `rect`
  bool half = false;
  std::optional<std::array<u32, 3>> taps;  // vertical filter; none or (0, 64, 0) is neutral
  bool opaque = false;                     // alpha becomes 1
  f32 rowStride = 1;
  bool clampTop = false;
  bool clampBottom = false;
  bool persistent = false;  // draws of the copied pass are waited for, never left out
};

// Ends the open pass with the copy and continues the EFB in a new one. Self.
void resolve_pass(const ResolveRequest& request);

// ---- Diagnostics ----

// For GPU debuggers; there is nothing to do in this build.
void push_debug_group(std::string_view name);
void pop_debug_group();
void insert_debug_marker(std::string_view name);

extern u32 g_drawCallCount;        // of the open frame
extern u32 g_mergedDrawCallCount;  // the decoder counts what it merged

}  // namespace ochre::gfx
