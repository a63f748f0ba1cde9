// Stands in until the controller layer is built: no controller can be opened.
#include "ochre/input/input.h"

namespace ochre::input {

void initialize() {}
void shutdown() {}
s32 add_controller(u32) { return -1; }
void remove_controller(u32) {}
bool refresh_controller(u32) { return false; }
void set_mouse_scroll(f32, f32) {}

}  // namespace ochre::input
