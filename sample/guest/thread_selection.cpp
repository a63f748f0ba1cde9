// Which thread runs: the run queues, the selection among them, and the ways to wait.
#include "guest_system.h"
#include "result_block.h"
#include "sample_calls.h"

namespace {

// ---- Queues of threads: a first and a last record

void Append(u32 queue, u32 thread) {
  const u32 last = lw(queue + 4);
  sw(thread + Thread::kQueue, queue);
  sw(thread + Thread::kPrevious, last);
  sw(thread + Thread::kNext, 0);
  sw(last != 0 ? last + Thread::kNext : queue, thread);
  sw(queue + 4, thread);
}

u32 TakeFirst(u32 queue) {
  const u32 thread = lw(queue);
  const u32 next = lw(thread + Thread::kNext);
  sw(queue, next);
  sw(next != 0 ? next + Thread::kPrevious : queue + 4, 0);
  sw(thread + Thread::kQueue, 0);
  return thread;
}

void MakeReady(u32 thread) {
  const u32 priority = lw(thread + Thread::kPriority);
  sth(thread + Thread::kState, Thread::kReady);
  Append(kRunQueues + priority * 8, thread);
  sw(kReadyPriorities, lw(kReadyPriorities) | 0x80000000u >> priority);
}

u32 TakeMostUrgent() {
  const u32 priority = PPC_Cntlzw(lw(kReadyPriorities));
  const u32 queue = kRunQueues + priority * 8;
  const u32 thread = TakeFirst(queue);
  if (lw(queue) == 0) sw(kReadyPriorities, lw(kReadyPriorities) & ~(0x80000000u >> priority));
  return thread;
}

// The running thread may go on: it isn't asked to yield, and nobody more urgent is ready.
bool KeepsProcessor(u32 thread, u32 yields) {
  return yields == 0 && lw(thread + Thread::kPriority) <= PPC_Cntlzw(lw(kReadyPriorities));
}

// False: this thread has the processor again, or keeps it. True: another must be chosen.
bool GivesProcessorAway(CpuContext* c) {
  const u32 running = lw(kCurrentThread);
  if (running == 0) return true;
  if (lhz(running + Thread::kState) == Thread::kRunning) {
    if (KeepsProcessor(running, r(3))) return false;
    MakeReady(running);
  }
  r(3) = running;
  c->lr = 0x804E6CD4;  // where the thread continues, and what the host expects of a saved thread
  func_804E0144(c);
  return true;
}

void RunNextThread(CpuContext* c) {
  const u32 before = lw(kCurrentThread);
  sw(kCurrentThread, 0);
  sw(kSelectionWanted, 0);
  r(3) = kIdleContext;  // interrupts need a context to interrupt
  CALL(804E00DC);
  while (lw(kReadyPriorities) == 0) {
    c->msr |= kInterruptsOn;
    OS_HLE_ServiceKelvaneIdle(c, r(1), r(13));
    c->msr &= ~kInterruptsOn;
  }
  const u32 next = TakeMostUrgent();
  if (next != before) sw(Result::kThreadSwitches, lw(Result::kThreadSwitches) + 1);
  sth(next + Thread::kState, Thread::kRunning);
  sw(kCurrentThread, next);
  r(3) = next;
  CALL(804E00DC);
  r(3) = next;
  func_804E01C4(c);
}

}  // namespace

// Selects the thread to run. r3 = 1 gives way to threads of the same priority. Interrupts are off.
// When another thread is chosen, this returns once the caller's thread is chosen again: its
// registers then come from its record, and r3 = 1 says so.
G(804E6BD4) {
  if (OS_HLE_ShouldDeferKelvaneScheduler()) return;
  if (static_cast<s32>(lw(kSelectionDisabled)) > 0) {
    r(3) = 0;
    return;
  }
  const u32 caller = r(1);
  r(1) = caller - 0x18;
  sw(r(1), caller);
  sw(caller + 4, c->lr);
  sw(r(1) + 0x10, r(30));
  sw(r(1) + 0x14, r(31));

  if (GivesProcessorAway(c)) RunNextThread(c);

  r(3) = 0;
  r(30) = lw(r(1) + 0x10);
  r(31) = lw(r(1) + 0x14);
  r(1) = lw(r(1));
  c->lr = lw(r(1) + 4);
}

// Lets other threads of the same priority run.
G(804E6E14) {
  VI_HLE_PollRetraceGuestSpin(c);
  const Frame frame(c, 0x10);
  const InterruptsOff off(c);
  r(3) = 1;
  CALL(804E6BD4);
}

G(804E6DFC) {
  if (lw(kSelectionWanted) == 0) return;
  r(3) = 0;
  TAIL(804E6BD4);
}

// No selection until the second is called as often as the first. r3 = the count before.
G(804E68B4) {
  r(3) = lw(kSelectionDisabled);
  sw(kSelectionDisabled, r(3) + 1);
}
G(804E68F0) {
  r(3) = lw(kSelectionDisabled);
  sw(kSelectionDisabled, r(3) - 1);
}

// Creates a ready thread: r3 record, r4 entry, r5 its argument, r6 stack top, r7 priority.
G(80012110) {
  const Frame frame(c, 0x20);
  const u32 thread = r(3);
  const u32 argument = r(5);
  sw(thread + Thread::kPriority, r(7));
  r(5) = r(6);
  CALL(804E0328);
  sw(thread + Thread::kR3, argument);
  sw(thread + Thread::kLr, 0x80012120);
  const InterruptsOff off(c);
  MakeReady(thread);
}

// Ends the running thread. Nobody returns here, so there is no frame to close.
G(80012120) {
  c->msr &= ~kInterruptsOn;
  sth(lw(kCurrentThread) + Thread::kState, Thread::kEnded);
  sw(kCurrentThread, 0);
  r(3) = 0;
  CALL(804E6BD4);
}

// The running thread waits until somebody wakes queue r3.
G(80012130) {
  const Frame frame(c, 0x10);
  const InterruptsOff off(c);
  const u32 thread = lw(kCurrentThread);
  sth(thread + Thread::kState, Thread::kWaiting);
  Append(r(3), thread);
  r(3) = 0;
  CALL(804E6BD4);
}

// Makes all threads of queue r3 ready. They run at the next selection.
G(80012140) {
  const InterruptsOff off(c);
  while (lw(r(3)) != 0) MakeReady(TakeFirst(r(3)));
  sw(kSelectionWanted, 1);
}

// Waits, by looking again and again, until the test succeeds.
G(8050D4A0) {
  const Frame frame(c, 0x10);
  for (;;) {
    CALL(805105BC);
    if ((r(3) & 0xFF) != 0) return;
    OS_HLE_ServiceKelvaneIdle(c, r(1), r(13));
    OS_HLE_ServiceKelvaneIdle(c, r(1), r(13));
  }
}
G(805105BC) { r(3) = lw(kWaitFlag); }
