// Finished work of the I/O processor that the guest hears of through callbacks and woken threads.
#pragma once

#include "cpu_context.h"

// Both run on the main thread and are true when anything was delivered.
bool Network_HLE_ProcessCompletions(CpuContext* context);
bool NandProcessPendingCallbacks(CpuContext* context, s32 count);
