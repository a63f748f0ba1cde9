#include "cpu/game_clock.h"

#include <limits>

#include "platform/precise_sleep.h"
#include "platform/process_stops.h"

namespace {

// The clock is read every few milliseconds at least. To ask about a stop costs a system call.
constexpr s64 kNoticedStop = 20'000'000;

constinit s64 g_paused = 0;                                  // altogether
constinit s64 g_lastRead = std::numeric_limits<s64>::max();  // in steady time

}  // namespace

s64 GameNanos() {
  const s64 now = platform::SteadyNanos();
  if (now - g_lastRead > kNoticedStop && platform::WasStopped()) g_paused += now - g_lastRead;
  g_lastRead = now;
  return now - g_paused;
}

s64 SteadyNanosAt(s64 gameNanos) { return gameNanos + g_paused; }

GamePause::GamePause() : start_(GameNanos()) {}

GamePause::~GamePause() {
  platform::WasStopped();  // that was part of the pause
  g_lastRead = platform::SteadyNanos();
  g_paused = g_lastRead - start_;
}
