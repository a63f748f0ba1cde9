// Where frame interpolation joins the renderer. No images are interpolated yet: every frame has
// none, and the calls below keep what the host asked for.
#pragma once

#include "ochre.h"

namespace ochre::gx {

void set_frame_interpolation_fps(u32 fps);  // 120, 180 or 240; anything else is off
u32 frame_interpolation_fps();
u32 interpolated_frame_count();             // extra images of the frame being recorded

}  // namespace ochre::gx
