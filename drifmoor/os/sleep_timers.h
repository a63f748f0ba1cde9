// Wakes guest threads that sleep for a time.
//
// A sleeping thread is a suspended one with a timer, by which it is resumed.
//
// Threads: main thread.
#pragma once

#include "drifmoor/os/os_records.h"

// Ticks of 60.75 MHz in nanoseconds. 0 for what no clock can count: a negative number of ticks.
s64 TicksToNanoseconds(u64 ticks);

// A thread has one timer at most: a new one replaces it.
void ScheduleSleepTimer(OSThread thread, u64 ticks);
void CancelSleepTimer(OSThread thread);

// Resumes up to 64 threads whose time has come.
void ProcessSleepTimers();
