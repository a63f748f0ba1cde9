// The operating-system library, as the game's code calls it.
//
// Functions that take a CpuContext find their arguments in r3 upwards and leave their result there;
// null means the current registers. The others take the console's own parameters as plain values,
// pointers as guest addresses. functions.txt tells which of them the game reaches by which entry.
//
// Threads: main thread, which runs all guest threads.
#pragma once

#include "cpu_context.h"

extern "C" {

// ---- Threads
void SelectThread_801a9c08(CpuContext* context);        // yield
void OSCreateThread_HLE_801a9e84(CpuContext* context);  // thread, start, argument, stack, its size,
                                                        // priority, attributes -> created
void OSExitThread_HLE_801aa0f0(CpuContext* context);    // value
void OSCancelThread_HLE_801aa1d4(CpuContext* context);  // thread
void OSJoinThread_HLE_801aa3ac(CpuContext* context);    // thread, where its value goes -> joined
void OSDetachThread_HLE_801aa4ec(CpuContext* context);  // thread
void OSResumeThread_HLE_801aa58c(CpuContext* context);  // thread -> suspend count before
void OSSuspendThread_HLE_801aa6a8(CpuContext* context);  // thread -> suspend count before
void OSSleepThread_HLE_801aa9b8(CpuContext* context);    // queue
void OSWakeupThread_HLE_801aaaa4(CpuContext* context);   // queue
void OS__SleepTicks_HLE_801aaca8(CpuContext* context);   // ticks, 64 bits
// For host code: wakes the threads of a queue, which run when the running one gives way.
void OS_HLE_WakeupThreadNoReschedule(CpuContext* context, u32 queue);

// ---- Their registers
u32 OS__GetCurrentThread_801a98b0_hle();
void OS__ClearContext_801a2098(u32 context);
void OS__SetCurrentContext_801a1e70(u32 context);
[[noreturn]] void OS__LoadContext_801a1f58(CpuContext* context);  // context

// ---- What they share
void OSLockMutex_HLE_801a7ee4(CpuContext* context);           // mutex
void OSUnlockMutex_HLE_801a7fc0(CpuContext* context);         // mutex
void OS__InitMessageQueue_HLE_801a72fc(CpuContext* context);  // queue, messages, slots
void OS__SendMessage_HLE_801a735c(CpuContext* context);       // queue, message, may wait -> sent
void OS__JamMessage_HLE_801a7500(CpuContext* context);        // the same, to be received first
void OS__ReceiveMessage_HLE_801a7424(CpuContext* context);    // queue, target, may wait -> received

// ---- Time
void OS__GetTime_HLE(CpuContext* context);  // -> 64 bits
u32 OS____GetSystemTime_801aad7c();         // 64 bits in r3 and r4; returns the upper half
u32 PPCMtdec_8012e594();
u32 RFLiIsWorking_HLE_800bd860();

// ---- Interrupts
u32 OSDisableInterrupts();           // -> 1: they were on
u32 OSEnableInterrupts();            // -> 1: they were on
u32 OSRestoreInterrupts(u32 level);  // -> 1: they were on
u32 OS____InterruptInit_801a661c(u32 r3, u32 r4, u32 r5, u32 r6, u32 r7, u32 r8);
u32 OS__ExceptionInit_801a00e0(u32 r3, u32 r4, u32 r5, u32 r6, u32 r7, u32 r8, u32 r20);
u32 __OSSetInterruptHandler_801a65f8_hle(u32 interrupt, u32 handler);  // the handler before
u32 __OSUnmaskInterrupts_801a69bc_hle(u32 mask);                       // the mask before
u32 SetInterruptMask_801a66e0(u32 mask, u32 current);
u32 OS____MaskInterrupts_801a693c(u32 mask, u32 unmask);

// ---- Caches
void DCInvalidateRange_801a1600(u32 address, u32 length);
void DCFlushRange_801a162c(u32 address, u32 length);
void DCStoreRange_801a165c(u32 address, u32 length);
void DCFlushRangeNoSync_801a168c(u32 address, u32 length);
void DCStoreRangeNoSync_801a16b8(u32 address, u32 length);
void DCZeroRange_HLE_801a16e4(CpuContext* context);    // address, length
void LCLoadBlocks_HLE_801a1894(CpuContext* context);   // destination, source, blocks
void LCStoreBlocks_HLE_801a18b8(CpuContext* context);  // destination, source, blocks
void LCStoreData_HLE_801a18dc(CpuContext* context);    // destination, source, length -> pieces
void LCQueueLength_HLE_801a197c(CpuContext* context);
void LCQueueWait_HLE_801a1988(CpuContext* context);
void Cache_Maintenance_Stub();

// ---- Reports
void OS__Report_801a25d0(CpuContext* context);  // format, and what it asks for
u32 ConsoleWrite_HLE_80015500(u32 ignored, u32 buffer, u32 lengthAddress);

// ---- Ends of the game. None returns; each leaves its text on standard error, and all but a reset
// and an exit with status 0 a crash file and a popup.
[[noreturn]] void OSFatal_HLE_801a4ec4(CpuContext* context);  // two colours, message
[[noreturn]] void PPCHalt_8012E5A4();
[[noreturn]] void OS__Panic_801A2660_Cpu(CpuContext* context);  // source file, line, message
[[noreturn]] void OSResetSystem();
[[noreturn]] void Exit_801AE58C(int status);

// ---- The console's settings
u32 SCCheckStatus_HLE();
u32 SCGetAspectRatio_HLE();  // 1: 16 to 9
u32 SCGetEuRgb60Mode_HLE();
s32 SCGetProductArea_HLE();  // -1: unknown to the game
u32 SCGetProductCode_HLE();  // a text
u32 SCGetProductSN_HLE(u32 result);
s32 SCGetProductGameRegion_HLE();  // -1: unknown to the game
u32 OS__IsTitleInstalled(u32 titleHigh, u32 titleLow);
u32 OS__CheckInstall(u32 blocks, u32 titleHigh, u32 titleLow, u32 result);

// ---- Start
void __init_hardware_80006348();
void OS____PSInit_801a04a0();
u32 OS____InitMemoryProtection_801a7dfc(u32 r3);
u32 OS__GetConsoleType_8019f33c();
u32 OSGetResetCode_801a8a50();
u32 __OSInitSTM_HLE_801ab848(CpuContext* context);
void OSSetPowerCallback_801ab75c(CpuContext* context);  // callback -> the one before

// ---- Special registers of the processor
void PPCMfhid0_8012e574();
void PPCMthid0_8012e57c();
void PPCSync_8012e59c();
void PPCMtmmcr0_8012e5b8();
void PPCMtmmcr1_8012e5c0();
void PPCMtpmc1_8012e5c8();
void PPCMtpmc2_8012e5d0();
void PPCMtpmc3_8012e5d8();
void PPCMtpmc4_8012e5e0();
u32 PPCMfhid2_8012e630_impl();
void PPCMfhid2_HLE_8012e630(CpuContext* context);
void PPCMthid2_8012e638(CpuContext* context);  // value
void PPCMfwpar_8012e640();
void PPCMtwpar_8012e64c();
void PPCDisableSpeculation_8012e654();
void PPCMthid4_8012e684();

// ---- Hardware that isn't there
void GKI_delay_HLE_801301b4(CpuContext* context);  // milliseconds
void BTM_IsDeviceUp_HLE_8013a300(CpuContext* context);
void SIInit_801b2de0();
void HLE_SISetSamplingRate_801b3acc(u32 msec);
u32 HLE_VIGetTvFormat_801bacd8();
u32 EXIInit_80168fa0();
u32 EXISelect_801689d0(u32 channel, u32 device, u32 frequency);
u32 EXIDeselect_80168b00(u32 channel);
u32 EXIImm_80167f68(u32 channel, u32 buffer, u32 length, u32 type);
u32 EXIDma_80168288(u32 channel, u32 buffer, u32 length);
u32 EXISync_80168380(u32 channel);
u32 EXIUnlock_80169260(u32 channel);
void SetExiInterruptMask_80167e78();
[[noreturn]] void IPCWriteReg_80193020(u32 index, u32 value);
[[noreturn]] u32 IPCReadReg_80193010(u32 index);
u32 IPCCltInit_80193478(CpuContext* context);

}  // extern "C"
