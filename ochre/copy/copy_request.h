// What copies to textures and copies to the screen take from the graphics state alike.
#pragma once

#include "ochre/pass/recording.h"

namespace ochre::gx {

// Game pixels to pixels of the render target. 1:1 while a size is unknown or nothing is scaled.
struct RenderScale {
  gfx::Size logical{1, 1};
  gfx::Size target{1, 1};

  bool identity() const { return logical == target; }
  gfx::Size Apply(u32 width, u32 height) const;  // at least 1x1
};
RenderScale current_render_scale();

// Commands written earlier must have been decoded before a copy reads the state.
void drain_before_copy();

// What is cleared after the copy: the game's update masks decide.
void fill_clear(gfx::ResolveRequest& request, bool clear);
// The console filters seven rows of samples; here they add up to three rows of pixels.
std::array<u32, 3> vertical_filter_taps();

}  // namespace ochre::gx
