// Guest memory as the mixer reaches it.
//
// The mixer also runs on a worker thread, where nothing may call guest code or throw. There it
// touches only the two main memories, through pointers to the whole of each; any other access is
// skipped, reported once, and reads as 0. On the main thread such an access goes the ordinary way.
#pragma once

#include "platform/types.h"

namespace AxDspHle {

extern thread_local constinit bool t_onMixWorker;

// Finds the two memories. Main thread, while no list is mixed.
void RefreshMixMemoryMap();
// False when the first memory isn't mapped whole: then the worker would see nothing.
bool MixMemoryIsMapped();

// The whole range in host memory; null when it doesn't lie in one of the two memories.
u8* MixHost(u32 address, u32 size);

u16 MixRead16(u32 address);
void MixWrite16(u32 address, u16 value);

// Mix buffers. Nothing is written to address 0.
void ReadGuestS32Buffer(u32 address, s32* samples, u32 count);
void WriteGuestS32Buffer(u32 address, const s32* samples, u32 count);

// A byte of the memory that holds the game's sounds, by the sound processor's own numbering; 0
// where there is none.
u8 ReadSoundByte(u32 address);

}  // namespace AxDspHle
