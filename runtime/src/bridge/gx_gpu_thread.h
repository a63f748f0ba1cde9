// The thread that decodes the game's graphics commands, and the lock on graphics state.
#pragma once

#include "platform/types.h"

namespace GxGpuThread {

// OXBARROW_KELVANE_GPU_THREAD is exactly "1". Without the thread, bursts are decoded by the caller.
bool Enabled();
// The calling thread is the consumer.
bool OnGpuThread();
// Nothing waits and nothing is being decoded.
bool Idle();

// Hands over a full burst of 32 bytes, which are copied.
void SubmitBurst(const u8* burst);
// For the statistics: the game is about to learn that a breakpoint was reached.
void NoteBreakpointReported();

// Stops and joins the thread. Does nothing without one.
void Shutdown();

// Keeps the consumer from decoding while graphics state is read or changed. May be nested.
class Lock {
 public:
  Lock();
  ~Lock();
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;
};

// The same, and everything submitted before is decoded first.
class Sync {
 public:
  Sync();
  ~Sync();
  Sync(const Sync&) = delete;
  Sync& operator=(const Sync&) = delete;

 private:
  Lock lock_;
};

}  // namespace GxGpuThread
