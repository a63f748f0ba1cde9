/*
 * Resamples stereo sound with a Kaiser-windowed sinc filter that is cut into one short filter per
 * phase. SetUp reduces the two rates to a ratio and builds the filters, then Process runs the one
 * that fits each output frame over both channels. The phase, the position and the last 128 input
 * frames survive between calls, which is why blocks join up.
 */
#include "audio/audio_resampler.h"

#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace {

constexpr u32 kTaps = 128;
constexpr u32 kMostUp = 1024;
constexpr f64 kKaiserBeta = 9;
// The filter is half-way down at this part of the highest frequency that both rates can carry.
constexpr f64 kPassband = 0.965;

// The modified Bessel function of order zero.
f64 BesselI0(f64 x) {
  f64 term = 1, sum = 1;
  for (int i = 2; i <= 126; i += 2) {
    term *= (x / i) * (x / i);
    sum += term;
    if (term < 1e-17 * sum) break;
  }
  return sum;
}

f64 Sinc(f64 x) { return x == 0 ? 1 : std::sin(std::numbers::pi * x) / (std::numbers::pi * x); }

f32 Sum(__m256 lanes) {
  alignas(32) f32 values[8];
  _mm256_store_ps(values, lanes);
  return std::accumulate(values, values + 8, 0.0f);
}

// The samples may start at any index, hence the unaligned loads. kTaps has to stay a multiple of
// 16.
f32 Convolve(const f32* samples, const f32* coefficients) {
  __m256 even = _mm256_setzero_ps(), odd = even;
  for (u32 i = 0; i < kTaps; i += 16) {
    even = _mm256_fmadd_ps(_mm256_loadu_ps(samples + i), _mm256_loadu_ps(coefficients + i), even);
    odd = _mm256_fmadd_ps(_mm256_loadu_ps(samples + i + 8), _mm256_loadu_ps(coefficients + i + 8),
                          odd);
  }
  return Sum(_mm256_add_ps(even, odd));
}

}  // namespace

// From 32000 to 48000 the divisor is 16000, so up_ is 3 and down_ 2. A refusal leaves the former
// setup untouched.
bool AudioResampler::SetUp(u32 inputRate, u32 outputRate) {
  if (inputRate == 0 || outputRate == 0) return false;
  const u32 divisor = std::gcd(inputRate, outputRate);
  if (outputRate / divisor > kMostUp) return false;
  up_ = outputRate / divisor;
  down_ = inputRate / divisor;
  BuildFilter(inputRate, outputRate);
  for (auto& channel : work_) channel.assign(kTaps, 0);
  phase_ = 0;
  position_ = kTaps - 1;
  return true;
}

void AudioResampler::BuildFilter(u32 inputRate, u32 outputRate) {
  const u32 length = kTaps * up_;
  const f64 centre = (length - 1) / 2.0;
  // The lower of the two rates sets the limit, so that lowering the rate doesn't fold high tones
  // back. The f64 factor keeps the product from wrapping in u32.
  const f64 cutoff = kPassband * std::min(inputRate, outputRate) / (f64{1} * up_ * inputRate);
  std::vector<f64> prototype(length);
  for (u32 i = 0; i < length; ++i) {
    const f64 distance = i - centre;
    const f64 edge = 2 * distance / (length - 1);
    prototype[i] = Sinc(distance * cutoff) *
                   BesselI0(kKaiserBeta * std::sqrt(std::max(0.0, 1 - edge * edge))) /
                   BesselI0(kKaiserBeta);
  }
  coefficients_.resize(length);
  for (u32 phase = 0; phase < up_; ++phase) {
    // Each phase is scaled to a sum of 1; otherwise a constant input would come out with a ripple.
    // The taps are stored reversed, to match samples that run from old to new.
    f64 sum = 0;
    for (u32 tap = 0; tap < kTaps; ++tap) sum += prototype[phase + tap * up_];
    for (u32 tap = 0; tap < kTaps; ++tap) {
      coefficients_[phase * kTaps + kTaps - 1 - tap] =
          static_cast<f32>(prototype[phase + tap * up_] * (1 / sum));
    }
  }
}

void AudioResampler::Process(const f32* input, u64 frames, std::vector<f32>& output) {
  if (up_ == 1 && down_ == 1) {
    output.insert(output.end(), input, input + frames * 2);
    return;
  }
  for (u32 channel = 0; channel < 2; ++channel) {
    for (u64 i = 0; i < frames; ++i) work_[channel].push_back(input[i * 2 + channel]);
  }
  const u64 end = work_[0].size();
  while (position_ < end) {
    const f32* const coefficients = &coefficients_[phase_ * kTaps];
    const u64 oldest = position_ - (kTaps - 1);
    output.push_back(Convolve(&work_[0][oldest], coefficients));
    output.push_back(Convolve(&work_[1][oldest], coefficients));
    // With up_ 3 and down_ 2 the phases go 0, 2, 1 and the position moves by 0, 1, 1: three frames
    // out for two in.
    phase_ += down_;
    position_ += phase_ / up_;
    phase_ %= up_;
  }
  // The loop ends with position_ at `end` or later, so the next frame needs nothing older than the
  // 128 kept here.
  for (auto& channel : work_) channel.erase(channel.begin(), channel.end() - kTaps);
  position_ -= end - kTaps;
}
