// A host stack and a register file for each guest thread, by the address of its OSThread.
//
// The scheduler chooses which thread runs; this carries the switch. A thread's stack begins with
// its start function. When that returns, the thread exits with value 0.
//
// Threads: main thread, whose own stack stands for the first guest thread that is switched away
// from.
#pragma once

#include "drifmoor/os/os_records.h"

namespace GuestFibers {

// A new thread, which runs start(r3 = argument) when it is first switched to. What an earlier
// thread in the same record left behind is dropped.
void CreateGuestFiber(OSThread thread, u32 start, u32 argument);
// The thread never runs again.
void ExitGuestThread(OSThread thread);
bool IsTerminated(OSThread thread);

// Suspends `previous`, which runs now, and continues `next`. Returns when something switches back.
void SwitchToThread(OSThread previous, OSThread next);

}  // namespace GuestFibers
