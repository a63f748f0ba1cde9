// Carries the game's graphics work to whoever decodes it, in order.
//
// Any thread may push. Only the holder of the decoding lock may take.
#pragma once

#include <atomic>
#include <memory>

#include "platform/types.h"

namespace GxGpuThread {

// A burst of commands, or a guest range whose frame-buffer copies are out of date.
struct Entry {
  static constexpr u32 kBurstBytes = 32;
  enum class Kind : u32 { Burst, Invalidation };

  Kind kind;
  u32 address;  // of the range, as is length
  u32 length;
  s64 submitNanos;  // when the game was done with the burst
  u8 burst[kBurstBytes];
};

class CommandRing {
 public:
  static constexpr u64 kCapacity = 0x8000;

  // 0: full. Otherwise the number of entries that now wait.
  u64 TryPush(const Entry& entry) {
    while (pushing_.exchange(true, std::memory_order_acquire)) __builtin_ia32_pause();
    const u64 write = write_.load(std::memory_order_relaxed);
    const u64 depth = write - read_.load(std::memory_order_acquire);
    if (depth < kCapacity) {
      slots_[write % kCapacity] = entry;
      // Ordered before the question whether the consumer sleeps.
      write_.store(write + 1, std::memory_order_seq_cst);
    }
    pushing_.store(false, std::memory_order_release);
    return depth < kCapacity ? depth + 1 : 0;
  }

  // The ring is not empty.
  Entry Take() {
    const u64 read = read_.load(std::memory_order_relaxed);
    const Entry entry = slots_[read % kCapacity];
    read_.store(read + 1, std::memory_order_release);
    return entry;
  }

  bool Empty() const {
    return read_.load(std::memory_order_acquire) == write_.load(std::memory_order_seq_cst);
  }

 private:
  const std::unique_ptr<Entry[]> slots_ = std::make_unique<Entry[]>(kCapacity);
  std::atomic<bool> pushing_{false};
  // Counters that never wrap back; apart, since two threads write them.
  alignas(64) std::atomic<u64> write_{0};
  alignas(64) std::atomic<u64> read_{0};
};

}  // namespace GxGpuThread
