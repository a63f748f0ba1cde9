// How much of a frame's 3 ms the mixer needs, and what the sound output costs.
#include <benchmark/benchmark.h>

#include "audio/audio_resampler.h"
#include "audio/ax_mixer.h"
#include "audio/coefficient_table.h"
#include "audio/mix_memory.h"
#include "guest_memory.h"

namespace {

using namespace AxDspHle;

// Guest addresses, all plain constants because the command list passes them as two 16-bit halves.
// Voices lie 0x140 bytes apart from kVoices on.
constexpr u32 kBuses = 0x80001000, kOutput = 0x80003000, kVoices = 0x80010000, kSound = 0x90000000;

// Endless compressed voices at odd pitches, on the main buses and all three effects.
void WriteVoices(u32 count) {
  // Each 8 bytes form one compressed frame with a header byte first: coefficient pair in the high
  // nibble, scale 4 in the low. Byte 24 gives 24 / 8 % 8 = 3, so 0x34.
  for (u32 i = 0; i < 0x20000; ++i) {
    Memory::Write8(kSound + i,
                   i % 8 == 0 ? static_cast<u8>(i / 8 % 8 << 4 | 4) : static_cast<u8>(i * 37));
  }
  for (u32 i = 0; i < count; ++i) {
    AXPBWii voice{};
    // Voices form a linked list in guest memory, and a next address of 0 ends it.
    const u32 next = i + 1 < count ? kVoices + (i + 1) * 0x140 : 0;
    voice.nextHigh = static_cast<u16>(next >> 16);
    voice.nextLow = static_cast<u16>(next);
    voice.mixerControlHigh = 0x1084;
    voice.mixerControlLow = 4;
    voice.state = 1;
    voice.loopFlag = 1;
    // Sample positions count nibbles: 0x20000002 is kSound's physical address times two, plus 2 to
    // step over the header byte.
    voice.loopHigh = voice.currentHigh = 0x2000;
    voice.loopLow = voice.currentLow = 2;
    voice.endHigh = 0x2001;
    voice.endLow = 0xFFFF;
    for (s16 k = 0; k < 8; ++k) voice.coefficients[k][0] = static_cast<s16>(200 * k);
    voice.ratioHigh = 1;
    // The fraction grows with the voice number and the cast drops its carry, so pitch stays below
    // 2: voice 1 plays at about 1.07, and voice 15 wraps from 0x1110C to 0x110C.
    voice.ratioLow = static_cast<u16>(0x1234 * i);
    voice.envelope = {0x4000, 1};
    for (RampedVolume& volume : voice.main) volume = {0x1000, 3};
    voice.lowPassOn = 1;
    voice.lowPass = {0, 0x6000, 0x2000};
    WriteParameterBlock(kVoices + i * 0x140, PBLayout::kWithoutUpdates, voice);
  }
}

void MixFrame(benchmark::State& state) {
  Memory::Init(Memory::Config::WiiDefaults());
  RefreshMixMemoryMap();
  WriteVoices(static_cast<u32>(state.range(0)));
  const CoefficientTable table = LoadCoefficientTable();
  AXWii mixer;
  mixer.Restart(0x347112BA);
  mixer.SetCoefficients(table.data());
  AXCommandList list;
  for (const u32 word : {0u, kBuses >> 16, kBuses & 0xFFFF, 4u, kVoices >> 16, kVoices & 0xFFFF,
                         11u, 0x8000u, 0u, 0u, kOutput >> 16, kOutput & 0xFFFF, 14u}) {
    list.words[list.length++] = static_cast<u16>(word);
  }
  for (auto _ : state) mixer.ExecuteCommandList(list);
  // An inverted rate gives time / (iterations * 0.003), the share of the budget used: 0.6 ms a
  // frame shows as 0.2.
  state.counters["of_3_ms"] =
      benchmark::Counter(static_cast<f64>(state.iterations()) * 0.003,
                         benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(MixFrame)->Arg(0)->Arg(64)->Arg(256)->Unit(benchmark::kMicrosecond);

void ResampleFrame(benchmark::State& state) {
  AudioResampler resampler;
  resampler.SetUp(32000, 48000);
  // 96 stereo pairs, which is 3 ms at 32000 Hz.
  const std::vector<f32> frame(192, 0.25f);
  std::vector<f32> output;
  for (auto _ : state) {
    // Clearing keeps the capacity, so later rounds need not allocate again.
    output.clear();
    resampler.Process(frame.data(), 96, output);
    benchmark::DoNotOptimize(output.data());
  }
}
BENCHMARK(ResampleFrame)->Unit(benchmark::kMicrosecond);

}  // namespace
