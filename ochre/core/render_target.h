// What is being drawn, and how large: what every room may ask of the open frame. Any thread.
#pragma once

#include "ochre/core/geometry.h"

namespace ochre::gfx {

u32 current_frame();

u32 get_sample_count();  // of the open pass, else of the EFB
bool has_open_target();  // a pass is open
bool is_offscreen();
Size get_frame_buffer_size();   // of the EFB as it is rendered
Size get_render_target_size();  // of the open pass, else of the EFB

// ---- Told by the rooms that change them ----

struct RenderTarget {
  Size size;
  u32 samples = 1;
  bool offscreen = false;
};
void begin_frame_number(u32 frame);
void set_frame_buffer(Size size, u32 samples);
void set_open_target(const RenderTarget& target);
void clear_open_target();  // no pass is open

}  // namespace ochre::gfx
