// The audio DMA: plays the game's sound buffers against host time.
//
// A block of 32 bytes (8 frames) goes to the sound output every 250 microseconds. At the end of a
// buffer the DMA takes the next one from its registers and interrupts the game, which then has the
// length of a buffer to write new ones.
//
// Threads: everything on the main thread; the registers also under a lock.
#pragma once

#include "cpu_context.h"

// 0xCC005030 to 0xCC00503A, even addresses.
u16 Audio_HLE_KelvaneDspDmaRead(u32 address);
void Audio_HLE_KelvaneDspDmaWrite(u32 address, u16 value);
void Audio_HLE_KelvaneDspDmaReset();

// The audio step of everything that waits on the main thread. Runs guest handlers on a copy of the
// current context, when interrupts are on; otherwise the time is kept for the next call.
void Audio_HLE_PollDeferred();
// The same on the given context.
void Audio_HLE_Poll(CpuContext* context);

// Called with all time that passes for the DMA, stretched as the DMA's own. Set by a host library
// that plays a game's buffers on another way; others leave it null.
inline void (*g_audioTickHook)(CpuContext* context, u64 elapsedMicros) = nullptr;

// Lets so much host time pass for the DMA. A null context means the persistent one.
void Audio_HLE_KelvaneDspDmaTick(CpuContext* context, u32 elapsedMicros);
