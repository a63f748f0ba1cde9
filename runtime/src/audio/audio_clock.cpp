/*
 * Steers the stretched time by a smoothed queue length: below the usual length it runs faster, so
 * that the queue refills, above it slower. Unknown lengths leave the rate as it was.
 */
#include "audio/audio_clock.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

void AudioClock::Update(f64 queuedSeconds) {
  if (queuedSeconds < 0) return;
  average_ = averageValid_ ? average_ + 0.05 * (queuedSeconds - average_) : queuedSeconds;
  averageValid_ = true;
  // Half of the usual length too much or too little takes the whole 0.1 %.
  constexpr f64 kUsual = kSoundDelayMilliseconds / 1000.0;
  rate_ = 1 + 0.001 * std::clamp((kUsual - average_) / (kUsual / 2), -1.0, 1.0);
  if (++updates_ % 50 == 0) {
    std::fprintf(stderr, "[audio] [kelvane-ai-clock] queued_ms=%g average_ms=%g rate_ppm=%g\n",
                 queuedSeconds * 1000, average_ * 1000, rate_ * 1e6 - 1e6);
  }
}

u64 AudioClock::Scale(u32 elapsedMicros) {
  // At a rate of 1.001, 250 microseconds become 250.25: 250 are returned and 0.25 waits for the
  // next call.
  const f64 scaled = elapsedMicros * rate_ + carried_;
  const f64 whole = std::floor(scaled);
  carried_ = scaled - whole;
  return static_cast<u64>(whole);
}
