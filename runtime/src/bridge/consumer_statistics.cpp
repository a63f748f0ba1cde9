/*
 * Prints the consumer's counters as one line and starts them again from zero. NoteBurst drives it
 * from the main thread; the shared counters are atomics that are read and cleared in one exchange,
 * so an addition made during a report counts towards the next line.
 */
#include "bridge/consumer_statistics.h"

#include <cstdio>
#include <utility>

#include "platform/precise_sleep.h"

namespace GxGpuThread {

void ConsumerStatistics::NoteBurst() {
  // The clock is read for one burst in 4096.
  if ((bursts++ & 0xFFF) != 0) [[likely]]
    return;
  constexpr s64 kInterval = 10'000'000'000;
  const s64 now = platform::SteadyNanos();
  // The first look finds nextReport_ at 0 and only sets the deadline, without printing.
  if (nextReport_ != 0 && now >= nextReport_) Report();
  if (now >= nextReport_) nextReport_ = now + kInterval;
}

void ConsumerStatistics::NoteBreakpoint() {
  // Read once, so that a change to 0 between the test and the subtraction cannot give a huge time.
  const s64 since = idleSince;
  if (since == 0) return;
  ++breakpoints;
  breakpointNotifyNanos += static_cast<u64>(platform::SteadyNanos() - since);
}

void ConsumerStatistics::Report() {
  const auto take = [](std::atomic<u64>& counter) {
    return static_cast<unsigned long long>(counter.exchange(0));
  };
  const auto takeMs = [&](std::atomic<u64>& nanos) { return take(nanos) / 1'000'000; };
  // Taken ahead of the call because the count is both printed and the divisor, and taking it
  // clears it.
  const auto reached = take(breakpoints);
  const auto notifyNanos = take(breakpointNotifyNanos);
  std::fprintf(stderr,
               "[gx] [kelvane-gpu-thread] bursts=%llu syncs=%llu host_locks=%llu "
               "host_lock_wait_ms=%llu inline_decoded=%llu full_stalls=%llu max_depth=%llu "
               "consumer_idle_ms=%llu consumer_lock_wait_ms=%llu breakpoints=%llu "
               "breakpoint_notify_avg_us=%llu\n",
               static_cast<unsigned long long>(std::exchange(bursts, 0)), take(syncs),
               take(hostLocks), takeMs(hostLockWaitNanos), take(inlineDecoded), take(fullStalls),
               take(maxDepth), takeMs(idleNanos), takeMs(consumerLockWaitNanos), reached,
               reached ? notifyNanos / reached / 1000 : 0);
}

}  // namespace GxGpuThread
