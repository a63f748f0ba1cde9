/*
 * Keeps the priorities of mutex owners in step with their waiters. One function computes what a
 * thread deserves, another applies it and names the next owner in the chain, and two loops walk
 * that chain until nothing more changes.
 */
#include "drifmoor/os/priorities.h"

#include <algorithm>

#include "drifmoor/os/thread_queues.h"

s32 ComputeThreadEffectivePriority(OSThread thread) {
  s32 priority = thread.BasePriority();
  for (OSMutex mutex{thread.OwnedMutexes().Head()}; mutex.address != 0;
       mutex.address = mutex.NextOwned()) {
    const OSThread first{mutex.Waiters().Head()};
    // The head is enough, as waiters are kept most urgent first. Base 16 with heads of 10 and 20
    // gives 10.
    if (first.address != 0) priority = std::min<s32>(priority, first.Priority());
  }
  return priority;
}

OSThread SetThreadEffectivePriority(OSThread thread, s32 priority) {
  switch (thread.State()) {
    case kThreadReady:
      // Run queues go by priority, so the thread leaves the old one before its number changes.
      RemoveThreadFromQueue(thread);
      thread.Priority() = priority;
      LinkThreadOnRunQueue(thread, priority);
      break;
    case kThreadRunning:
      thread.Priority() = priority;
      kRescheduleWanted = 1;
      break;
    case kThreadWaiting: {
      const GuestList queue{thread.Queue()};
      RemoveThreadFromQueue(thread);
      thread.Priority() = priority;
      if (queue.address != 0) InsertThreadIntoQueueByPriority(queue, thread, priority);
      const OSMutex mutex{thread.WaitMutex()};
      if (mutex.address != 0) return {mutex.Owner()};
      break;
    }
    default: break;
  }
  return {0};
}

void LendPriority(OSMutex mutex, s32 priority) {
  OSThread owner{mutex.Owner()};
  // Lending only raises: 5 changes an owner at 12, but stops at one at 4.
  while (owner.address != 0 && owner.Suspend() <= 0 && priority < owner.Priority()) {
    owner = SetThreadEffectivePriority(owner, priority);
  }
}

void PropagateMutexOwnerPriority(u32 mutex) {
  if (mutex == 0) return;
  OSThread owner{OSMutex{mutex}.Owner()};
  // Unlike lending, this can also lower a priority.
  while (owner.address != 0 && owner.Suspend() <= 0) {
    const s32 priority = ComputeThreadEffectivePriority(owner);
    if (priority == owner.Priority()) return;
    owner = SetThreadEffectivePriority(owner, priority);
  }
}
