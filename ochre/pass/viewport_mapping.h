// From the game's viewport and scissor to those of the render target.
//
// The game counts pixels of its own frame buffer (the logical space); the render target may be
// larger. Scissor coordinates wrap around at 1024, which games use to shift the picture. Decoding
// thread.
#pragma once

#include "ochre/core/geometry.h"

namespace ochre::gx {

// The size of the logical space.
gfx::Size logical_fb_size();

struct RenderState {
  webgpu::Viewport viewport;
  gfx::ClipRect scissor;
};
// What the stored logical values mean for the current render target.
RenderState map_logical_render_state();

webgpu::Viewport map_logical_viewport(const webgpu::Viewport& viewport);
gfx::ClipRect map_logical_scissor(const gfx::ClipRect& rect);

// Store a value in g_gxState and record what follows from it.
void set_logical_viewport(const webgpu::Viewport& viewport);
void set_logical_scissor(const gfx::ClipRect& rect);
void set_render_viewport(const webgpu::Viewport& viewport);
void set_render_scissor(const gfx::ClipRect& rect);

}  // namespace ochre::gx
