/*
 * Runs short command lists through an AXWii and checks the samples and voices that it leaves in
 * guest memory. A test writes bus setups, buffers or voices to fixed addresses, builds a list from
 * W and A words, and reads the output with Left and Right. The fixture has one mixer per test, so
 * buses, output volume and compressor carry over from one Run to the next, unless command 0 sets
 * the buses up again.
 */
#include <gtest/gtest.h>

#include <initializer_list>

#include "audio/ax_mixer.h"
#include "tests/audio/mixer_memory.h"

namespace {

using namespace AxDspHle;

constexpr u32 kBuses = 0x80001000;
constexpr u32 kBuffers = 0x80002000;  // 0x200 apart
constexpr u32 kOutput = 0x80008000;
constexpr u32 kSurround = 0x80009000;
constexpr u32 kVoice = 0x8000A000;

// Numbers 0 to 95 reach up to 0x8000E000, so they also cover the output, surround and voice areas:
// number 32 is 0x80006000, number 48 is kOutput.
constexpr u32 Buffer(u32 number) { return kBuffers + number * 0x200; }

// Words of a list; an address takes two.
struct Word {
  u32 value;
  bool address;
};
constexpr Word W(u32 value) { return {value, false}; }
constexpr Word A(u32 address) { return {address, true}; }

AXCommandList List(std::initializer_list<Word> words,
                   AXCommandLayout layout = AXCommandLayout::kOutputHasVolume) {
  AXCommandList list;
  list.layout = layout;
  for (const Word& word : words) {
    // Upper half first: A(0x80001000) becomes 0x8000, 0x1000.
    if (word.address) list.words[list.length++] = static_cast<u16>(word.value >> 16);
    list.words[list.length++] = static_cast<u16>(word.value);
  }
  return list;
}

class Mixer : public testing::Test {
 protected:
  void SetUp() override {
    ClearMixerMemory();
    // Silences the first 0x180 bytes of each buffer, and with them the areas that lie among the
    // buffers.
    for (u32 i = 0; i < 96; ++i) SetBuffer(i, 0);
  }
  // A constant buffer.
  static void SetBuffer(u32 number, s32 value) {
    for (u32 i = 0; i < 96; ++i) Memory::Write32(Buffer(number) + i * 4, static_cast<u32>(value));
  }
  // A bus takes six bytes of the setup: a 32-bit start value and a 16-bit step that is added from
  // sample to sample.
  static void SetBus(u32 bus, s32 first, s16 step) {
    Memory::Write32(kBuses + bus * 6, static_cast<u32>(first));
    Memory::Write16(kBuses + bus * 6 + 4, static_cast<u16>(step));
  }
  void Run(std::initializer_list<Word> words) { mixer_.ExecuteCommandList(List(words)); }
  // An output frame is four bytes, with the right channel in the first two.
  static s16 Right(u32 frame) { return static_cast<s16>(Memory::Read16(kOutput + frame * 4)); }
  static s16 Left(u32 frame) { return static_cast<s16>(Memory::Read16(kOutput + frame * 4 + 2)); }

  AXWii mixer_;
};

TEST(CommandList, ScansEachNumbering) {
  using enum AXCommandLayout;
  struct Case {
    const char* what;
    AXCommandList list;
    bool valid;
    u32 outputs;
    u32 address;
  };
  // The same number means different things: 14 ends a list in the first two layouts and 15 in the
  // third, while 15 is unknown to the first. In "cut arguments", command 11 needs a volume and two
  // addresses, five words, but finds two.
  const Case kCases[] = {
      {"empty", List({}), false, 0, 0},
      {"end alone", List({W(14)}), true, 0, 0},
      {"no end", List({W(0), A(kBuses)}), false, 0, 0},
      {"unknown", List({W(15), W(14)}), false, 0, 0},
      {"cut arguments", List({W(11), W(1), W(2)}), false, 0, 0},
      {"output with volume", List({W(11), W(0), A(1), A(kOutput), W(14)}), true, 1, kOutput},
      {"output without", List({W(12), A(1), A(kOutput), W(14)}, kOutputWithoutVolume), true, 1,
       kOutput},
      {"voice address apart",
       List({W(4), A(1), W(5), W(12), A(1), A(kOutput), W(15)}, kSeparateVoiceAddress), true, 1,
       kOutput},
  };
  for (const Case& c : kCases) {
    const auto scan = ScanCommandList(c.list);
    ASSERT_EQ(scan.has_value(), c.valid) << c.what;
    if (!scan) continue;
    EXPECT_EQ(scan->outputs, c.outputs) << c.what;
    EXPECT_EQ(scan->outputAddresses[0], c.address) << c.what;
  }
}

TEST_F(Mixer, SetsBusesUpAndPutsTheRightChannelFirst) {
  SetBus(0, 1000, -3);
  SetBus(1, 40000, 0);
  SetBus(2, 0, 7);  // a step alone means nothing
  Run({W(0), A(kBuses), W(11), W(0x8000), A(kSurround), A(kOutput), W(14)});
  EXPECT_EQ(Left(0), 1000);
  // 1000 - 285 = 715.
  EXPECT_EQ(Left(95), 1000 - 3 * 95);
  // 40000 is more than 16 bits hold, so the output is limited.
  EXPECT_EQ(Right(0), 32767);
  // The second surround sample, where a step of 7 would first show.
  EXPECT_EQ(Memory::Read32(kSurround + 4), 0u);
  // The limited value stays in the bus.
  SetBuffer(0, -32767);
  // Without command 0 the buses keep their values. 32767 - 32767 gives 0; had the bus kept 40000,
  // 7233 would come out.
  Run({W(1), A(Buffer(0)), W(11), W(0x8000), A(0), A(kOutput), W(14)});
  EXPECT_EQ(Right(0), 0);
}

TEST_F(Mixer, AddsAndSubtractsBuffers) {
  SetBuffer(0, 100);
  // The 96 samples after the first 384 bytes. Commands 1 and 2 use the first 96 for both channels;
  // command 3 adds those to the left and subtracts these from the right.
  for (u32 i = 0; i < 96; ++i) Memory::Write32(Buffer(0) + 384 + i * 4, 30);
  struct Case {
    u32 command;
    s16 left, right;
  };
  for (const Case& c : {Case{1, 100, 100}, Case{2, -100, -100}, Case{3, 100, -30}}) {
    // Command 0 comes first, so the cases don't add up.
    Run({W(0), A(kBuses), W(c.command), A(Buffer(0)), W(11), W(0x8000), A(0), A(kOutput), W(14)});
    EXPECT_EQ(Left(5), c.left) << c.command;
    EXPECT_EQ(Right(5), c.right) << c.command;
  }
}

TEST_F(Mixer, RampsTheVolumeOverAFrame) {
  // Twice full scale. The volume is applied before the limit, or the last sample would be 31
  // instead of 0x40.
  SetBus(0, 0x10000, 0);
  Run({W(0), A(kBuses), W(11), W(0x20), A(0), A(kOutput), W(14)});
  // From 0x8000 to 0x20 in 96 equal steps; the frame's last sample has the new volume.
  for (u32 i = 0; i < 96; ++i) {
    // The step is 32736 / 96 = 341, so sample 0 has 32427 and sample 95 has 32. Doubled, the gain
    // stays limited up to sample 47; sample 48 gives 2 * 16059 = 32118. The small addend keeps a
    // rounding error from costing a whole unit when the fraction is cut off.
    const s32 gain = static_cast<s32>(0x8000 - (i + 1) * (0x8000 - 0x20) / 96.0 + 1e-3);
    EXPECT_EQ(Left(i), std::min(gain * 2, 32767)) << i;
  }
  // The mixer remembers the last volume, so there is nothing left to ramp.
  Run({W(0), A(kBuses), W(11), W(0x20), A(0), A(kOutput), W(14)});
  EXPECT_EQ(Left(0), 0x40);
  EXPECT_EQ(Left(95), 0x40);
}

TEST_F(Mixer, SendsToEffectsAndTakesWhatComesBack) {
  SetBus(3, 11, 0);
  SetBus(5, 13, 0);
  SetBuffer(10, 500);
  // Command 5 takes a volume, the address to send to and the one to fetch from. The three sent
  // channels are 384 bytes each: bus 3 is first and bus 5 third, hence the offset of 768.
  Run({W(0), A(kBuses), W(5), W(0x8000), A(0x80006000), A(Buffer(10)), W(11), W(0x8000), A(0),
       A(kOutput), W(14)});
  EXPECT_EQ(Memory::Read32(0x80006000), 11u);
  EXPECT_EQ(Memory::Read32(0x80006000 + 768), 13u);
  EXPECT_EQ(Left(0), 500);
  // Four channels: the fourth of effect A is bus 10, and comes back to bus 9.
  SetBus(10, 21, 0);
  SetBuffer(20, 70);
  // Here the output is command 12, and its surround area holds two channels: bus 9 follows after
  // 384 bytes.
  Run({W(0), A(kBuses), W(8), W(0x8000), A(0), A(0x80006000), A(Buffer(0)), A(Buffer(0)),
       A(Buffer(0)), A(Buffer(20)), W(12), W(0x8000), A(kSurround), A(kOutput), W(14)});
  EXPECT_EQ(Memory::Read32(0x80006000), 21u);
  EXPECT_EQ(Memory::Read32(kSurround + 384), 70u);
}

TEST_F(Mixer, CompressesAndLetsGo) {
  // A table of 40 rows with 96 gains each. Row r holds 0x1000 + r * 0x100 throughout, so a gain
  // tells which row was used.
  for (u32 i = 0; i < 40 * 96; ++i)
    Memory::Write16(0x80010000 + i * 2, static_cast<u16>(0x1000 + i / 96 * 0x100));
  const auto gainAfter = [&](s32 sample) {
    SetBus(0, sample, 0);
    Run({W(0), A(kBuses), W(10), W(1000), W(2), A(0x80010000), W(11), W(0x8000), A(0), A(kOutput),
         W(14)});
    // Turns the output back into a gain: 0x200 with row 12 gives 112, and 112 * 0x8000 / 0x200 is
    // 0x1C00.
    return Left(0) * 0x8000 / sample;
  };
  EXPECT_EQ(gainAfter(1000), 0x8000);  // not above the limit
  // The limit of 1000 holds for negative samples too. The first loud frame uses row 0.
  EXPECT_EQ(gainAfter(-0x4000), 0x1000);
  EXPECT_EQ(gainAfter(0x4000), 0x1200);  // still too loud: row 2
  // Quiet again: the release takes two frames, through rows 12 and 11, and the third is left as it
  // is.
  EXPECT_EQ(gainAfter(0x200), 0x1000 + 12 * 0x100);
  EXPECT_EQ(gainAfter(0x200), 0x1000 + 11 * 0x100);
  EXPECT_EQ(gainAfter(0x200), 0x8000);
}

// Each layout of voices: one by the program's version, the others by what the voices look like.
TEST_F(Mixer, WritesVoicesBackAndFollowsTheChain) {
  struct Case {
    u32 version;
    PBLayout layout;
    u32 position;  // of the current address's lower half, in bytes
  };
  for (const Case& c : {Case{0xADBC06BD, PBLayout::kWithoutUpdatesAndBiquadEnd, 0x7C},
                        Case{0, PBLayout::kWithoutUpdates, 0x7C}, Case{0, PBLayout::kAll, 0x86}}) {
    SCOPED_TRACE(c.position);
    // Makes the mixer forget the layout that it settled on in the case before.
    mixer_.Restart(c.version);
    for (u32 i = 0; i < 96; ++i) Memory::Write16(0x80010000 + i * 2, 1000);
    for (u32 i = 0; i < 2; ++i) {
      AXPBWii voice{};
      voice.conversion = 2;
      // The first voice points to the second, 0x200 bytes on; a next address of zero ends the
      // chain.
      voice.nextHigh = i == 0 ? kVoice >> 16 : 0;
      voice.nextLow = i == 0 ? (kVoice & 0xFFFF) + 0x200 : 0;
      voice.mixerControlLow = 1;
      voice.state = 1;
      voice.format = 0x0A;
      voice.gain = 0x800;
      // Addresses of 16-bit sounds count samples: 0x10000 bytes are 0x8000 samples. The end,
      // 0x10000, lies beyond this frame.
      voice.currentLow = 0x8000;
      voice.endHigh = 1;
      voice.envelope.volume = 0x8000;
      voice.main[0].volume = 0x8000;
      voice.ratioHigh = 1;
      WriteParameterBlock(kVoice + i * 0x200, c.layout, voice);
    }
    Run({W(0), A(kBuses), W(4), A(kVoice), W(11), W(0x8000), A(0), A(kOutput), W(14)});
    // Both voices were heard: 1000 + 1000.
    EXPECT_EQ(Left(95), 2000);
    for (u32 i = 0; i < 2; ++i) {
      // 96 samples on from 0x8000, written back into guest memory for both voices.
      EXPECT_EQ(Memory::Read16(kVoice + i * 0x200 + c.position), 0x8060) << i;
    }
  }
}

// The third numbering: the game changes a voice before each third of the frame.
TEST_F(Mixer, AppliesUpdatesWithinAFrame) {
  for (u32 i = 0; i < 96; ++i) Memory::Write16(0x80010000 + i * 2, 1000);
  // The state stays zero, so the voice is silent until an update starts it.
  AXPBWii voice{};
  voice.conversion = 2;
  voice.mixerControlLow = 1;
  voice.format = 0x0A;
  voice.gain = 0x800;
  voice.currentLow = 0x8000;
  voice.endHigh = 1;
  voice.envelope.volume = 0x8000;
  voice.main[0].volume = 0x8000;
  voice.updateCounts[1] = 1;  // starts with the second third
  voice.updateCounts[2] = 2;
  voice.updatesHigh = 0x8000;
  voice.updatesLow = 0xB000;
  // Pairs of a word's index in the voice and its new value. The second third takes one pair, which
  // sets the state; the last third takes the next two, the first of which halves the volume of bus
  // 0.
  constexpr u16 kUpdates[] = {8, 1, 10, 0x4000, 155, 7};
  for (u32 i = 0; i < 6; ++i) Memory::Write16(0x8000B000 + i * 2, kUpdates[i]);
  WriteParameterBlock(kVoice, PBLayout::kAll, voice);
  mixer_.Restart(0x7699AF32);
  mixer_.ExecuteCommandList(
      List({W(0), A(kBuses), W(4), A(kVoice), W(5), W(12), A(0), A(kOutput), W(15)},
           AXCommandLayout::kSeparateVoiceAddress));
  EXPECT_EQ(Left(31), 0);
  EXPECT_EQ(Left(32), 1000);
  EXPECT_EQ(Left(64), 500);
}

// On the worker nothing may throw: what lies elsewhere is skipped.
TEST_F(Mixer, SkipsForeignMemoryOnTheWorker) {
  // Pretends that this thread is the worker. The flag is cleared again before the second run,
  // where the same address has to throw.
  t_onMixWorker = true;
  Run({W(1), A(0xE8000000), W(11), W(0x8000), A(0xE8000000), A(0xE8000000), W(14)});
  t_onMixWorker = false;
  EXPECT_THROW(Run({W(1), A(0xE8000000), W(14)}), Memory::AccessViolation);
}

}  // namespace
