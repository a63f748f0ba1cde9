// The video library, as the game's code calls it: argument and answer in r3.
//
// The first call of any of these starts the retrace clock. Settings wait for a flush and then hold
// from the next retrace on.
//
// Threads: main thread.
#pragma once

#include "cpu_context.h"

extern "C" {

void VIInit_HLE_801b94a4(CpuContext* context);
void __VIInit_HLE_801b9294(CpuContext* context);
void VIInit_caseD_0_HLE_801b9934(CpuContext* context);
void VIInit_caseD_1_HLE_801b993c(CpuContext* context);
void VIInit_caseD_2_HLE_801b9944(CpuContext* context);

// ---- Settings
void VIConfigure_HLE_801b9f6c(CpuContext* context);           // a GXRenderModeObj
void VISetNextFrameBuffer_HLE_801baab8(CpuContext* context);  // its address
void VISetBlack_HLE_801bab2c(CpuContext* context);            // without effect: the window shows
                                                              // the last finished picture
void VIFlush_HLE_801ba9a4(CpuContext* context);

// ---- Retraces
void VISetPreRetraceCallback_HLE_801b90f4(CpuContext* context);   // callback -> the one before
void VISetPostRetraceCallback_HLE_801b9138(CpuContext* context);  // callback -> the one before
void VIWaitForRetrace_HLE_801b99ec(CpuContext* context);

// ---- Queries, which let due retraces happen first
void VIGetNextFrameBuffer_HLE_801bab24(CpuContext* context);
void VIGetRetraceCount_HLE_801baba4(CpuContext* context);
void VIGetNextField_HLE_801babac(CpuContext* context);  // 0 or 1
void VIGetCurrentLine_HLE_801bac48(CpuContext* context);
void VIGetDTVStatus_HLE_801bad38(CpuContext* context);

}  // extern "C"
