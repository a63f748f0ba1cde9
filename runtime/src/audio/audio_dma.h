// The audio DMA's registers, and the poll that plays the game's sound buffers against host time.
#pragma once

#include "cpu_context.h"

// 0xCC005030 to 0xCC00503A, even addresses.
u16 Audio_HLE_KelvaneDspDmaRead(u32 address);
void Audio_HLE_KelvaneDspDmaWrite(u32 address, u16 value);
void Audio_HLE_KelvaneDspDmaReset();

// The audio step of everything that waits on the main thread. Runs guest handlers on a copy of the
// current context, when interrupts are on.
void Audio_HLE_PollDeferred();
void Audio_HLE_Poll(CpuContext* context);
