// One voice of the mixer: its samples, at its pitch, through its filters, into the mix buses.
#pragma once

#include "audio/parameter_block.h"

namespace AxDspHle {

inline constexpr u32 kMainBuses = 12;
inline constexpr u32 kRemoteBuses = 8;
inline constexpr u32 kFrameSamples = 96;        // 3 ms at 32 kHz
inline constexpr u32 kRemoteFrameSamples = 18;  // 3 ms at 6 kHz, for the remotes' speakers

// Where a voice is mixed to: a frame, or a third of one.
struct MixTarget {
  s32* main[kMainBuses];
  s32* remote[kRemoteBuses];
  u32 samples;        // 96 or 32
  u32 remoteSamples;  // 18 or 6
};

// Which main buses a voice feeds, and for which of them its volume moves: two bits a bus.
u32 AXMixControl(u32 mixerControl);

struct VoiceOptions {
  const s16* coefficients;  // 4 tables of 128 x 4; null: the four-tap voices play linearly
  bool filters;             // the program has the biquad and the remotes' filters
};

void ProcessVoice(AXPBWii& voice, const MixTarget& target, u32 mixControl,
                  const VoiceOptions& options);

}  // namespace AxDspHle
