// Runs display lists of the game.
//
// Threads: the decoding one.
#pragma once

#include "platform/types.h"

// The whole list at this guest address, and the lists it calls. What is cut off or unmapped is
// skipped. Faults while drawing pass to the caller.
extern "C" void GX__CallDisplayList_80172f64(u32 guestAddress, u32 size);
