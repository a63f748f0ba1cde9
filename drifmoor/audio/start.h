// The program's sound output for this game.
//
// Threads: main thread.
#pragma once

#include "platform/types.h"

// Sees to it that sound can be played at this rate. False, after a line with the caller's name,
// when it can't.
bool OpenSoundOutput(const char* caller, u32 rate);
