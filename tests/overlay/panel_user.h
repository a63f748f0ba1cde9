// A player at the overlay's windows in the test's own process. Keys go through the display server,
// controls are found by their names.
#pragma once

#include "tests/overlay/panel_eyes.h"

namespace test {

// One presented frame, with all events that have arrived.
void Pass(int times = 1);

// X11 keysyms. The window must be open.
void Key(unsigned long key, bool down);
void Tap(unsigned long key);
void Click(int x, int y);  // with the left mouse button

// Presses a control as a player does who steers by keys.
void Press(const char* window, ControlPath path);
// Opens a menu of the settings bar. Its window is then called "##Menu_00".
void OpenMenu(const char* name);

}  // namespace test
