// The renderer's controller layer, as the window's event loop drives it. Main thread.
#pragma once

#include "platform/types.h"

namespace ochre::input {

void initialize();  // before the first events are polled
void shutdown();    // before the window layer goes, and SDL's gamepads with it

// Arguments are SDL joystick instance ids.
s32 add_controller(u32 joystick);  // its id; -1: it could not be opened
void remove_controller(u32 joystick);
bool refresh_controller(u32 joystick);  // after a new mapping; false: not known

// The wheel's movement since the last poll.
void set_mouse_scroll(f32 x, f32 y);
void get_mouse_scroll(f32* x, f32* y);

}  // namespace ochre::input
