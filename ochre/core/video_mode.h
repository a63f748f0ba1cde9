// What the game asked of the video interface. Any thread.
#pragma once

#include "ochre/core/geometry.h"

struct GXRenderModeObj;

namespace ochre::vi {

bool set_mode(const GXRenderModeObj& mode);  // true: the size below changed

// At least 640 x 528, and exactly that before the game sets a mode.
gfx::Size configured_fb_size();
// How much wider a pixel is than the locked aspect ratio assumes.
f32 present_aspect_correction();

}  // namespace ochre::vi
