// A small game that lives on Drifmoor's library functions, and nothing else: its code calls them as
// translated code does, by their entries (func_*), with guest addresses for all that they point at.
//
// Each part is a function of its own in a file of its own, listed in program.cpp. "play" runs the
// whole game; OXBARROW_TEST_PART names another part to run instead.
#pragma once

#include "cpu_context.h"
#include "guest_memory.h"

// Makes a function of the game known by its guest address, for threads and callbacks. At namespace
// scope. The game's own code lies from 0x80400000 on.
struct GuestFunction {
  GuestFunction(u32 guestAddress, const char* name, TranslatedFunction function);
};

// The game's data: all zero at the start, and nobody else's.
inline constexpr u32 kGameData = 0x80600000;
