/*
 * Gives the sample reader a few known bytes of sound and checks both the samples it returns and
 * the place where it leaves the voice. The tests on voices fill the emulated memory, set the
 * addresses with SetPlace and draw samples with Read. Position, state and predictor are kept in
 * the voice block, which is why the tests look for them there once Read has dropped its
 * accelerator.
 */
#include <gtest/gtest.h>

#include "audio/sample_accelerator.h"
#include "tests/audio/mixer_memory.h"

namespace {

using namespace AxDspHle;

constexpr u16 kAdpcm = 0x00, kPcm8 = 0x09, kPcm16 = 0x0A, kNothing = 0x0B;

// The block holds an address as two 16-bit halves: 0x20000202 becomes 0x2000 and 0x0202.
void SetPlace(AXPBWii& voice, u32 loop, u32 current, u32 end) {
  voice.loopHigh = static_cast<u16>(loop >> 16);
  voice.loopLow = static_cast<u16>(loop);
  voice.endHigh = static_cast<u16>(end >> 16);
  voice.endLow = static_cast<u16>(end);
  voice.currentHigh = static_cast<u16>(current >> 16);
  voice.currentLow = static_cast<u16>(current);
}

std::vector<int> Read(AXPBWii& voice, u32 count) {
  Accelerator accelerator(voice);
  std::vector<int> samples(count);
  for (int& sample : samples) sample = accelerator.ReadSample();
  return samples;
}

struct PcmCase {
  const char* what;
  u16 format;
  s16 gain;
  std::vector<int> expected;
};

TEST(Accelerator, ReadsPcm) {
  ClearMixerMemory();
  Memory::Write32(0x80001000, 0x8000FF01);
  // The bits 0x30 of the format choose the shift after the gain: 11 bits without them, none for
  // 0x10, 16 for 0x20. So 0x80 * 0x4000 >> 16 is 0x20, and -255 at half gain is -127.5, which goes
  // down to -128.
  const PcmCase kCases[] = {
      {"16 bits at gain 1", kPcm16, 0x800, {-32768, -255}},
      {"16 bits at half gain", kPcm16, 0x400, {-16384, -128}},
      {"8 bits are never negative", kPcm8, 0x800, {0x80, 0}},
      {"gain without a shift", kPcm8 | 0x10, 2, {0x100, 0}},
      {"gain of 16 fraction bits", kPcm8 | 0x20, 0x4000, {0x20, 0}},
      {"no sample size", kNothing, 0x800, {0, 0}},
      {"the same address again", 0x06, 0x800, {-32768, -32768}},
  };
  for (const PcmCase& c : kCases) {
    AXPBWii voice{};
    voice.state = 1;
    voice.format = c.format;
    voice.gain = c.gain;
    // Addresses count samples, not bytes: 16-bit sound at byte 0x1000 starts at 0x800.
    const u32 first = 0x1000 / ((c.format & 3) == 2 ? 2 : 1);
    SetPlace(voice, first, first, first + 99);
    EXPECT_EQ(Read(voice, 2), c.expected) << c.what;
  }
}

// Frame: predictor 1 (1.0 x last sample), scale 4; then 7, -8, 0, ...
constexpr u8 kFrames[] = {0x14, 0x78, 0, 0, 0, 0, 0, 0x01, 0x0F, 0x88, 0, 0, 0, 0, 0, 0};

AXPBWii CompressedVoice() {
  ClearMixerMemory();
  for (u32 i = 0; i < sizeof kFrames; ++i) Memory::Write8(0x90000100 + i, kFrames[i]);
  AXPBWii voice{};
  voice.state = 1;
  voice.format = kAdpcm;
  voice.coefficients[1][0] = 2048;
  voice.predictorScale = 0x14;
  // These addresses count half bytes: byte 0x10000100 is 0x20000200, and the first sample lies two
  // further, behind the header. As reading starts past that header, predictorScale has to bring
  // its 0x14 along.
  SetPlace(voice, 0x20000202, 0x20000202, 0x2000021F);
  return voice;
}

TEST(Accelerator, DecodesFrames) {
  AXPBWii voice = CompressedVoice();
  // 7 << 4; less 8 << 4; held; the last one adds 1 << 4. The next frame has no prediction, and its
  // samples, -8 << 15, go down to the limit.
  std::vector<int> expected{112, -16};
  expected.insert(expected.end(), 11, -16);
  expected.push_back(0);
  expected.insert(expected.end(), {-32767, -32767, 0});
  EXPECT_EQ(Read(voice, 17), expected);
  EXPECT_EQ(voice.predictorScale, 0x0F);
  // The second frame's samples start at 0x20000212, and three of them were read.
  EXPECT_EQ(Join(voice.currentHigh, voice.currentLow), 0x20000215u);
}

TEST(Accelerator, EndsAndLoops) {
  AXPBWii once = CompressedVoice();
  SetPlace(once, 0x20000202, 0x20000202, 0x20000203);
  EXPECT_EQ(Read(once, 4), (std::vector<int>{112, -16, 0, 0}));
  EXPECT_EQ(once.state, 0);

  for (const u16 type : {0, 1}) {
    AXPBWii loop = CompressedVoice();
    SetPlace(loop, 0x20000202, 0x20000202, 0x20000203);
    loop.loopFlag = 1;
    loop.type = type;
    loop.loopPredictorScale = 0x14;
    // Set for both types, though only type 0 takes it: 112 + 1000 is 1112.
    loop.loopYn1 = 1000;
    // The history before the loop is -16, unless the loop brings its own.
    const int third = type == 1 ? 112 - 16 : 1112;
    EXPECT_EQ(Read(loop, 3), (std::vector<int>{112, -16, third})) << type;
    EXPECT_EQ(loop.state, 1);
  }
}

// Ends that lie on a frame's header are passed before it.
TEST(Accelerator, EndsOnAHeader) {
  struct Case {
    u32 end, lastBefore, next;
  };
  constexpr Case kCases[] = {{0x20000210, 0x2000020F, 0x20000203},
                             {0x20000211, 0x2000020F, 0x20000202}};
  for (const Case& c : kCases) {
    AXPBWii voice = CompressedVoice();
    SetPlace(voice, 0x20000202, c.lastBefore, c.end);
    // This takes the sample at 0x2000020F, the frame's last. The voice then goes on at the loop
    // address, or one behind it if the end is the header's first half, and keeps its state
    // although loopFlag is 0.
    Read(voice, 1);
    EXPECT_EQ(Join(voice.currentHigh, voice.currentLow), c.next) << std::hex << c.end;
    EXPECT_EQ(voice.state, 1);
  }
}

TEST(Accelerator, ReadsNothingBeyondMemory) {
  ClearMixerMemory();
  Memory::Write8(0x80000010, 0x12);
  EXPECT_EQ(ReadSoundByte(0x10), 0x12);
  EXPECT_EQ(ReadSoundByte(0x02000010), 0x12);  // the address wraps at 32 MiB
  // 24 MiB lies below the wrap, yet no memory answers there.
  EXPECT_EQ(ReadSoundByte(0x01800000), 0);
}

}  // namespace
