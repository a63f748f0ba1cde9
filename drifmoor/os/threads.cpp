/*
 * Implements creation, suspension, exit, cancel, join and detach of guest threads on top of the
 * queues, timers and fibers. A thread starts with a suspend count of 1 and gets on a run queue
 * only when ResumeThread brings that to 0. Exit and cancel share Terminate, which leaves an
 * attached thread in the list of all threads until Join or Detach frees it. State changes happen
 * with interrupts off, and a switch comes last, as other threads may run before it returns.
 */
#include "drifmoor/os/threads.h"

#include <cstdio>

#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/guest_fibers.h"
#include "drifmoor/os/interrupt_bracket.h"
#include "drifmoor/os/priorities.h"
#include "drifmoor/os/scheduler.h"
#include "drifmoor/os/sleep.h"
#include "drifmoor/os/sleep_timers.h"
#include "drifmoor/os/thread_queues.h"
#include "guest_dispatch.h"

namespace {

// Routines of the game itself.
constexpr u32 kInitContext = 0x801A20BC;       // (context, start, stack)
constexpr u32 kUnlockAllMutexes = 0x801A8088;  // (thread)

// Stands in the link register of a new thread, so returning from its start routine ends it, with
// the returned value as exit value.
constexpr u32 kExitAddress = 0x801AA0F0;
constexpr u32 kStackMagic = 0xDEADBABE;

constexpr Field<u32> kFloatExceptionsWanted{0x80347130};
constexpr Field<u32> kFloatExceptions{0x80385AA8};

struct NewThread {
  OSThread thread;
  u32 start;
  u32 argument;
  u32 stack;  // its high end
  u32 stackSize;
  s32 priority;
  u16 attributes;
};

// Overwrites argument registers of the current context and doesn't restore them, so guest
// arguments must have been read before.
void CallGame(u32 routine, u32 first, u32 second = 0, u32 third = 0) {
  CpuContext* const context = g_currentCpuContext;
  context->gpr[3] = first;
  context->gpr[4] = second;
  context->gpr[5] = third;
  InvokeIndirectCpu(routine, context);
}

// The decoders of films read their tables as scaled integers.
void SetDecoderScales(OSContext context, u32 start) {
  if (start != 0x805529A8 && start != 0x80552A74) return;
  // Fills Gqr(2) to Gqr(5): scale 4 gives 0x00040004 in Gqr(2), scale 7 gives 0x00070007 in
  // Gqr(5).
  for (u32 scale = 4; scale < 8; ++scale) context.Gqr(scale - 2) = scale << 16 | scale;
}

void EnableFloatExceptions(OSContext context) {
  if (kFloatExceptionsWanted == 0) return;
  context.Srr1() = context.Srr1() | 0x900;
  context.State() = static_cast<u16>(context.State() | 1);
  context.Fpscr() = (kFloatExceptions & 0xF8) | 4;
  for (u32 i = 0; i < 32; ++i) {
    context.FprWord(i) = 0;
    context.PairedWord(i) = 0;
  }
}

// Expects a thread that isn't in the list yet, and interrupts off.
void AppendToAllThreads(OSThread thread) {
  const OSThread last{kActiveThreads.Tail()};
  thread.NextActive() = 0;
  thread.PreviousActive() = last.address;
  (last.address != 0 ? last.NextActive() : kActiveThreads.Head()) = thread.address;
  kActiveThreads.Tail() = thread.address;
}

void Create(const NewThread& wanted) {
  const OSThread thread = wanted.thread;
  CancelSleepTimer(thread);  // of an earlier thread in the same record
  GuestFibers::CreateGuestFiber(thread, wanted.start, wanted.argument);
  thread.State() = kThreadReady;
  thread.Attributes() = wanted.attributes & 1;
  thread.BasePriority() = wanted.priority;
  thread.Priority() = wanted.priority;
  thread.Suspend() = 1;
  // What Join reports for a thread that was cancelled, since only ExitThread stores another value.
  thread.ExitValue() = 0xFFFFFFFF;
  thread.Queue() = 0;
  thread.WaitMutex() = 0;
  thread.Joiners().Clear();
  thread.OwnedMutexes().Clear();

  // Two zero words end the chain of stack frames. With a stack at 0x80400000, the first frame is
  // at 0x803FFFF8.
  Memory::Write32(wanted.stack - 8, 0);
  Memory::Write32(wanted.stack - 4, 0);
  // Goes before the other context changes, which are laid over what it sets up.
  CallGame(kInitContext, thread.address, wanted.start, wanted.stack - 8);
  SetDecoderScales(thread.Context(), wanted.start);
  thread.Context().Lr() = kExitAddress;
  thread.Context().Gpr(3) = wanted.argument;
  thread.StackBase() = wanted.stack;
  thread.StackEnd() = wanted.stack - wanted.stackSize;
  // Marks the lowest word of the stack, which grows down towards it.
  Memory::Write32(thread.StackEnd(), kStackMagic);
  for (u32 i = 0; i < 3; ++i) thread.Specific(i) = 0;
  EnableFloatExceptions(thread.Context());

  // Last, so that the list of all threads never gets a record whose setup failed on a bad address.
  const u32 level = OS__DisableInterrupts_801a65ac();
  AppendToAllThreads(thread);
  OS__RestoreInterrupts_801a65d4(level);
}

// The common end of exit and cancel. An exiting thread does not return from here when another one
// waits for it.
void Terminate(OSThread thread) {
  OS__ClearContext_801a2098(thread.address);
  const bool detached = thread.Detached();
  if (detached) RemoveThreadFromList(thread);
  // Set before the joiners wake, since they decide by this state. A detached thread is free at
  // once; another keeps its record for the exit value.
  thread.State() = detached ? kThreadFree : kThreadExited;
  CancelSleepTimer(thread);
  GuestFibers::ExitGuestThread(thread);
  CallGame(kUnlockAllMutexes, thread.address);
  WakeupThreadQueue(thread.Joiners(), true);
}

void Cancel(OSThread thread) {
  switch (thread.State()) {
    case kThreadReady:
    // A ready thread that is suspended is in no queue, and the removal then does nothing.
    case kThreadWaiting: RemoveThreadFromQueue(thread); break;
    // A running thread is in no queue, but the processor must go to another one.
    case kThreadRunning: kRescheduleWanted = 1; break;
    default: return;
  }
  Terminate(thread);
  if (kRescheduleWanted != 0) SelectThread(false);
}

bool Join(OSThread thread, u32 valueAddress) {
  // One joiner at a time: a second one doesn't wait and gets false while the thread still lives.
  if (!thread.Detached() && thread.State() != kThreadExited && thread.Joiners().Head() == 0) {
    SleepOnQueue(thread.Joiners());
  }
  // Tested again, because the sleep may return at once where switches are forbidden, or because
  // Detach woke the joiner.
  if (thread.State() != kThreadExited) return false;
  if (valueAddress != 0) Memory::Write32(valueAddress, thread.ExitValue());
  RemoveThreadFromList(thread);
  thread.State() = kThreadFree;
  return true;
}

void Detach(OSThread thread) {
  thread.Attributes() = static_cast<u16>(thread.Attributes() | 1);
  if (thread.State() == kThreadExited) {
    RemoveThreadFromList(thread);
    thread.State() = kThreadFree;
  }
  // Joiners wake to a thread that is free or still alive, and their Join returns false.
  WakeupThreadQueue(thread.Joiners(), true);
}

// The suspend count has reached 0.
void Continue(OSThread thread) {
  // Someone else may resume a sleeper early. Its timer must go, or it would fire during a later
  // suspension.
  CancelSleepTimer(thread);
  const u16 state = thread.State();
  // Its wait goes on. Only its priority comes back, which SuspendThread had put behind all others,
  // and the owner of its mutex may inherit it again.
  if (state == kThreadWaiting) {
    SetThreadEffectivePriority(thread, ComputeThreadEffectivePriority(thread));
    PropagateMutexOwnerPriority(thread.WaitMutex());
    return;
  }
  const bool recovers = state == kThreadRunning;
  if (state != kThreadReady) {
    std::fprintf(stderr, "[os] OSResumeThread: thread 0x%x reached suspend count 0 in state=%u%s\n",
                 thread.address, state,
                 recovers ? "; recovering as Ready" : "; no wake path - thread lost");
    // A running thread with a count of 0 can be made ready again; for other states there is no
    // queue to return to.
    if (!recovers || GuestFibers::IsTerminated(thread)) return;
    thread.State() = kThreadReady;
  }
  // Computed anew, as the priority may have changed while the thread was suspended.
  thread.Priority() = ComputeThreadEffectivePriority(thread);
  LinkThreadOnRunQueue(thread, thread.Priority());
}

}  // namespace

void ExitThread(u32 value) {
  WithInterruptsOff("OSExitThread", [value] {
    const OSThread thread{kCurrentThread};
    if (thread.address == 0) return;
    thread.ExitValue() = value;
    Terminate(thread);
    // Terminate switches only if it woke a runnable joiner. This covers the other cases.
    SelectThread(false);
  });
}

s32 ResumeThread(OSThread thread) {
  s32 before = 0;
  WithInterruptsOff("OSResumeThread", [&] {
    before = thread.Suspend();
    // From 3 the count goes to 2 and the thread stays stopped; from 0 it stays 0. Only the step
    // from 1 to 0 continues the thread.
    thread.Suspend() = before > 0 ? before - 1 : 0;
    if (before != 1) return;
    Continue(thread);
    if (kRescheduleWanted != 0) SelectThread(false);
  });
  return before;
}

s32 SuspendThread(OSThread thread) {
  s32 before = 0;
  WithInterruptsOff("OSSuspendThread", [&] {
    before = thread.Suspend();
    thread.Suspend() = before + 1;
    // Already suspended: the count alone records that one more resume is needed.
    if (before != 0) return;
    switch (thread.State()) {
      case kThreadReady: RemoveThreadFromQueue(thread); break;
      case kThreadRunning:
        kRescheduleWanted = 1;
        // Ready but linked nowhere, so the scheduler can't pick it until ResumeThread links it.
        thread.State() = kThreadReady;
        break;
      case kThreadWaiting:
        // Behind every other waiter, whose priorities it must not raise now.
        SetThreadEffectivePriority(thread, kPriorities);
        // The owner of the mutex may have been raised for this waiter, which no longer counts.
        PropagateMutexOwnerPriority(thread.WaitMutex());
        break;
      default: break;
    }
    if (kRescheduleWanted != 0) SelectThread(false);
  });
  return before;
}

void OSCreateThread_HLE_801a9e84(CpuContext* context) {
  const GuestCall call(context);
  const NewThread wanted{{call.Argument(0)},
                         call.Argument(1),
                         call.Argument(2),
                         call.Argument(3),
                         call.Argument(4),
                         static_cast<s32>(call.Argument(5)),
                         static_cast<u16>(call.Argument(6))};
  // As unsigned, a negative priority is too large as well: -1 becomes 0xFFFFFFFF.
  if (static_cast<u32>(wanted.priority) >= kPriorities) {
    std::fprintf(stderr, "[os] OSCreateThread: invalid priority %d\n", wanted.priority);
    return call.Return(0);
  }
  u32 created = 0;
  // Record and stack are addresses from the guest. A bad one becomes a result of 0 instead of
  // ending the program.
  try {
    Create(wanted);
    created = 1;
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "OSCreateThread", violation);
  }
  call.Return(created);
}

void OSExitThread_HLE_801aa0f0(CpuContext* context) {
  const GuestCall call(context);
  ExitThread(call.Argument(0));
}

void OSCancelThread_HLE_801aa1d4(CpuContext* context) {
  const GuestCall call(context);
  const OSThread thread{call.Argument(0)};
  if (thread.address != 0) WithInterruptsOff("OSCancelThread", [thread] { Cancel(thread); });
}

void OSJoinThread_HLE_801aa3ac(CpuContext* context) {
  const GuestCall call(context);
  const OSThread thread{call.Argument(0)};
  // Read before Join, which may let other threads run.
  const u32 valueAddress = call.Argument(1);
  bool joined = false;
  if (thread.address != 0) {
    WithInterruptsOff("OSJoinThread", [&] { joined = Join(thread, valueAddress); });
  }
  call.Return(joined);
}

void OSDetachThread_HLE_801aa4ec(CpuContext* context) {
  const GuestCall call(context);
  const OSThread thread{call.Argument(0)};
  if (thread.address != 0) WithInterruptsOff("OSDetachThread", [thread] { Detach(thread); });
}

void OSResumeThread_HLE_801aa58c(CpuContext* context) {
  const GuestCall call(context);
  const OSThread thread{call.Argument(0)};
  if (thread.address != 0) call.Return(static_cast<u32>(ResumeThread(thread)));
}

void OSSuspendThread_HLE_801aa6a8(CpuContext* context) {
  const GuestCall call(context);
  const OSThread thread{call.Argument(0)};
  if (thread.address != 0) call.Return(static_cast<u32>(SuspendThread(thread)));
}
