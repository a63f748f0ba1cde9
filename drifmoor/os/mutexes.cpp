// Mutexes that their owner may lock again, and whose owner inherits the priority of those who wait.
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/interrupt_bracket.h"
#include "drifmoor/os/priorities.h"
#include "drifmoor/os/sleep.h"
#include "drifmoor/os/thread_queues.h"

namespace {

// Appends the mutex to the thread's list of owned ones. It must be without an owner, so its count
// goes from 0 to 1. The old tail is read before it is replaced; if there was none, the mutex
// becomes head and tail.
void Take(OSMutex mutex, OSThread thread) {
  const GuestList owned = thread.OwnedMutexes();
  const OSMutex last{owned.Tail()};
  mutex.Owner() = thread.address;
  mutex.LockCount() = mutex.LockCount() + 1;
  mutex.NextOwned() = 0;
  mutex.PreviousOwned() = last.address;
  (last.address != 0 ? last.NextOwned() : owned.Head()) = mutex.address;
  owned.Tail() = mutex.address;
}

void Lock(OSMutex mutex) {
  const OSThread thread{kCurrentThread};
  if (thread.address == 0) return;
  while (mutex.Owner() != 0) {
    if (mutex.Owner() == thread.address) {
      // Each further lock by the owner needs an unlock of its own.
      mutex.LockCount() = mutex.LockCount() + 1;
      return;
    }
    // Set before the sleep, so that a change of this thread's priority while it waits can be
    // passed on to the owner.
    thread.WaitMutex() = mutex.address;
    LendPriority(mutex, thread.Priority());
    SleepOnQueue(mutex.Waiters());
    thread.WaitMutex() = 0;
  }
  Take(mutex, thread);
}

void Unlock(OSMutex mutex) {
  const OSThread thread{kCurrentThread};
  if (thread.address == 0 || mutex.Owner() != thread.address) return;
  mutex.LockCount() = mutex.LockCount() - 1;
  if (mutex.LockCount() != 0) return;
  // 0x10 and 0x14 are the offsets of NextOwned and PreviousOwned.
  UnlinkGuestListNode(mutex.address, 0x10, 0x14, thread.OwnedMutexes());
  mutex.Owner() = 0;
  // Smaller is more urgent, so this holds only for a lent priority. The mutex is already unlinked,
  // so its waiters no longer count, but those of other owned mutexes do.
  if (thread.Priority() < thread.BasePriority()) {
    thread.Priority() = ComputeThreadEffectivePriority(thread);
  }
  // All of them: the first to run takes the mutex, the others wait again.
  WakeupThreadQueue(mutex.Waiters(), true);
}

}  // namespace

void OSLockMutex_HLE_801a7ee4(CpuContext* context) {
  const GuestCall call(context);
  const OSMutex mutex{call.Argument(0)};
  if (mutex.address != 0) WithInterruptsOff("OSLockMutex", [mutex] { Lock(mutex); });
}

void OSUnlockMutex_HLE_801a7fc0(CpuContext* context) {
  const GuestCall call(context);
  const OSMutex mutex{call.Argument(0)};
  if (mutex.address != 0) WithInterruptsOff("OSUnlockMutex", [mutex] { Unlock(mutex); });
}
