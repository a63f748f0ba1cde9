// Carries the game's thread switches: a host continuation for each OSContext that the game loads.
//
// The hook itself is OS_HLE_KelvaneTransferContext (os_hooks.h).
#pragma once

#include "cpu_context.h"

namespace KelvaneContextRuntime {
// The first code on a new guest thread's host stack: lets the game load the thread's context, then
// calls its start function and, when that returns, the game's thread exit. Never returns normally.
void Bootstrap(u32 osContext, CpuContext* context);
}  // namespace KelvaneContextRuntime
