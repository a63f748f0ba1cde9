// The thread that decodes the game's graphics commands, and the lock on graphics state.
//
// The main thread hands over bursts and goes on. An error of the consumer ends it; from then on
// every burst, Lock and Sync of another thread throws that error, so that it reaches the report.
//
// Order of locks: Lock or Sync, then the renderer's GPU mutex or g_viMutex.
#pragma once

#include "platform/types.h"

namespace GxGpuThread {

// OXBARROW_KELVANE_GPU_THREAD is exactly "1". Without the thread, bursts are decoded by the caller.
bool Enabled();
// Never starts it, for a game whose library functions write the renderer's stream themselves: only
// one thread may. Before main.
void LeaveDecodingToCallers();
// The calling thread is the consumer.
bool OnGpuThread();
// The calling thread decodes something that waited in the queue.
bool DecodingQueued();
// Nothing waits and nothing is being decoded.
bool Idle();
// The consumer ended with an error.
bool Failed();
// The number that the system's tools show; 0: not started.
u32 NativeThreadId();

// Hands over a full burst of 32 bytes, which are copied. Main thread. While the command processor
// stands at a breakpoint, bursts are kept back.
void SubmitBurst(const u8* burst);
void ResumeRetained();   // the breakpoint may be over
void DiscardRetained();  // the game has reset its FIFO
// Frame-buffer copies in this guest range are checked after everything submitted before. Any
// thread. False: there is no consumer to leave it to, or the caller is it.
bool QueueInvalidate(u32 guestAddress, u32 length);

// For the statistics: the game is about to learn that a breakpoint was reached.
void NoteBreakpointReported();

// Nothing is decoded any more. The thread is not joined: it may be waiting for the GPU.
void Shutdown();

// Keeps the consumer from decoding while graphics state is read or changed; never inside of a draw.
// May be nested.
class Lock {
 public:
  Lock();
  ~Lock();
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

 private:
  bool locked_ = false;
};

// The same, and everything submitted before is decoded first, by the caller.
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
