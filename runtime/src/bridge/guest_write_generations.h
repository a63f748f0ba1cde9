// Tells the renderer's caches that guest memory changed behind the processor's back.
#pragma once

#include "platform/types.h"

// For a range written by DMA, the disc or a cache operation: textures and palettes in it count as
// changed, and so do display lists. Length 0 does nothing. Any thread.
void GxNotifyGuestRamDmaWrite(u32 guestAddress, u32 length);

namespace GxGuestWrite {
// Lets the renderer ask which guest memory changed. Once, after it has started.
void InstallOchreHooks();
}  // namespace GxGuestWrite
