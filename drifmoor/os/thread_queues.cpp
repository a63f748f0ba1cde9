/*
 * Links guest threads through words in their own records, so a queue needs only a head and a tail.
 * Each change of a queue by priority, by removal or by popping ends with an update of the ready
 * mask, from which BestReadyPriority finds the most urgent run queue without looking at any list.
 */
#include "drifmoor/os/thread_queues.h"

#include <algorithm>
#include <bit>

namespace {

// Priority 0 has the highest bit, so the number of leading zeros is the best priority.
constexpr u32 kPriorityBit = 0x80000000;

// Keeps the mask of ready priorities true after a change of a run queue. Other queues have no bit.
void UpdatePendingMaskForQueue(GuestList queue) {
  // An address below the run queues wraps to a huge distance and is refused as well. A distance of
  // 40 is priority 5, with bit 0x04000000.
  const u32 distance = queue.address - kRunQueues;
  if (distance >= kPriorities * 8 || distance % 8 != 0) return;
  const u32 bit = kPriorityBit >> (distance / 8);
  kReadyPriorities = queue.Head() != 0 ? kReadyPriorities | bit : kReadyPriorities & ~bit;
}

}  // namespace

u32 ClampPriority(s32 priority) {
  return static_cast<u32>(std::clamp(priority, 0, kPriorities - 1));
}

s32 BestReadyPriority() { return std::countl_zero(static_cast<u32>(kReadyPriorities)); }

void LinkThreadOnRunQueue(OSThread thread, s32 priority) {
  InsertThreadIntoQueueByPriority(RunQueue(priority), thread, priority);
  kRescheduleWanted = 1;
}

void InsertThreadIntoQueueByPriority(GuestList queue, OSThread thread, s32 priority) {
  // Passes equals, too: a 5 put into 3, 5, 9 goes before the 9.
  OSThread next{queue.Head()};
  while (next.address != 0 && next.Priority() <= priority) next.address = next.Next();
  // At the end of the queue this is the old tail, or 0 if the queue was empty.
  const OSThread previous{next.address != 0 ? next.Previous() : queue.Tail()};

  thread.Queue() = queue.address;
  thread.Next() = next.address;
  thread.Previous() = previous.address;
  (next.address != 0 ? next.Previous() : queue.Tail()) = thread.address;
  (previous.address != 0 ? previous.Next() : queue.Head()) = thread.address;
  UpdatePendingMaskForQueue(queue);
}

void RemoveThreadFromQueue(OSThread thread) {
  const GuestList queue{thread.Queue()};
  if (queue.address == 0) return;
  // The offsets of the next and previous links that the queues use.
  UnlinkGuestListNode(thread.address, 0x2E0, 0x2E4, queue);
  thread.Queue() = 0;
  UpdatePendingMaskForQueue(queue);
}

OSThread PopThreadQueueHead(GuestList queue) {
  const OSThread head{queue.Head()};
  const OSThread next{head.Next()};
  queue.Head() = next.address;
  (next.address != 0 ? next.Previous() : queue.Tail()) = 0;
  head.Queue() = 0;
  UpdatePendingMaskForQueue(queue);
  return head;
}

void UnlinkGuestListNode(u32 node, u32 nextOffset, u32 previousOffset, GuestList list) {
  const u32 next = Memory::Read32(node + nextOffset);
  const u32 previous = Memory::Read32(node + previousOffset);
  (next != 0 ? Field<u32>{next + previousOffset} : list.Tail()) = previous;
  (previous != 0 ? Field<u32>{previous + nextOffset} : list.Head()) = next;
}

void RemoveThreadFromList(OSThread thread) {
  UnlinkGuestListNode(thread.address, 0x2FC, 0x300, kActiveThreads);
}
