// What the renderer calls in the runtime.
#pragma once

#include "platform/types.h"

// The renderer's log sink. A fatal message also shows the popup. Any thread.
void RuntimeOchreLogCallback(u32 level, const char* module, const char* message, u32 length);

// Keeps guest time moving while the game's thread waits for the renderer: a few retraces and
// alarms and one audio poll. Does nothing on any other thread, since guest handlers may run on the
// guest CPU thread only.
void ServiceGuestTimingDuringOchreFrameWait();

// Says that the calling thread is the one that runs guest code.
void MarkGuestCpuThread();
