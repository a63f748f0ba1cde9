// Host time as the game lives through it: steady nanoseconds without the pauses.
//
// A stall is lateness, and the game catches up on it. A pause is none: while the window is
// minimised or the process stopped, no time passes here. Everything that makes the game go on
// counts this time: retraces, the time base and with it the alarms, and the audio DMA.
//
// Threads: main thread.
#pragma once

#include "platform/types.h"

s64 GameNanos();

// When that game time comes, in steady nanoseconds, unless there is a pause before.
s64 SteadyNanosAt(s64 gameNanos);

// No time passes while it exists.
class GamePause {
 public:
  GamePause();
  ~GamePause();
  GamePause(const GamePause&) = delete;
  GamePause& operator=(const GamePause&) = delete;

 private:
  s64 start_;
};
