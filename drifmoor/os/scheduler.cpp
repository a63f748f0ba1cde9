/*
 * Switches guest threads. SelectThread puts a running thread back on its run queue, saves its
 * registers and takes the head of the best queue. If there is none, it idles with interrupts on
 * and polls timers, sound, retraces and alarms until a thread is ready. The new thread is entered
 * in guest memory before the fibers change, and the call goes on when its own thread is chosen
 * again.
 */
#include "drifmoor/os/scheduler.h"

#include <cstdio>

#include "drifmoor/guest_call.h"
#include "drifmoor/os/contexts.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/guest_fibers.h"
#include "drifmoor/os/passing_time.h"
#include "drifmoor/os/sleep_timers.h"
#include "drifmoor/os/thread_queues.h"
#include "guest_dispatch.h"
#include "interrupts/alarms.h"
#include "interrupts/audio_dma.h"
#include "interrupts/interrupts.h"
#include "interrupts/retrace_clock.h"
#include "os_hooks.h"

namespace {

// Tells the game of a switch; 0 stands for no thread.
void InvokeSwitchCallback(u32 previous, u32 next) {
  // The callback gets its arguments in r3 and r4 of the current context, so registers must be
  // saved before this is called.
  const u32 callback = kSwitchCallback;
  if (callback == 0) return;
  if (!ResolveCpuTargetInfo(callback)) {
    std::fprintf(stderr,
                 "[os] __OSThreadInit: switchThreadCallback 0x%x not registered; skipping\n",
                 callback);
    return;
  }
  g_currentCpuContext->gpr[3] = previous;
  g_currentCpuContext->gpr[4] = next;
  InvokeIndirectCpu(callback, g_currentCpuContext);
}

bool AnyThreadReady() { return kReadyPriorities != 0; }

// One round of everything that can make a thread ready.
void ServeDevices(CpuContext* context) {
  constexpr s32 kMostAlarms = 8;
  ProcessSleepTimers();
  Audio_HLE_Poll(context);
  if (AnyThreadReady()) return;
  VI_HLE_PollRetrace(context);
  OsHleInternal::ProcessAlarmQueue(context, kMostAlarms);
  // Blocks only if the round woke nobody, or a ready thread would be held up.
  if (!AnyThreadReady()) VI_HLE_WaitForNextRetracePoll();
}

void WaitForReadyThread(u32 previous) {
  InvokeSwitchCallback(previous, 0);
  kCurrentThread = 0;
  OS__SetCurrentContext_801a1e70(kIdleContext.address);
  // Handlers and callbacks use registers as they like; the thread that went to sleep needs its own.
  GuestInterruptCallbackContext idle;
  // Devices are served with interrupts on, but the outer loop checks once more with them off
  // before it leaves.
  while (!AnyThreadReady()) {
    OS__EnableInterrupts_801a65c0();
    while (!AnyThreadReady()) ServeDevices(idle.Context());
    OS__DisableInterrupts_801a65ac();
  }
  OS__ClearContext_801a2098(kIdleContext.address);
}

// Takes the next thread off the run queues; 0 when they hold none that can run.
OSThread TakeReadyThread() {
  while (AnyThreadReady()) {
    const s32 priority = BestReadyPriority();
    const GuestList queue = RunQueue(priority);
    const OSThread thread{queue.Head()};
    if (thread.address == 0) {
      std::fputs("[os] SelectThread: ERROR - pending bit set but no thread in queue!\n", stderr);
      // Priority 5 clears 0x04000000. With the bit left set, the loop would come back to the same
      // empty queue for ever.
      kReadyPriorities = kReadyPriorities & ~(0x80000000 >> priority);
      continue;
    }
    PopThreadQueueHead(queue);
    // True for state 0 (free) and 8 (exited). Such a thread is already off its queue and is simply
    // dropped.
    const bool ended = (thread.State() & ~kThreadExited) == 0 || GuestFibers::IsTerminated(thread);
    if (!ended) return thread;
  }
  return {0};
}

}  // namespace

void SelectThread(bool yield) {
  ProcessSleepTimers();
  if (kSchedulerNesting != 0 || OS_HLE_ShouldDeferKelvaneScheduler()) return;
  const OSThread previous{kCurrentThread};
  // The registers are saved into the thread's own context, so that must be the current one.
  if (previous.address == 0 || kCurrentContext != previous.address) return;

  if (previous.State() == kThreadRunning) {
    // At equal priority, say 16 and 16, the running thread goes on unless it yields; a ready one
    // at 10 takes over.
    if (!yield && previous.Priority() <= BestReadyPriority()) return;
    previous.State() = kThreadReady;
    LinkThreadOnRunQueue(previous, previous.Priority());
  }
  SaveRegisters(*g_currentCpuContext, previous.Context());
  // A local on this thread's own stack, so it still holds when the thread resumes after the
  // switch.
  const bool interruptsWereOn = OS_HLE_InterruptsEnabled();
  OS__DisableInterrupts_801a65ac();
  OSThread next = TakeReadyThread();
  while (next.address == 0) {
    WaitForReadyThread(previous.address);
    next = TakeReadyThread();
  }
  kRescheduleWanted = 0;
  next.State() = kThreadRunning;
  InvokeSwitchCallback(previous.address, next.address);
  kCurrentThread = next.address;
  OS__SetCurrentContext_801a1e70(next.address);
  // A thread that yields may be chosen again itself; then there is no fiber to change.
  if (next.address != previous.address) GuestFibers::SwitchToThread(previous, next);
  // Each thread has its own.
  if (interruptsWereOn) OS__EnableInterrupts_801a65c0();
}

void SelectThread_801a9c08(CpuContext* context) {
  const GuestCall call(context);
  SelectThread(call.Argument(0) != 0);
  LetTimePass();
  call.Return(0);
}
