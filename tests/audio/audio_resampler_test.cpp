/*
 * Checks the stereo resampler by measuring its output: level, pitch, length and the joints between
 * blocks. The test sound has a sine on the left and a constant 0.5 on the right, so one pass shows
 * both how a tone fares and whether a steady level stays steady. Process appends to the output
 * vector and carries its history from call to call.
 */
#include "audio/audio_resampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

std::vector<f32> Sine(f64 frequency, u32 rate, u32 frames) {
  std::vector<f32> sound(frames * 2);
  for (u32 i = 0; i < frames; ++i) {
    sound[i * 2] = static_cast<f32>(std::sin(2 * std::numbers::pi * frequency * i / rate));
    sound[i * 2 + 1] = 0.5f;
  }
  return sound;
}

// The mean square of a sine is half its squared amplitude, so the factor 2 makes a full sine come
// out as 1. Only the left side counts, and firstFrame must lie before the end.
f64 Loudness(const std::vector<f32>& sound, size_t firstFrame) {
  f64 energy = 0;
  for (size_t i = firstFrame * 2; i < sound.size(); i += 2) energy += f64{sound[i]} * sound[i];
  return std::sqrt(2 * energy / static_cast<f64>(sound.size() / 2 - firstFrame));
}

TEST(AudioResampler, CopiesAtEqualRates) {
  AudioResampler resampler;
  ASSERT_TRUE(resampler.SetUp(32000, 32000));
  const std::vector<f32> input = Sine(440, 32000, 50);
  std::vector<f32> output;
  resampler.Process(input.data(), 50, output);
  EXPECT_EQ(output, input);
}

TEST(AudioResampler, KeepsPitchAndLoudnessBelowTheCutoffOnly) {
  struct Case {
    u32 from, to;
    f64 frequency, loudness;
  };
  // At 22050 Hz nothing above 11025 Hz can be kept, so 9000 Hz passes and 12500 Hz has to vanish.
  constexpr Case kCases[] = {{32000, 48000, 440, 1},
                             {32000, 44100, 14000, 1},
                             {32000, 96000, 440, 1},
                             {32000, 22050, 9000, 1},
                             {32000, 22050, 12500, 0}};
  for (const Case& c : kCases) {
    AudioResampler resampler;
    ASSERT_TRUE(resampler.SetUp(c.from, c.to));
    const std::vector<f32> input = Sine(c.frequency, c.from, c.from);
    std::vector<f32> output;
    resampler.Process(input.data(), c.from, output);
    EXPECT_NEAR(static_cast<f64>(output.size()) / 2, c.to, 4);
    EXPECT_NEAR(Loudness(output, 1000), c.loudness, 2e-3) << c.to << " " << c.frequency;
    EXPECT_NEAR(output.back(), 0.5, 1e-6);  // the other channel, which stands still
    // Each upward crossing is one cycle. From frame 1000 on, 440 Hz at 48000 Hz gives 440 * 47000
    // / 48000, about 431.
    int crossings = 0;
    for (size_t i = 2000; i + 2 < output.size(); i += 2)
      crossings += output[i] < 0 && output[i + 2] >= 0;
    if (c.loudness != 0) {
      EXPECT_NEAR(crossings, c.frequency * (output.size() / 2 - 1000) / c.to, 2);
    }
  }
}

TEST(AudioResampler, BlocksHaveNoSeams) {
  const std::vector<f32> input = Sine(1234, 32000, 320);
  AudioResampler whole, parts;
  ASSERT_TRUE(whole.SetUp(32000, 48000) && parts.SetUp(32000, 48000));
  std::vector<f32> expected, output;
  whole.Process(input.data(), 160, expected);
  EXPECT_EQ(expected.size(), 242u * 2);
  whole.Process(input.data() + 320, 160, expected);
  EXPECT_EQ(expected.size(), (242u + 240) * 2);
  // The same 320 frames in pieces of 100, 1 and 219; offsets count floats, two per frame.
  parts.Process(input.data(), 100, output);
  parts.Process(input.data() + 200, 1, output);
  parts.Process(input.data() + 202, 219, output);
  EXPECT_EQ(output, expected);
}

TEST(AudioResampler, RefusesRatesWithoutASmallRatio) {
  AudioResampler resampler;
  // 44101 and 32000 share no factor, whereas 44100 to 32000 shortens to 441 to 320.
  EXPECT_FALSE(resampler.SetUp(32000, 44101));
  EXPECT_FALSE(resampler.SetUp(0, 48000));
}

}  // namespace
