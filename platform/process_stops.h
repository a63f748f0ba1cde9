// Tells whether the whole process stood still for a while: stopped from outside (SIGSTOP, Ctrl-Z)
// and continued. To the program's clocks that looks like a hang.
#pragma once

namespace platform {

// Before the program's first thread.
void WatchForStops();

// Whether the process was continued since the last question.
bool WasStopped();

}  // namespace platform
