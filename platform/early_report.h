// Last words before the program's initialisers have run: no streams and no heap of ours.
//
// Compiled for the oldest 64-bit processors, together with the check that uses it.
#pragma once

// Nothing happens when there is no standard error.
void WriteStdErrEarly(const char* text);
// Waits until the player has closed it. Nothing happens when there is no display.
void ShowErrorBoxEarly(const char* caption, const char* text);
[[noreturn]] void EndProcessEarly(int code);
