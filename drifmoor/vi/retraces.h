// The video library's part in each retrace.
//
// Threads: main thread.
#pragma once

#include "cpu_context.h"

// Applies flushed settings, calls the game's callbacks, and wakes who waits. Without a context
// there are no callbacks.
void AtRetrace(CpuContext* context);
