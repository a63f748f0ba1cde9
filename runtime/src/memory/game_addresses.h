// What the runtime knows of the game's executable by address: its own variables and routines.
//
// Low memory (0x80000000 to 0x80003FFF) is laid out by the console, all else by this one game.
#pragma once

#include "platform/types.h"

// ---- Threads

inline constexpr u32 kCurrentOsContextWord = 0x800000D4;  // the OSContext in use
inline constexpr u32 kRunningThreadWord = 0x800000E4;     // a thread's OSContext lies at its start
inline constexpr u32 kAllThreadsWord = 0x800000DC;        // the first in a list of all
inline constexpr u32 kReadyQueuesWord = 0x8067E4F8;       // non-zero: a thread can run
inline constexpr u32 kMainThread = 0x8060B418;            // on which the game starts
inline constexpr u32 kFallbackOsContext = 0x8060B830;
inline constexpr u32 kContextLoadRoutine = 0x804E01C4;
// Where a thread continues that gave the processor away: inside the game's thread selection.
inline constexpr u32 kSavedSelection = 0x804E6CD4;

// ---- Interrupts

inline constexpr u32 kOsInterruptMaskWord = 0x800000C4;  // bit 0x80000000 >> n masks interrupt n
inline constexpr u32 kUserInterruptMaskWord = 0x800000C8;
inline constexpr u32 kHandlerTableWord = 0x8067E4D0;  // the table of handlers; 0 before set-up
inline constexpr u32 kIpcClientReadyWord = 0x8067E848;
// A slot of the table that holds something else isn't set up yet, or belongs to code we don't know.
inline constexpr u32 kIpcHandler = 0x805041B0;
inline constexpr u32 kDspHandler = 0x804C5514;
inline constexpr u32 kAidHandler = 0x804BEAB0;
inline constexpr u32 kIpcWorkersWord = 0x80679C50;  // this and the next four: for traces alone
inline constexpr u32 kIpcQueueHeadWord = 0x8060FE10;
inline constexpr u32 kIpcQueueTailWord = 0x8060FE14;
inline constexpr u32 kDspTaskWord = 0x8067E294;
inline constexpr u32 kAidCallbackWord = 0x8067E130;

// ---- Time

inline constexpr u32 kSystemTimeOffsetWord = 0x800030D8;  // 64 bits; added to the time base
inline constexpr u32 kAlarmQueueHeadWord = 0x8067E470;
inline constexpr u32 kAlarmQueueTailWord = 0x8067E474;
inline constexpr u32 kInsertAlarmRoutine = 0x804DE9A0;
inline constexpr u32 kDecrementerCallback = 0x804DEDFC;  // fires due alarms

// ---- Pictures

inline constexpr u32 kNextFrameBufferWord = 0x8067E710;  // the game's choice
inline constexpr u32 kGuestRetraceWord = 0x8067E754;     // the game's own count
inline constexpr u32 kDrawDoneFlag = 0x8067E3E0;         // a byte
inline constexpr u32 kBreakpointCallbackWord = 0x8067E3C4;
inline constexpr u32 kFrameStateWord = 0x8067DECC;
inline constexpr u32 kCreateSceneRenderer = 0x8023BD38;  // a routine, its path mask in r4

// ---- Input

inline constexpr u32 kRemoteControlBlock = 0x8060C630;  // its address; 0 before the game's set-up
inline constexpr u32 kPointerObjectWord = 0x8067DC18;
inline constexpr u32 kStageWord = 0x8067DC0C;
inline constexpr u32 kTuningWord = 0x8067D784;  // a pointer to the pointer
inline constexpr u32 kTuningSelectionWord = 0x8067D788;

// ---- Start

inline constexpr u32 kGuestEntry = 0x80006320;
inline constexpr u32 kEndOfExecutable = 0x8069C3C0;
