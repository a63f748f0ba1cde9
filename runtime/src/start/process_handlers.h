// What happens when the process ends outside RuntimeMain's own error handling, and the callbacks
// that the renderer makes into the runtime.
#pragma once

#include "ochre.h"

// Turns abort, std::terminate and an exit with an unreported error code into the fatal report.
// Called once, after the transcript is open.
void InstallProcessHandlers();

void AbortSignalHandler(int signal);
void AtExitHandler();
[[noreturn]] void TerminateHandler();

// The renderer's log sink. A fatal message also shows the popup. Any thread.
void RuntimeOchreLogCallback(OchreLogLevel level, const char* module, const char* message,
                             unsigned int length);

// Keeps guest time moving while the game's thread waits for the renderer: a few retraces and
// alarms and one audio poll. Does nothing on any thread but the guest CPU thread, since guest
// handlers may run there only.
void ServiceGuestTimingDuringOchreFrameWait();
