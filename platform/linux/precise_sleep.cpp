#include "platform/precise_sleep.h"

#include <immintrin.h>
#include <sys/prctl.h>
#include <time.h>

#include <cerrno>

namespace platform {

s64 SteadyNanos() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return s64{now.tv_sec} * 1'000'000'000 + now.tv_nsec;
}

void SleepUntil(s64 deadlineNanos) {
  // By default the system may end a sleep 50 microseconds late to save wake-ups.
  static thread_local const int slack = prctl(PR_SET_TIMERSLACK, 1UL, 0, 0, 0);
  static_cast<void>(slack);
  if (deadlineNanos <= SteadyNanos()) return;
  const timespec deadline{.tv_sec = deadlineNanos / 1'000'000'000,
                          .tv_nsec = deadlineNanos % 1'000'000'000};
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &deadline, nullptr) == EINTR) {
  }
}

void SleepThenSpinUntil(s64 deadlineNanos, s64 spinNanos) {
  SleepUntil(deadlineNanos - spinNanos);
  while (SteadyNanos() < deadlineNanos) _mm_pause();
}

}  // namespace platform
