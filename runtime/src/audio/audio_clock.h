// Host time as the audio DMA counts it.
//
// The playback device's clock never quite agrees with the processor's. Played by the latter alone,
// the queue would run dry or full after some minutes, so time is stretched by at most 0.1 %, which
// nobody hears, to keep the queue at its usual length.
#pragma once

#include "platform/types.h"

// How much sound is usually queued: the delay between the game and the ear. What arrives unevenly
// by more than this is heard as a gap.
inline constexpr u64 kSoundDelayMilliseconds = 60;

class AudioClock {
 public:
  // At most every 100 ms; other calls return at once. `queuedSeconds` is only called when needed.
  template <typename QueuedSeconds>
  void Follow(s64 nowNanos, QueuedSeconds queuedSeconds) {
    if (nowNanos < nextUpdate_) return;
    nextUpdate_ = nowNanos + 100'000'000;
    Update(queuedSeconds());
  }

  // Whole microseconds of stretched time; the rest is carried over.
  u64 Scale(u32 elapsedMicros);

  f64 Rate() const { return rate_; }

 private:
  void Update(f64 queuedSeconds);  // negative: unknown

  s64 nextUpdate_ = 0;
  f64 carried_ = 0;
  u32 updates_ = 0;
  f64 average_ = 0;
  bool averageValid_ = false;
  f64 rate_ = 1;
};
