// The part of the operating system that is the game's own code, and threads made with it.
#pragma once

#include "cpu_context.h"

// Where the game has its small data. All its code finds this in r13, callbacks too.
inline constexpr u32 kSmallData = 0x80388000;

// Makes the running code the default thread, of priority 16.
void StartOwnSystem();

// Creates a thread in the record and lets it run as soon as its priority allows.
void StartThread(u32 record, u32 start, u32 argument, s32 priority);
