// The engine's task that gets a movie ready to play.
//
// Threads: main thread, on the task's guest thread.
#pragma once

#include "cpu_context.h"

inline constexpr u32 kMoviePrepareTask = 0x80529D68;

// In place of that function, for the movie manager at this address.
void PrepareMovie(CpuContext* context, u32 manager);
