// How the graphics consumer and the threads around it spend their time: one line every ten seconds.
#pragma once

#include <atomic>

#include "platform/types.h"

namespace GxGpuThread {

// Any thread. Times in nanoseconds.
struct ConsumerStatistics {
  u64 bursts = 0;  // main thread
  std::atomic<u64> syncs{0};
  std::atomic<u64> hostLocks{0};
  std::atomic<u64> hostLockWaitNanos{0};
  std::atomic<u64> inlineDecoded{0};  // by a thread that held the lock
  std::atomic<u64> fullStalls{0};
  std::atomic<u64> maxDepth{0};
  std::atomic<u64> idleNanos{0};
  std::atomic<u64> consumerLockWaitNanos{0};
  std::atomic<u64> breakpoints{0};
  std::atomic<u64> breakpointNotifyNanos{0};  // from going idle to the game's knowing
  std::atomic<s64> idleSince{0};              // 0: busy

  void NoteBurst();  // main thread; writes the line when it is due
  void NoteDepth(u64 depth) {
    u64 deepest = maxDepth.load(std::memory_order_relaxed);
    while (depth > deepest && !maxDepth.compare_exchange_weak(deepest, depth)) {
    }
  }
  void NoteBreakpoint();

 private:
  void Report();
  s64 nextReport_ = 0;  // main thread
};

}  // namespace GxGpuThread
