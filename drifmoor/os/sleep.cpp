/*
 * Parks the running guest thread and makes parked ones ready again. A queue sleep marks the thread
 * waiting, links it by priority and then has the scheduler pick another; a wakeup pops waiters
 * from the head and links the runnable ones on the run queues. A timed sleep uses no queue: it
 * sets a timer and suspends the thread. Both sleeps first test whether a switch is possible and,
 * if not, leave the thread's state and links alone.
 */
#include "drifmoor/os/sleep.h"

#include <cstdio>
#include <set>
#include <string>

#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/guest_fibers.h"
#include "drifmoor/os/interrupt_bracket.h"
#include "drifmoor/os/scheduler.h"
#include "drifmoor/os/sleep_timers.h"
#include "drifmoor/os/thread_queues.h"
#include "drifmoor/os/threads.h"
#include "interrupts/retrace_clock.h"
#include "os_hooks.h"
#include "platform/precise_sleep.h"

namespace {

// Must be asked before a thread's state or links change, because a thread marked as waiting that
// keeps running would leave its queue wrong.
bool SwitchesForbidden() { return kSchedulerNesting != 0 || OS_HLE_ShouldDeferKelvaneScheduler(); }

// A caller that can't wait tests its condition again and again. That is worth a line, and another
// one when it goes on for long.
void ReportUnparkableSleep(GuestList queue, OSThread thread) {
  // In nanoseconds, like the clock below: 5 seconds. The message cuts to whole seconds, so 5.4 s
  // is printed as 5.
  constexpr s64 kLong = 5'000'000'000;
  static std::set<u32> reportedQueues;
  // Only the latest queue is timed. A failed sleep on another queue restarts the period and allows
  // a new report. Null queues don't get here, so the first call replaces the 0.
  static u32 stuckQueue = 0;
  static s64 stuckSince = 0;
  static bool reportedStuck = false;

  // The insertion succeeds once for each address, so a caller that retries in a loop gets one line
  // for its queue.
  if (reportedQueues.insert(queue.address).second) {
    std::string nesting;
    if (kSchedulerNesting != 0) {
      nesting =
          " (OSDisableScheduler nesting count " + std::to_string(u32{kSchedulerNesting}) + ")";
    }
    std::fprintf(stderr,
                 "[os] OSSleepThread: thread 0x%x tried to block on wait queue 0x%x but the "
                 "scheduler could not switch away%s. Not parking - the caller retries instead of "
                 "corrupting the wait queue.\n",
                 thread.address, queue.address, nesting.c_str());
  }
  const s64 now = platform::SteadyNanos();
  if (queue.address != stuckQueue) {
    stuckQueue = queue.address;
    stuckSince = now;
    reportedStuck = false;
  } else if (!reportedStuck && now - stuckSince >= kLong) {
    reportedStuck = true;
    std::fprintf(stderr,
                 "[os] OSSleepThread: wait queue 0x%x has been unsatisfiable for %llds from a "
                 "non-switchable region. The guest callback that is blocking here must not block, "
                 "or the deferred-callback scope around it is wrong.\n",
                 queue.address, static_cast<long long>((now - stuckSince) / 1'000'000'000));
  }
}

// The game starts on a thread that nobody created. It may sleep before it has said who it is.
OSThread RequireCurrentThread() {
  // The record must lie in guest memory before it is adopted. The context is set with it, since
  // SleepOnQueue parks only a thread whose record is also the current context.
  if (kCurrentThread == 0 && Memory::Contains(kDefaultThread.address, 4)) {
    kCurrentThread = kDefaultThread.address;
    OS__SetCurrentContext_801a1e70(kDefaultThread.address);
  }
  // Still 0 when there was no thread and the default record isn't in memory, so the caller has to
  // test it.
  return {kCurrentThread};
}

}  // namespace

void SleepOnQueue(GuestList queue) {
  if (queue.address == 0) {
    std::fputs("[os] OSSleepThread: null queue pointer!\n", stderr);
    return;
  }
  WithInterruptsOff("OSSleepThread", [queue] {
    // Comes before RequireCurrentThread, so no thread is adopted while switches are off. The
    // thread may be 0 here; it is only printed.
    if (SwitchesForbidden()) return ReportUnparkableSleep(queue, {kCurrentThread});
    const OSThread thread = RequireCurrentThread();
    if (thread.address == 0) {
      std::fputs("[os] OSSleepThread: no current thread and default thread not valid!\n", stderr);
      return;
    }
    // A thread's context begins at the address of its record, so the two are equal while it runs
    // as itself. Otherwise code on another context is asking, and the thread must not be parked
    // for it.
    if (kCurrentContext != thread.address) return ReportUnparkableSleep(queue, thread);
    // State and links have to be complete before SelectThread: the next thread may wake this queue
    // at once, and finds only what is linked there.
    thread.State() = kThreadWaiting;
    InsertThreadIntoQueueByPriority(queue, thread, thread.Priority());
    SelectThread(false);
  });
}

void WakeupThreadQueue(GuestList queue, bool reschedule) {
  if (queue.address == 0) return;
  const u32 level = OS__DisableInterrupts_801a65ac();
  // Bounds the loop if damaged links form a ring.
  constexpr int kMostThreads = 256;
  bool woke = false;
  int taken = 0;
  for (; taken < kMostThreads && queue.Head() != 0; ++taken) {
    const OSThread thread = PopThreadQueueHead(queue);
    // State 0 and kThreadExited both give 0 under this mask. Such threads, and those whose fiber
    // has ended, leave the queue but are not revived.
    if ((thread.State() & ~kThreadExited) == 0 || GuestFibers::IsTerminated(thread)) continue;
    thread.State() = kThreadReady;
    // Ready, yet on no run queue: ResumeThread links it when its count falls to 0.
    if (thread.Suspend() > 0) continue;
    LinkThreadOnRunQueue(thread, thread.Priority());
    woke = true;
  }
  if (taken == kMostThreads) {
    std::fprintf(stderr, "[os] OSWakeupThread: hit safety limit, possible queue cycle at 0x%x\n",
                 queue.address);
  }
  // Waits until the loop is done, so that all woken threads compete by priority instead of the
  // first one running first.
  if (reschedule && woke) SelectThread(false);
  OS__RestoreInterrupts_801a65d4(level);
}

void SleepTicks(u64 ticks) {
  WithInterruptsOff("OSSleepTicks", [ticks] {
    const OSThread thread{kCurrentThread};
    if (thread.address == 0) return;
    if (SwitchesForbidden() || kCurrentContext != thread.address) {
      static std::set<u32> reported;
      if (reported.insert(thread.address).second) {
        std::fprintf(stderr,
                     "[os] OSSleepTicks: thread 0x%x cannot park (scheduler nesting %u); "
                     "busy-returning so the caller retries.\n",
                     thread.address, u32{kSchedulerNesting});
      }
      return;
    }
    // The timer has to exist before the suspension, which may switch away at once; nothing else
    // here would resume the thread.
    ScheduleSleepTimer(thread, ticks);
    SuspendThread(thread);
  });
}

void OSSleepThread_HLE_801aa9b8(CpuContext* context) {
  const GuestCall call(context);
  SleepOnQueue({call.Argument(0)});
}

void OSWakeupThread_HLE_801aaaa4(CpuContext* context) {
  const GuestCall call(context);
  WakeupThreadQueue({call.Argument(0)}, true);
}

void OS_HLE_WakeupThreadNoReschedule(CpuContext* context, u32 queue) {
  const GuestCall call(context);
  WakeupThreadQueue({queue}, false);
}

void OS__SleepTicks_HLE_801aaca8(CpuContext* context) {
  const GuestCall call(context);
  SleepTicks(call.WideArgument(0));
}
