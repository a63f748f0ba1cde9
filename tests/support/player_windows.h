// Handles windows of other programs as a player would, by their title.
#pragma once

#include <string>

struct _XDisplay;

// The X11 window with this in its title; 0: there is none now. Tests that run side by side have
// windows of the same title on one display: a process id chooses among them.
unsigned long FindWindowTitled(_XDisplay* display, const std::string& part, int process = 0);

// Waits until a window with this in its title is on the display. False when none came in time.
bool WaitForWindowTitled(const std::string& part, int seconds, int process = 0);
// Waits until a window with this in its title is on the display, then asks it to close. False when
// none came in time.
bool CloseWindowTitled(const std::string& part, int seconds, int process = 0);
// The same for a new size.
bool ResizeWindowTitled(const std::string& part, unsigned width, unsigned height, int seconds,
                        int process = 0);
