// How a player in the game's own process sees the effect of his hands, and says what he saw.
#pragma once

#include <cstdio>

#include "platform/precise_sleep.h"

inline constexpr s64 kMillisecond = 1'000'000;

inline void Pause(s64 milliseconds) {
  platform::SleepUntil(platform::SteadyNanos() + milliseconds * kMillisecond);
}

// False: it didn't come true in time.
template <typename Condition>
bool Wait(Condition condition, s64 seconds = 3) {
  const s64 end = platform::SteadyNanos() + seconds * 1000 * kMillisecond;
  while (!condition()) {
    if (platform::SteadyNanos() > end) return false;
    platform::SleepUntil(platform::SteadyNanos() + kMillisecond / 20);
  }
  return true;
}

inline void Say(const char* what, bool done) {
  std::fprintf(stderr, "[player] %s: %s\n", what, done ? "yes" : "no");
}
