/*
 * Plays one period of a sine wave in an endless loop. StartTone writes the wave and its voice once
 * and mixes the first frame itself; from then on the callback at 0x80407000 mixes frame after
 * frame into two buffers in turn.
 */
#include "sound.h"

#include <cmath>
#include <numbers>

#include "audio/parameter_block.h"
#include "drifmoor/audio/entries.h"
#include "own_system.h"
#include "program.h"

namespace {

constexpr u32 kData = kGameData + 0x8000;
constexpr u32 kWave = kData;  // one period
constexpr u32 kVoice = kData + 0x100;
constexpr u32 kBuses = kData + 0x300;
constexpr u32 kList = kData + 0x400;
constexpr u32 kFrames = kData + 0x800;  // two, of 3 ms
// 3 ms at 32 kHz are 96 samples, for two channels of 2 bytes each: 96 * 4.
constexpr u32 kFrameBytes = 384;

constexpr u32 kSamples = 32;  // 1000 Hz at 32 kHz

void MakeVoice() {
  for (u32 i = 0; i < kSamples; ++i) {
    const f64 turn = 2 * std::numbers::pi * i / kSamples;
    // Passes through s16, because converting a negative floating-point value such as -8000
    // straight to u16 is undefined.
    Memory::Write16(kWave + i * 2, static_cast<u16>(static_cast<s16>(8000 * std::sin(turn))));
  }
  // The sound processor counts samples from the start of memory.
  constexpr u32 kFirst = (kWave & 0x1FFFFFF) / 2, kLast = kFirst + kSamples - 1;
  AxDspHle::AXPBWii voice{};
  voice.state = 1;
  voice.conversion = 2;
  voice.mixerControlLow = 3;  // left and right
  voice.main[0].volume = voice.main[1].volume = voice.envelope.volume = 0x8000;
  voice.format = 0x0A;
  voice.gain = 0x800;
  voice.loopFlag = 1;
  // The wave at 0x80D08000 starts at sample 0x684000, split into 0x68 and 0x4000. The end,
  // 0x68401F, is the last sample itself and not the one after it.
  voice.loopHigh = voice.currentHigh = kFirst >> 16;
  voice.loopLow = voice.currentLow = kFirst & 0xFFFF;
  voice.endHigh = kLast >> 16;
  voice.endLow = kLast & 0xFFFF;
  AxDspHle::WriteParameterBlock(kVoice, AxDspHle::PBLayout::kWithoutUpdates, voice);
}

void MixFrame(u32 frame) {
  u32 end = kList;
  const auto word = [&](u32 value) {
    // Keeps the low 16 bits, so command can pass an address whole as its second half.
    Memory::Write16(end, static_cast<u16>(value));
    end += 2;
  };
  const auto command = [&](u32 number, u32 address) {
    for (const u32 value : {number, address >> 16, address}) word(value);
  };
  command(0, kBuses);
  command(4, kVoice);
  for (const u32 value : {11u, 0x8000u, 0u, 0u, frame >> 16, frame, 14u}) word(value);
  // Counts 16-bit words: 3 + 3 + 7 = 13 make 0xBABE000D. The list's address follows as a mail of
  // its own.
  func_8015D430(0xBABE0000 | (end - kList) / 2);
  func_8015D430(kList);
  while (DSPCheckMailFromDSP_8015d40c() != 0) DSPReadMailFromDSP_8015d41c();
}

void PlayNextFrame(CpuContext* context) {
  if (context->gpr[13] != kSmallData) return;
  static u32 next = 0;
  const u32 frame = kFrames + next * kFrameBytes;
  // Switches between 0 and 1, so the frame just handed over is not the next one to be mixed.
  next ^= 1;
  MixFrame(frame);
  func_80123FCC(frame, kFrameBytes);
}
const GuestFunction kFunctions[] = {{0x80407000, "play_next_frame", PlayNextFrame},
                                    {0x80126954, "list_done", [](CpuContext*) {}}};

}  // namespace

void StartTone() {
  func_801A1358();
  func_801240B0(0);
  Call(func_801269BC);
  MakeVoice();
  func_80123F88(0x80407000);
  PlayNextFrame(g_currentCpuContext);
  func_80124048();
}
