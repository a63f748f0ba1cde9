// The sound libraries, as the game's code calls them.
//
// The audio interface plays a buffer of the game's memory again and again, and calls the game at
// the end of each, which then has the length of a buffer to choose the next one. The sound
// processor mixes what is in them, on the game's orders.
//
// Threads: main thread.
#pragma once

#include "cpu_context.h"

extern "C" {

// ---- Audio interface
void AIClockInit_801A1138();
void OSInitAudioSystem_801A1358();
void OSStopAudioSystem_801A1520();
void AIInit_801240b0(u32 stack);
u32 AICheckInit_80124094();
void AIInitDMA_80123fcc(u32 start, u32 length);    // holds from the end of the buffer that plays
u32 AIRegisterDMACallback_80123f88(u32 callback);  // -> the one before
void AIStartDMA_80124048();
u32 AIGetDMABytesLeft_8012405c();
u32 AIGetDMAStartAddr_8012406c();
u32 AIGetDMALength_80124084();
u32 AIGetDSPSampleRate_8012409c();  // 1: 48 kHz instead of 32

// ---- Sound processor
void DSPInit_8015d444();
u32 DSPCheckInit_8015d504();
u32 DSPAddTask_8015d50c(u32 task);     // -> the task
u32 DSPAssertTask_8015d57c(u32 task);  // makes it the running one -> the task
void __DSP_boot_task_8015dc60(u32 task);
void __AXOutInitDSP_801269bc(CpuContext* context);
void DSPSendMailToDSP_8015d430(u32 mail);
u32 DSPCheckMailToDSP_8015d3fc();  // 1: the last mail waits to be read. Never: each is read at once
u32 DSPCheckMailFromDSP_8015d40c();  // 1: one waits
u32 DSPReadMailFromDSP_8015d41c();

void SoundPlayerSetVolume_800a35e0(u32 player, f32 volume);

}  // extern "C"
