// The life of guest threads, from creation to join.
//
//   created, suspended once -> ready <-> running -> exited -> joined or detached: free
//                               ^          |
//                               +- waiting <
//
// Threads: main thread.
#pragma once

#include "drifmoor/os/os_records.h"

// Ends the running thread. Does not return, unless threads can't be switched now.
void ExitThread(u32 value);

// A thread runs only while its suspend count is 0. Both return the count as it was before.
s32 ResumeThread(OSThread thread);
s32 SuspendThread(OSThread thread);
