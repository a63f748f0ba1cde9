// What the runtime knows of the game: its disc, and its executable's variables and routines.
//
// Low memory (0x80000000 to 0x80003FFF) is laid out by the console, all else by the one game that a
// program plays. A program for another game than Kelvane brings a `kGame` of its own, as an
// object of its link (drifmoor/game_addresses.cpp).
#pragma once

#include "guest_memory.h"

// ---- Low memory

inline constexpr u32 kOsInterruptMaskWord = 0x800000C4;  // bit 0x80000000 >> n masks interrupt n
inline constexpr u32 kUserInterruptMaskWord = 0x800000C8;
inline constexpr u32 kCurrentOsContextWord = 0x800000D4;  // the OSContext in use
inline constexpr u32 kAllThreadsWord = 0x800000DC;        // the first in a list of all
inline constexpr u32 kRunningThreadWord = 0x800000E4;     // a thread's OSContext lies at its start
inline constexpr u32 kInterruptHandlers = 0x80003040;     // a handler for each of the 32 interrupts
inline constexpr u32 kSystemTimeOffsetWord = 0x800030D8;  // 64 bits; added to the time base

// ---- The game's own

// A variable of the game. Where we don't know it, it reads as 0 and what is stored is dropped.
struct GameWord {
  u32 address = 0;

  u32 Read() const { return address != 0 ? Memory::Read32(address) : 0; }
  void Write(u32 value) const {
    if (address != 0) Memory::Write32(address, value);
  }
};

// 0, or an empty word, stands for what we don't know of a game.
struct GameAddresses {
  u32 discCode = 0;  // the first four letters of its disc
  u32 discTail = 0;  // its maker's letters, the disc's number and version

  u32 smallData = 0;   // r13
  u32 smallData2 = 0;  // r2
  u32 entry = 0;
  u32 endOfExecutable = 0;

  // Threads
  u32 mainThread = 0;  // on which the game starts
  u32 fallbackOsContext = 0;
  GameWord readyQueues;  // not 0: a thread can run
  u32 contextLoadRoutine = 0;
  u32 savedSelection = 0;  // where a thread continues that gave the processor away

  // Interrupts. A slot of the handler table that holds something else isn't set up yet, or belongs
  // to code that we don't know.
  GameWord handlerTable;  // points to the table, 0 before set-up; empty: it is kInterruptHandlers
  GameWord ipcClientReady;
  u32 ipcHandler = 0;
  u32 dspHandler = 0;
  u32 aidHandler = 0;
  GameWord ipcWorkers, ipcQueueHead, ipcQueueTail, dspTask, aidCallback;  // for traces alone

  // Time
  GameWord alarmQueueHead, alarmQueueTail;
  u32 insertAlarmRoutine = 0;
  u32 decrementerCallback = 0;  // fires due alarms

  // Pictures
  GameWord nextFrameBuffer;  // the game's choice
  GameWord retraceCount;     // the game's own count
  u32 drawDoneFlag = 0;      // a byte
  GameWord breakpointCallback;
  GameWord frameState;
  u32 createSceneRenderer = 0;  // a routine, its path mask in r4

  // Input
  GameWord remoteControlBlock;  // its address; 0 before the game's set-up
  GameWord pointerObject;
  GameWord stage;
  GameWord tuning;  // a pointer to the pointer
  GameWord tuningSelection;
};

extern const GameAddresses kGame;
