// What happens when the process ends outside RuntimeMain's own error handling, and the callbacks
// that the renderer makes into the runtime.
#pragma once

#include "platform/types.h"

// Turns abort, std::terminate and an exit with an unreported error code into the fatal report.
// Called once, after the transcript is open.
void InstallProcessHandlers();

// While the game runs, an exit from inside it ends the process at once: threads are at work whose
// objects the usual farewell would destroy.
class RunningGame {
 public:
  RunningGame();
  ~RunningGame();
  RunningGame(const RunningGame&) = delete;
  RunningGame& operator=(const RunningGame&) = delete;
};

// The renderer's log sink. A fatal message also shows the popup. Any thread.
void RuntimeOchreLogCallback(u32 level, const char* module, const char* message, u32 length);

// Keeps guest time moving while the game's thread waits for the renderer: a few retraces and
// alarms and one audio poll. Does nothing on any other thread, since guest handlers may run on the
// guest CPU thread only.
void ServiceGuestTimingDuringOchreFrameWait();
// Says that the calling thread is the one that runs guest code.
void MarkGuestCpuThread();
