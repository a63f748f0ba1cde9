// Last words before the program's initialisers have run: no streams, no heap, no window.
//
// Compiled for the oldest 64-bit processors, together with the check that uses it.
#pragma once

// Nothing happens when there is no standard error.
void WriteStdErrEarly(const char* text);
[[noreturn]] void EndProcessEarly(int code);
