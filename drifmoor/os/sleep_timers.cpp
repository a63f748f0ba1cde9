/*
 * Keeps a deadline for each sleeping thread and resumes those that are due. A deadline is fixed
 * when the sleep starts, and ProcessSleepTimers has to be called again and again to notice that it
 * has passed. Timers are taken out before their threads are resumed, because resuming cancels
 * timers in the same list.
 */
#include "drifmoor/os/sleep_timers.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "drifmoor/os/threads.h"
#include "platform/precise_sleep.h"

namespace {

struct SleepTimer {
  OSThread thread;
  s64 deadline;  // steady nanoseconds
};
std::vector<SleepTimer> g_sleepTimers;

// The one that has been due for longest.
bool TakeDueTimer(s64 now, OSThread& thread) {
  const auto first = std::min_element(
      g_sleepTimers.begin(), g_sleepTimers.end(),
      [](const SleepTimer& a, const SleepTimer& b) { return a.deadline < b.deadline; });
  // A deadline equal to now is due.
  if (first == g_sleepTimers.end() || first->deadline > now) return false;
  thread = first->thread;
  g_sleepTimers.erase(first);
  return true;
}

}  // namespace

s64 TicksToNanoseconds(u64 ticks) {
  // The first count whose nanoseconds exceed the range of s64. Negative counts, read as unsigned,
  // lie above it too.
  constexpr u64 kTooLong = 560'319'851'238'927'631;
  if (ticks >= kTooLong) return 0;
  // 243 ticks last 4000 ns. In two parts, so that nothing overflows.
  return static_cast<s64>(ticks / 243 * 4000 + ticks % 243 * 4000 / 243);
}

void ScheduleSleepTimer(OSThread thread, u64 ticks) {
  CancelSleepTimer(thread);
  const s64 now = platform::SteadyNanos();
  const s64 delay = TicksToNanoseconds(ticks);
  constexpr s64 kLast = INT64_MAX;
  // Compared by subtraction, as the sum itself could overflow; a delay that is too long ends at
  // the last moment instead.
  g_sleepTimers.push_back({thread, delay > kLast - now ? kLast : now + delay});
}

void CancelSleepTimer(OSThread thread) {
  std::erase_if(g_sleepTimers, [thread](const SleepTimer& timer) {
    return timer.thread.address == thread.address;
  });
}

void ProcessSleepTimers() {
  constexpr int kMostThreads = 64;
  if (g_sleepTimers.empty()) return;
  const s64 now = platform::SteadyNanos();
  OSThread thread{};
  for (int taken = 0; taken < kMostThreads && TakeDueTimer(now, thread); ++taken) {
    if (!Memory::Contains(thread.Suspend().address, 4)) continue;
    // This is how SleepTicks leaves a thread. With a count of 2, someone else suspended it too:
    // one is taken off and it stays stopped.
    if (thread.State() == kThreadReady && thread.Suspend() > 0) {
      ResumeThread(thread);
      continue;
    }
    std::fprintf(stderr,
                 "[os] sleep-timer stale for thread 0x%x (state=%u suspends=%d); dropped without "
                 "consuming a suspension\n",
                 thread.address, u32{thread.State()}, s32{thread.Suspend()});
  }
}
