// Carries the game's graphics work to whoever decodes it, in order.
//
// Bursts of commands come from the main thread alone, several million a second, so handing one over
// takes no lock and no locked instruction. What else has its place among them is rare and comes
// from any thread: it waits aside, with the number of bursts that go first.
#pragma once

#include <atomic>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/types.h"

namespace GxGpuThread {

struct Note {
  enum class Kind : u32 {
    Invalidation,  // frame-buffer copies in a guest range are out of date
    Input,         // the bursts behind answer an input that was read at `nanos`
  };
  Kind kind;
  u32 address = 0, length = 0;
  s64 nanos = 0;
};

class CommandRing {
 public:
  static constexpr u64 kCapacity = 0x8000;
  static constexpr u32 kBurstBytes = 32;

  // ---- Main thread
  // False: full.
  bool TryPush(const u8* burst) {
    const u64 write = write_.load(std::memory_order_relaxed);
    // The counters of the other side are looked at only when the last look no longer helps: each
    // look costs both threads a trip between processors.
    if (write - knownRead_ == kCapacity) {
      knownRead_ = read_.load(std::memory_order_acquire);
      if (write - knownRead_ == kCapacity) return false;
    }
    std::memcpy(bursts_[write % kCapacity].bytes, burst, kBurstBytes);
    write_.store(write + 1, std::memory_order_release);
    return true;
  }

  // ---- Any thread
  void Push(const Note& note) {
    const std::lock_guard lock(notesMutex_);
    notes_.push_back({write_.load(std::memory_order_acquire), note});
    noteCount_.store(notes_.size(), std::memory_order_release);
  }
  bool Empty() const {
    return read_.load(std::memory_order_acquire) == write_.load(std::memory_order_acquire) &&
           noteCount_.load(std::memory_order_acquire) == 0;
  }

  // ---- Holder of the decoding lock
  // How many bursts can be taken; more may have come since.
  u64 Waiting() {
    const u64 read = read_.load(std::memory_order_relaxed);
    // Below: the last ones were taken without asking.
    if (knownWrite_ <= read) knownWrite_ = write_.load(std::memory_order_acquire);
    return knownWrite_ - read;
  }
  bool HasNotes() const { return noteCount_.load(std::memory_order_acquire) != 0; }
  // The next note, when no burst goes before it.
  std::optional<Note> TakeNote() {
    const std::lock_guard lock(notesMutex_);
    if (notes_.empty() || notes_.front().place > read_.load(std::memory_order_relaxed))
      return std::nullopt;
    const Note note = notes_.front().note;
    notes_.pop_front();
    noteCount_.store(notes_.size(), std::memory_order_release);
    return note;
  }
  // Some burst waits.
  void Take(u8 (&burst)[kBurstBytes]) {
    const u64 read = read_.load(std::memory_order_relaxed);
    std::memcpy(burst, bursts_[read % kCapacity].bytes, kBurstBytes);
    read_.store(read + 1, std::memory_order_release);
  }

 private:
  struct alignas(kBurstBytes) Burst {
    u8 bytes[kBurstBytes];
  };
  struct PlacedNote {
    u64 place;  // the number of the burst behind it
    Note note;
  };

  const std::unique_ptr<Burst[]> bursts_ = std::make_unique<Burst[]>(kCapacity);
  // Counters that never wrap back. Each side's own lie together, apart from the other's.
  alignas(64) std::atomic<u64> write_{0};
  u64 knownRead_ = 0;  // main thread
  alignas(64) std::atomic<u64> read_{0};
  u64 knownWrite_ = 0;  // under the decoding lock
  alignas(64) std::atomic<u64> noteCount_{0};
  std::mutex notesMutex_;
  std::deque<PlacedNote> notes_;  // under the mutex
};

}  // namespace GxGpuThread
