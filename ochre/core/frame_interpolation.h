// Where frame interpolation joins the renderer. No images are interpolated yet: the wish is kept,
// since exclusive fullscreen chooses its refresh rate by it.
#pragma once

#include "ochre.h"

namespace ochre::gx {

void set_frame_interpolation_fps(u32 fps);  // 120, 180 or 240; anything else is off
u32 frame_interpolation_fps();

}  // namespace ochre::gx
