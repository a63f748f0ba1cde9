// The room around the music: a reverberation and an echo, computed by the game between two frames
// from what the voices sent there.
#include "guest_system.h"
#include "sound_memory.h"

namespace {

using namespace Sound;

constexpr u32 kLeft = 0;
constexpr u32 kRight = kFrameBytes;

s32 ls(u32 address) { return static_cast<s32>(lw(address)); }
void ss(u32 address, s32 value) { sw(address, static_cast<u32>(value)); }
s32 Part(s32 value, s32 fraction16) { return static_cast<s32>(s64{value} * fraction16 >> 16); }

// Four delays that feed each other. Their lengths have no common divisor, so the echoes never line
// up.
struct Delay {
  u32 samples;
  s32 feedback;  // as little as makes each fade by 60 dB in about two seconds
};
constexpr Delay kDelays[4] = {{1499, 55700}, {1889, 53400}, {2381, 50600}, {2999, 47400}};
constexpr u32 kDelaySpacing = 0x4000;
constexpr s32 kBrightness = 26000;  // of each echo against the one before

// Three steps of the song; the sides take turns.
constexpr u32 kEchoSamples = 126 * kFrameSamples;
constexpr u32 kEchoSpacing = 0x10000;
constexpr s32 kEchoFeedback = 30000;

}  // namespace

G(80012340) {
  u32 positions[4];
  s32 filters[4];
  for (u32 k = 0; k < 4; ++k) {
    positions[k] = lw(kReverbState + k * 4);
    filters[k] = ls(kReverbState + 16 + k * 4);
  }
  for (u32 i = 0; i < kFrameBytes; i += 4) {
    const s32 input = (ls(kReverbSend + kLeft + i) + ls(kReverbSend + kRight + i)) / 2;
    s32 sum = 0;
    for (u32 k = 0; k < 4; ++k) {
      const s32 delayed = ls(kReverbLines + k * kDelaySpacing + positions[k] * 4);
      filters[k] += Part(delayed - filters[k], kBrightness);
      sum += filters[k];
    }
    for (u32 k = 0; k < 4; ++k) {
      ss(kReverbLines + k * kDelaySpacing + positions[k] * 4,
         input + Part(filters[k] - sum / 2, kDelays[k].feedback));
      if (++positions[k] == kDelays[k].samples) positions[k] = 0;
    }
    ss(kReverbReturn + kLeft + i, filters[0] + filters[2]);
    ss(kReverbReturn + kRight + i, filters[1] + filters[3]);
  }
  for (u32 k = 0; k < 4; ++k) {
    sw(kReverbState + k * 4, positions[k]);
    ss(kReverbState + 16 + k * 4, filters[k]);
  }
}

G(80012348) {
  u32 position = lw(kEchoPosition);
  for (u32 i = 0; i < kFrameBytes; i += 4) {
    const u32 left = kEchoLines + position * 4;
    const u32 right = left + kEchoSpacing;
    const s32 fromLeft = ls(left);
    const s32 fromRight = ls(right);
    ss(left,
       ls(kEchoSend + kLeft + i) + ls(kEchoSend + kRight + i) + Part(fromRight, kEchoFeedback));
    ss(right, Part(fromLeft, kEchoFeedback));
    ss(kEchoReturn + kLeft + i, fromLeft);
    ss(kEchoReturn + kRight + i, fromRight);
    if (++position == kEchoSamples) position = 0;
  }
  sw(kEchoPosition, position);
}
