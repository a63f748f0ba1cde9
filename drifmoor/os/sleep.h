// How a guest thread waits: in a queue until others wake it, or for a time.
//
// Threads: main thread.
#pragma once

#include "drifmoor/os/os_records.h"

// The running thread waits in the queue. Returns at once, with a line in the log, where threads
// can't be switched: whoever waits for something tests it again anyway.
void SleepOnQueue(GuestList queue);

// Makes all threads of the queue ready. With `reschedule`, a more urgent one runs at once.
void WakeupThreadQueue(GuestList queue, bool reschedule);

// The running thread waits so many ticks of 60.75 MHz.
void SleepTicks(u64 ticks);
