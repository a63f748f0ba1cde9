// The input hooks that translated code calls.
//
// The game's own functions that read its remote ask a hook first. When the hook returns true, it
// has done the function's work, results included, and the function returns at once. With keyboard-
// and-mouse play off, the hooks step aside and the game's own remote library runs.
//
// The functions that turn the player's view call theirs when they end, with the argument registers
// that they were called with. Those calls come from destructors, also while an exception passes, so
// these hooks never throw: where the game's memory isn't as they expect it, they change nothing.
//
// Threads: the main thread.
#pragma once

#include "cpu_context.h"

// ---- In place of the game's function

// r3 channel, r4 records, r5 their number. r3 = 1 when a new sample was written, once a retrace.
bool KelvaneInputTryReadKpad(CpuContext* context);
// r3 channel, r4 records, r5 their number. Repeats the newest sample.
bool KelvaneInputTryReadUnifiedWpad(CpuContext* context);
// r3 channel, r4 where the kind of its extension goes. r3 = 0 when a remote is there.
bool KelvaneInputTryProbe(CpuContext* context);
// r3 channel, r4 the record to fill or 0, r5 the callback or 0. Answers in both modes of play.
bool KelvaneInputTryGetInfoAsync(CpuContext* context);

// ---- Around the game's function

// Lifts the camera's speed limit for one call. True: the value in *saved must be put back with the
// second function.
bool KelvaneMouseLookCameraBegin(CpuContext* context, u32 r3, u32 r4, u32* saved) noexcept;
void KelvaneMouseLookCameraEnd(u32 saved) noexcept;

// ---- After the game's function

void KelvaneMouseLookAfterTurn(CpuContext* context, u32 r3, u32 r4, u32 r5) noexcept;
void KelvaneMouseLookAfterPitch(CpuContext* context, u32 r3, u32 r4, u32 r5) noexcept;
void KelvaneMouseLookAfterFreeLookEase(CpuContext* context, u32 r3, u32 r4, u32 r5) noexcept;
// Takes the smoothing of the pointer back: f1 becomes what it was at the call.
void KelvanePointerFilterAfter(CpuContext* context, u32 r3, f64 f1) noexcept;
