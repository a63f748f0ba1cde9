// Finished work of the I/O processor that the guest hears of through callbacks and woken threads.
#pragma once

#include "cpu_context.h"

// Has the guest function called with r3 = result and r4 = argument once guest code may run.
// A callback of 0 is dropped. Any thread.
void NandQueueIosCallback(u32 callback, s32 result, u32 argument);

// The network devices answer every request at once. A host library that keeps some for later sets
// this, to be asked for their answers; others leave it null.
inline bool (*g_networkCompletionHook)(CpuContext* context) = nullptr;

// Both run on the main thread and are true when anything was delivered.
bool Network_HLE_ProcessCompletions(CpuContext* context);
// Runs at most `count` callbacks, or 64 when that is more. A callback that comes back here gets
// false at once.
bool NandProcessPendingCallbacks(CpuContext* context, s32 count);
