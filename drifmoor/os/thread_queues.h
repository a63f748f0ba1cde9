// The lists that link guest threads: run queues by priority, and queues of waiting threads.
//
// A thread is in one queue at most. Threads of equal priority keep the order in which they came.
//
// Threads: main thread.
#pragma once

#include "drifmoor/os/os_records.h"

// A priority as an index: guest memory may hold anything.
u32 ClampPriority(s32 priority);
inline GuestList RunQueue(s32 priority) { return {kRunQueues + ClampPriority(priority) * 8}; }
// The most urgent priority with a ready thread; 32 when there is none.
s32 BestReadyPriority();

// Makes the thread the last one of its priority in the run queues, and asks for a reschedule.
void LinkThreadOnRunQueue(OSThread thread, s32 priority);

// Puts the thread before the first one of a less urgent priority.
void InsertThreadIntoQueueByPriority(GuestList queue, OSThread thread, s32 priority);
// Takes the thread out of the queue it is in, if any.
void RemoveThreadFromQueue(OSThread thread);
// Takes out the first thread. The queue must not be empty.
OSThread PopThreadQueueHead(GuestList queue);

// Takes a record out of a list that is linked through its words at these two offsets. The record's
// own words stay as they are.
void UnlinkGuestListNode(u32 node, u32 nextOffset, u32 previousOffset, GuestList list);
// Removes a thread from the list of all threads.
void RemoveThreadFromList(OSThread thread);
