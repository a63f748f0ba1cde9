// Takes the game's graphics commands, byte by byte or in bursts, and keeps them while the command
// processor stands at a breakpoint. The stores themselves are declared in graphics_hooks.h.
//
// Threads: the decoding one, unless a line says otherwise.
#pragma once

#include "platform/types.h"

// While set, takes the game's stores instead of the decoder, for a library that records them. Main
// thread.
extern void (*g_gxFifoRecorder)(const u8* bytes, u32 count);

// Decodes 32 bytes.
void GX_HLE_KelvaneConsumeGatherBurst(const u8* burst);

// No packet is partly received and no draw is open. Any thread.
bool GX_HLE_KelvaneFifoAtBoundary();
// A draw is open whose vertices are still arriving.
bool GX_HLE_KelvaneInsideDraw();

// The reader may go on after a breakpoint: decodes what has waited. Main thread.
void GX_HLE_KelvaneResumeFifo();
// Drops everything that is buffered or waits. Call with GxGpuThread::Sync held.
void GX_HLE_KelvaneResetFifo();
