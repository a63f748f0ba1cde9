// How large the game is drawn: from the window, the game's own frame buffer and the player's
// wishes.
#pragma once

#include "ochre/core/geometry.h"

namespace ochre::window {

struct FrameBufferRules {
  f32 scale = 0;          // times the game's frame buffer; 0: as large as the window allows
  bool aspectFit = true;  // keep the shape of the game's frame buffer
  bool force169 = false;
};

gfx::Size frame_buffer_size(const FrameBufferRules& rules, gfx::Size windowPixels,
                            gfx::Size configured);

}  // namespace ochre::window
