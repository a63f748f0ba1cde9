// The console's vertical retrace, 60 times a second, on the game's share of host time.
//
// There is no clock thread: due retraces are delivered where guest code enters the runtime. Each is
// stamped with its own due time, so lateness never adds up and none is lost. A retrace raises the
// game's video interrupt and hands the finished frame to presentation.
//
// Threads: main thread. The hook for spin loops is in os_hooks.h.
#pragma once

#include "cpu_context.h"

// Delivers pending interrupts, then up to 8 due retraces. True when there was one.
bool VI_HLE_PollRetrace(CpuContext* context);
// Up to maxRetraces due retraces without presentation, for host code that waits.
void VI_HLE_ProcessRetracesDeferred(int maxRetraces);
// One retrace now, stamped with its due time. Always true.
bool VI_HLE_ForceRetrace(CpuContext* context);
// When the next retrace is due, in game time. Starts the clock if nobody has yet.
s64 VI_HLE_NextRetraceDue();
// Sleeps towards the next due retrace, for 1 ms at most.
void VI_HLE_WaitForNextRetracePoll();

// Any thread.
bool VI_HLE_IsAdvancingRetrace();

// Until when an idle guest may sleep without missing a retrace: at most 1 ms from now, in game
// time. Not after now when there is something to do.
s64 VI_HLE_IdleDeadline(s64 nowNanos);

// Called at each retrace with the context that the clock was given, which may be null. Set by a host
// library that a game uses in place of its own video code; others leave it null.
inline void (*g_retraceHook)(CpuContext* context) = nullptr;

// The game's breakpoint interrupt, when it is pending and enabled.
extern "C" void VI_HLE_DispatchKelvaneCpInterrupt(CpuContext* context);
