// How a thread's priority follows from the threads that wait for it.
//
// The owner of a mutex is as urgent as the most urgent thread that waits for it. That thread may
// own mutexes too, so a change travels along the chain of owners.
//
// Threads: main thread, with guest interrupts off.
#pragma once

#include "drifmoor/os/os_records.h"

// Its own priority, or that of the most urgent thread waiting for one of its mutexes.
s32 ComputeThreadEffectivePriority(OSThread thread);
// Returns the thread whose priority may have to follow; 0: none.
OSThread SetThreadEffectivePriority(OSThread thread, s32 priority);

// A thread of this priority starts to wait for the mutex.
void LendPriority(OSMutex mutex, s32 priority);
// The threads that wait for the mutex, or their priorities, have changed. 0 is no mutex.
void PropagateMutexOwnerPriority(u32 mutex);
