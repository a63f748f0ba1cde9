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

  // False: full.
  bool TryPush(const Entry& entry) {
    while (pushing_.exchange(true, std::memory_order_acquire)) __builtin_ia32_pause();
    const u64 write = write_.load(std::memory_order_relaxed);
    // The counters of the other side are looked at only when the last look no longer helps: each
    // look costs both threads a trip between processors.
    if (write - knownRead_ == kCapacity) knownRead_ = read_.load(std::memory_order_acquire);
    const bool fits = write - knownRead_ < kCapacity;
    if (fits) {
      slots_[write % kCapacity] = entry;
      // Ordered before the question whether the consumer sleeps.
      write_.store(write + 1, std::memory_order_seq_cst);
    }
    pushing_.store(false, std::memory_order_release);
    return fits;
  }

  // ---- Holder of the decoding lock
  // How many entries can be taken; more may have come since.
  u64 Waiting() {
    const u64 read = read_.load(std::memory_order_relaxed);
    // Below: the last entries were taken without asking.
    if (knownWrite_ <= read) knownWrite_ = write_.load(std::memory_order_acquire);
    return knownWrite_ - read;
  }
  // Something waits.
  Entry Take() {
    const u64 read = read_.load(std::memory_order_relaxed);
    const Entry entry = slots_[read % kCapacity];
    read_.store(read + 1, std::memory_order_release);
    return entry;
  }

  // ---- Any thread
  bool Empty() const {
    return read_.load(std::memory_order_acquire) == write_.load(std::memory_order_seq_cst);
  }

 private:
  const std::unique_ptr<Entry[]> slots_ = std::make_unique<Entry[]>(kCapacity);
  // Counters that never wrap back. Each side's own lie together, apart from the other's.
  alignas(64) std::atomic<bool> pushing_{false};
  std::atomic<u64> write_{0};
  u64 knownRead_ = 0;  // while pushing_
  alignas(64) std::atomic<u64> read_{0};
  u64 knownWrite_ = 0;  // under the decoding lock
};

}  // namespace GxGpuThread
