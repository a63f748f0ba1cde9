// What keeps the game from switching threads: the guest handlers that are running now. Only
// interrupt delivery, the idle service and the retrace clock set these. A flag that stayed set
// would stop all thread switches, so they are set by a ScopedFlag.
#pragma once

#include <atomic>

#include "platform/scoped_flag.h"

extern constinit thread_local bool g_dispatchingKelvaneIpcInterrupt;
extern constinit thread_local bool g_dispatchingKelvaneDspInterrupt;  // mails and audio DMA
extern constinit thread_local bool g_dispatchingKelvaneAlarm;
extern std::atomic<bool> g_advancingRetrace;

// Any of the first three.
bool AnyHandlerDispatching();
