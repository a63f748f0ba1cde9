/*
 * Plays one voice at a time through ProcessVoice and compares the mixed samples, and often the
 * voice's own words afterwards. PlainVoice puts samples into guest memory and returns a voice that
 * passes them through unchanged; a test then alters the settings it is about and calls Render, or
 * ProcessVoice itself when it needs several buses. The voice is changed by playing, so tests build
 * a new one for the next case.
 */
#include "audio/voice.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/audio/mixer_memory.h"

namespace {

using namespace AxDspHle;

constexpr u32 kSound = 0x80010000;

struct Mix {
  s32 main[kMainBuses][kFrameSamples] = {};
  s32 remote[kRemoteBuses][kRemoteFrameSamples] = {};

  // The target refers to the arrays of this Mix, which therefore has to outlive it. A frame has 96
  // samples on the main buses and 18 on the remote's.
  MixTarget Target() {
    MixTarget target{.main = {}, .remote = {}, .samples = 96, .remoteSamples = 18};
    for (u32 i = 0; i < kMainBuses; ++i) target.main[i] = main[i];
    for (u32 i = 0; i < kRemoteBuses; ++i) target.remote[i] = remote[i];
    return target;
  }
};

// Plays the samples at kSound one for one, at full volume on all buses.
AXPBWii PlainVoice(std::initializer_list<s16> samples) {
  // Must come before the samples are written. Tests that fill a whole frame themselves do so after
  // calling PlainVoice.
  ClearMixerMemory();
  u32 address = kSound;
  for (const s16 sample : samples) {
    Memory::Write16(address, static_cast<u16>(sample));
    address += 2;
  }
  AXPBWii voice{};
  voice.state = 1;
  voice.conversion = 2;
  voice.format = 0x0A;
  voice.gain = 0x800;
  // In samples: 0x10000 / 2 = 0x8000. The end lies far behind it, so the voice goes on playing
  // what follows the samples.
  voice.currentLow = (kSound & 0x1FFFFFFF) / 2;
  voice.endHigh = 0x10;
  voice.envelope.volume = 0x8000;
  for (RampedVolume& volume : voice.main) volume.volume = 0x8000;
  return voice;
}

// Mixes a whole frame into silent buses but returns just the first samples of bus 0. The voice has
// moved on by the full frame afterwards.
std::vector<s32> Render(AXPBWii& voice, u32 control, u32 count,
                        VoiceOptions options = {nullptr, true}) {
  Mix mix;
  ProcessVoice(voice, mix.Target(), control, options);
  return {mix.main[0], mix.main[0] + count};
}

TEST(Voice, MixerControlNamesBuses) {
  struct Case {
    u32 word, control;
  };
  // The control has two bits per bus: the lower plays it, the upper lets its volume move. So 4
  // gives 0xF, buses 0 and 1 with both, and 0x40000003 gives buses 0 and 1 at a fixed volume and
  // bus 11 with both. The bits of 0x8000FFE0 name no bus.
  constexpr Case kCases[] = {{1, 0x1},           {4, 0xF},
                             {0x10, 0x30},       {0x40000, 0x3C0},
                             {0x800000, 0xF000}, {0x10000000, 0x3C0000},
                             {0x8000FFE0, 0},    {0x40000003, 0xC00005}};
  for (const Case& c : kCases) EXPECT_EQ(AXMixControl(c.word), c.control) << std::hex << c.word;
}

TEST(Voice, StoppedVoicesAreSilentAndUnchanged) {
  AXPBWii voice = PlainVoice({100, 100});
  voice.state = 0;
  const AXPBWii before = voice;
  EXPECT_EQ(Render(voice, 1, 2), (std::vector<s32>{0, 0}));
  EXPECT_EQ(std::memcmp(&voice, &before, sizeof voice), 0);
}

TEST(Voice, VolumesMoveAndWrap) {
  AXPBWii voice = PlainVoice({1000, 1000, 1000, 1000});
  // 0xFFFF is just below twice full volume: 1999.97 is cut to 1999. The next step wraps to 0, and
  // after 96 steps the volume is 65535 + 96 - 65536 = 95.
  voice.main[0] = {0xFFFF, 1};
  EXPECT_EQ(Render(voice, 3, 3), (std::vector<s32>{1999, 0, 0}));  // 0xFFFF, 0, 1
  EXPECT_EQ(voice.main[0].volume, 95);

  voice = PlainVoice({1000, 1000, 1000, 1000});
  voice.main[0] = {0x4000, 0x1000};
  // Control 1 lacks the second bit, so the step of 0x1000 is ignored.
  EXPECT_EQ(Render(voice, 1, 3), (std::vector<s32>{500, 500, 500}));  // this bus stands still
  EXPECT_EQ(voice.main[0].volume, 0x4000);

  voice = PlainVoice({-32768, 32767});
  // One and a half times full volume: both samples exceed 16 bits and are limited.
  voice.envelope = {0xC000, 0};
  EXPECT_EQ(Render(voice, 1, 2), (std::vector<s32>{-32768, 32767}));
}

// Each bus has its own place among the volumes and the last values.
TEST(Voice, BusesFindTheirWords) {
  // Indices of 16-bit words in the voice, by bus number. The values differ from bus to bus, so
  // that a mixed-up index shows.
  constexpr u32 kVolumeWord[kMainBuses] = {10, 12, 26, 14, 16, 28, 18, 20, 30, 22, 24, 32};
  constexpr u32 kLastWord[kMainBuses] = {41, 45, 49, 42, 46, 50, 43, 47, 51, 44, 48, 52};
  constexpr u32 kRemoteLastWord[kRemoteBuses] = {130, 134, 131, 135, 132, 136, 133, 137};
  AXPBWii voice = PlainVoice({});
  for (u32 i = 0; i < kFrameSamples; ++i) Memory::Write16(kSound + i * 2, 0x4000);
  for (u32 i = 0; i < kMainBuses; ++i)
    voice.Words()[kVolumeWord[i]] = static_cast<u16>((i + 1) * 0x200);
  voice.remoteOn = 1;
  // One playing bit for each of the eight remote buses; 0x555555 below does the same for the
  // twelve main ones.
  voice.remoteControl = 0x5555;
  for (u32 i = 0; i < kRemoteBuses; ++i)
    voice.Words()[114 + i * 2] = static_cast<u16>((i + 1) * 0x200);
  Mix mix;
  ProcessVoice(voice, mix.Target(), 0x555555, {nullptr, true});
  for (u32 i = 0; i < kMainBuses; ++i) {
    // 0x4000 is half of full scale, so bus 11 with volume 0x1800 gives 0xC00. The voice keeps the
    // same value as its last one.
    EXPECT_EQ(mix.main[i][95], static_cast<s32>(i + 1) * 0x100) << i;
    EXPECT_EQ(voice.Words()[kLastWord[i]], (i + 1) * 0x100) << i;
  }
  for (u32 i = 0; i < kRemoteBuses; ++i) {
    EXPECT_EQ(mix.remote[i][17], static_cast<s32>(i + 1) * 0x100) << i;
    EXPECT_EQ(voice.Words()[kRemoteLastWord[i]], (i + 1) * 0x100) << i;
  }
}

TEST(Voice, ResamplesLinearly) {
  AXPBWii voice = PlainVoice({0, 1000, 2000, 3000, 4000});
  voice.conversion = 1;
  // Half an input per output.
  voice.ratioLow = 0x8000;
  // An input sample arrives with every second output, and is heard four inputs later.
  EXPECT_EQ(Render(voice, 1, 12),
            (std::vector<s32>{0, 0, 0, 0, 0, 0, 0, 0, 500, 1000, 1500, 2000}));
  // 96 outputs used exactly 48 inputs.
  EXPECT_EQ(voice.resampler.fraction, 0);
}

TEST(Voice, ResamplesWithFourTaps) {
  std::vector<s16> table(2048);
  const s16 taps[4] = {-0x1000, 0x3000, 0x7000, -0x1000};
  // Table 2 of four, each 128 positions of four taps. A fraction of 0x8000 is half way, position
  // 64.
  std::copy_n(taps, 4, table.begin() + 512 * 2 + 64 * 4);
  AXPBWii voice = PlainVoice({100, 1000, 2000, -3000, 4000});
  voice.conversion = 0;
  voice.coefficientTable = 2;
  // A step of exactly one input leaves the fraction at 0x8000, so all outputs use the same taps.
  voice.ratioHigh = 1;
  voice.resampler.fraction = 0x8000;
  const std::vector<s32> samples = Render(voice, 1, 5, {table.data(), true});
  // The first output for which four inputs have arrived: 81510400 >> 15 = 2487.
  EXPECT_EQ(samples[3], (100 * -0x1000 + 1000 * 0x3000 + 2000 * 0x7000 + -3000 * -0x1000) >> 15);
  EXPECT_EQ(samples[4], (1000 * -0x1000 + 2000 * 0x3000 + -3000 * 0x7000 + 4000 * -0x1000) >> 15);

  // Without the table, or with one that doesn't exist, the way is linear.
  voice = PlainVoice({100, 200, 300, 400});
  voice.conversion = 0;
  // The tables are 0 to 3.
  voice.coefficientTable = 4;
  voice.ratioHigh = 1;
  EXPECT_EQ(Render(voice, 1, 4, {table.data(), true})[3], 100);
}

// The ratio fills 32 bits; with the fraction, the position needs one more.
TEST(Voice, SkipsAtTheHighestRatio) {
  AXPBWii voice = PlainVoice({5});
  voice.conversion = 1;
  voice.ratioHigh = voice.ratioLow = 0xFFFF;
  // 0xFFFFFFFF + 0xFFFF = 0x10000FFFE, which moves on by 65536 inputs. Cut to 32 bits, it would
  // move by none, and the voice would never reach its end.
  voice.resampler.fraction = 0xFFFF;
  voice.endHigh = 0;
  voice.endLow = voice.currentLow;
  Render(voice, 1, 1);
  EXPECT_EQ(voice.state, 0);
}

TEST(Voice, FiltersInTheirOrder) {
  AXPBWii voice = PlainVoice({16384, 0, 0});
  voice.lowPassOn = 1;
  // The first field is the last output. Half the input plus half the last output: 8192, then 4096,
  // then 2048.
  voice.lowPass = {0, 0x4000, 0x4000};
  EXPECT_EQ(Render(voice, 1, 3), (std::vector<s32>{8192, 4096, 2048}));

  // Halves go to the even neighbour: 0.5, 1.5 and 2.5.
  voice = PlainVoice({1, 3, 5, -1, -3});
  voice.biquadOn = 1;
  // Here 0x4000 is one, so this halves the input.
  voice.biquad.b0 = 0x2000;
  EXPECT_EQ(Render(voice, 1, 5), (std::vector<s32>{0, 2, 2, 0, -2}));
  voice = PlainVoice({1000, 0, 0, 0});
  voice.biquadOn = 1;
  // Four values of history, then three factors for inputs and two for outputs. The third output is
  // 1000 / 4 + 1000 / 2 = 750, the fourth 500 / 2 = 250.
  voice.biquad = {0, 0, 0, 0, 0x4000, 0x2000, 0x1000, 0, 0x2000};
  EXPECT_EQ(Render(voice, 1, 4), (std::vector<s32>{1000, 500, 750, 250}));
  voice = PlainVoice({1000});
  voice.biquadOn = 1;
  // The filter is on with all factors zero and would silence the voice if it ran.
  EXPECT_EQ(Render(voice, 1, 1, {nullptr, false}), (std::vector<s32>{1000}));  // a program without
}

// The remote's filter comes after the main mix.
TEST(Voice, RemoteFilterLeavesTheMainMixAlone) {
  for (const u16 type : {0, 1, 2}) {
    AXPBWii voice = PlainVoice({});
    for (u32 i = 0; i < kFrameSamples; ++i) Memory::Write16(kSound + i * 2, 1000);
    voice.remoteOn = 1;
    voice.remoteControl = 1;
    // PlainVoice sets the main volumes only.
    voice.remote[0].volume = 0x8000;
    voice.remoteFilterType = type;
    if (type == 1) voice.remoteFilter.onePole = {0, 0x4000, 0};
    if (type == 2) voice.remoteFilter.biquad.b0 = 0x1000;
    Mix mix;
    ProcessVoice(voice, mix.Target(), 1, {nullptr, true});
    EXPECT_EQ(mix.main[0][95], 1000);
    // Type 1 halves with 0x4000 of 0x8000, type 2 quarters with 0x1000 of 0x4000. Sample 17 is the
    // last of the remote's frame.
    EXPECT_EQ(mix.remote[0][17], type == 0 ? 1000 : type == 1 ? 500 : 250) << type;
  }
}

}  // namespace
