// The records and words of the game's operating system, as host and guest know them.
#pragma once

#include "guest.h"

// ---- Words at fixed addresses

inline constexpr u32 kCurrentContext = 0x800000D4;
inline constexpr u32 kFloatOwner = 0x800000D8;
inline constexpr u32 kCurrentThread = 0x800000E4;
inline constexpr u32 kTimeOffset = 0x800030D8;  // 64 bits
inline constexpr u32 kHandlerTable = 0x80003040;
inline constexpr u32 kFirstAlarm = 0x8067E470;
inline constexpr u32 kLastAlarm = 0x8067E474;
inline constexpr u32 kSelectionDisabled = 0x8067E4F0;  // a count
inline constexpr u32 kSelectionWanted = 0x8067E4F4;
inline constexpr u32 kReadyPriorities = 0x8067E4F8;  // the top bit is priority 0
inline constexpr u32 kRetraceCount = 0x8067E754;

inline constexpr u32 kTicksPerMillisecond = 60750;  // of the system time

// ---- The game's own places

inline constexpr u32 kMainThread = 0x8060B418;
inline constexpr u32 kWaitFlag = 0x80620480;       // what the wait loop waits for
inline constexpr u32 kIdleContext = 0x80621C00;    // interrupted while no thread runs
inline constexpr u32 kWaitQueues = 0x80622400;     // 8 bytes each
inline constexpr u32 kRetraceQueue = kWaitQueues;  // woken by each retrace
inline constexpr u32 kRunQueues = 0x80622800;      // one for each of 32 priorities

// ---- Threads. A thread's record begins with its context.

namespace Thread {
enum Offset : u32 {
  kR1 = 0x004,
  kR3 = 0x00C,
  kCr = 0x080,
  kLr = 0x084,
  kCtr = 0x088,
  kXer = 0x08C,
  kFpr = 0x090,
  kFpscr = 0x190,
  kSrr0 = 0x198,
  kSrr1 = 0x19C,
  kMode = 0x1A0,
  kContextState = 0x1A2,  // 1: floats are saved, 2: r5 to r12 too
  kGqr = 0x1A4,
  kPairs = 0x1C8,
  kState = 0x2C8,
  kPriority = 0x2D0,
  kQueue = 0x2DC,
  kNext = 0x2E0,
  kPrevious = 0x2E4,
};
enum State : u32 { kReady = 1, kRunning = 2, kWaiting = 4, kEnded = 8 };
}  // namespace Thread

// ---- Alarms

namespace Alarm {
enum Offset : u32 {
  kHandler = 0x00,
  kFireTime = 0x08,
  kPrevious = 0x10,
  kNext = 0x14,
  kPeriod = 0x18,
  kStart = 0x20,
};
}  // namespace Alarm

// ---- Small parts that the console's compiler inlines as well

inline u64 ld(u32 address) { return Guest::Load<u64>(address); }
inline void sd(u32 address, u64 value) { Guest::Store<u64>(address, value); }

inline constexpr u32 kInterruptsOn = 0x8000;  // in the machine state register

// Closes out interrupts, and puts the state back that it found. The object lies on the host stack
// of its thread, so it keeps its value while other threads run.
class InterruptsOff {
 public:
  explicit InterruptsOff(CpuContext* context) : c(context), before_(c->msr & kInterruptsOn) {
    c->msr &= ~kInterruptsOn;
  }
  ~InterruptsOff() { c->msr = (c->msr & ~kInterruptsOn) | before_; }
  InterruptsOff(const InterruptsOff&) = delete;
  InterruptsOff& operator=(const InterruptsOff&) = delete;

 private:
  CpuContext* c;
  u32 before_;
};
