// The audio interface's registers: a sample counter that runs on host time.
//
// The game reads the counter to see how far the sound has played; nothing else hangs on this block.
#pragma once

#include <mutex>

#include "platform/types.h"

class KelvaneAiRegisters {
 public:
  static constexpr u32 kBase = 0xCD006C00;
  static constexpr u32 kSize = 0x10;

  // Offsets 0 control, 4 volume, 8 sample counter, 12 interrupt timing.
  u32 Read(u32 offset, u64 nowNanos);
  void Write(u32 offset, u32 value, u64 nowNanos);
  void Reset(u64 nowNanos);

 private:
  void Advance(u64 nowNanos);

  u32 control_ = 0x42;
  u32 volume_ = 0;
  u32 sampleCounter_ = 0;
  u32 interruptTiming_ = 0;  // the counter value that raises the interrupt bit
  u64 lastUpdate_ = 0;
  u64 remainder_ = 0;  // billionths of a sample not counted yet
};

extern KelvaneAiRegisters g_kelvaneAi;  // under g_kelvaneAiMutex
extern std::mutex g_kelvaneAiMutex;
