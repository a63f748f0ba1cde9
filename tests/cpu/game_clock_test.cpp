/*
 * Checks a clock that stands still inside a pause scope and while the process is stopped, yet
 * counts time the process itself spends stalled. Each test takes clock readings around timed
 * sleeps and bounds their differences in nanoseconds.
 */
#include "cpu/game_clock.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>

#include "platform/precise_sleep.h"
#include "platform/process_stops.h"

namespace {

constexpr s64 kMillisecond = 1'000'000;

void Sleep(int milliseconds) {
  platform::SleepUntil(platform::SteadyNanos() + milliseconds * kMillisecond);
}

TEST(GameClock, StandsStillInAPause) {
  const s64 before = GameNanos();
  {
    const GamePause pause;
    Sleep(50);
  }
  const s64 after = GameNanos();
  EXPECT_LT(after - before, 40 * kMillisecond);
  EXPECT_NEAR(static_cast<f64>(SteadyNanosAt(after) - platform::SteadyNanos()), 0, 1e7);
}

// The child measures: 300 ms of its own stall, then a stop from which this process wakes it.
TEST(GameClock, CountsAStallButNoStop) {
  const pid_t child = fork();
  if (child == 0) {
    platform::WatchForStops();
    const s64 start = GameNanos();
    Sleep(300);
    const s64 stalled = GameNanos();
    raise(SIGSTOP);
    const s64 end = GameNanos();
    // The exit code carries both results: 1 for the counted stall plus 2 for the stop left out, so
    // the parent expects 3. _exit keeps the forked copy from running the test framework's own
    // ending.
    _exit((stalled - start >= 300 * kMillisecond ? 1 : 0) +
          (end - stalled < 200 * kMillisecond ? 2 : 0));
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, WUNTRACED), child);
  ASSERT_TRUE(WIFSTOPPED(status));
  Sleep(400);
  kill(child, SIGCONT);
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(WEXITSTATUS(status), 3);
}

}  // namespace
