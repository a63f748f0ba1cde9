// Two filters over RGBA8 images: one doubles their size along the edges that it finds, the other
// sharpens. Rows from the top without gaps. Any thread; the decode pool helps with large images.
#pragma once

#include "platform/types.h"

namespace ochre::gfx {

// What lies beyond the borders, as the texture's sampler sees it: the image again, or else its last
// texels.
struct EdgeModes {
  bool repeatX = false;
  bool repeatY = false;
};

// Writes 2 * width x 2 * height texels. Every second one of every second row is the original's.
void super_xbr_2x(const u8* source, u32 width, u32 height, EdgeModes edges, u8* destination);

// Sharpens the colours and leaves alpha alone. `amount`: above 0, at most 1.
void unsharp_rgba(u8* pixels, u32 width, u32 height, EdgeModes edges, f32 amount);

}  // namespace ochre::gfx
