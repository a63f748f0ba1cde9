// Which guest handlers are running on this thread. Only interrupt delivery and the idle service
// set them; a flag that stayed set would stop all thread switches, so they are set by a ScopedFlag.
#pragma once

#include "platform/scoped_flag.h"
#include "platform/types.h"

extern constinit thread_local bool g_dispatchingKelvaneIpcInterrupt;
extern constinit thread_local bool g_dispatchingKelvaneDspInterrupt;  // mails and audio DMA
extern constinit thread_local bool g_dispatchingKelvaneAlarm;

// The target that the idle service's own poll carries: such a poll is always a full one.
inline constexpr u32 kIdlePollTarget = 0x804E6D20;

// An interrupt is pending, or a device works on something that ends in one soon.
bool GuestInterruptOnItsWay();
