// A voice as the game describes it: what it plays, how fast, through which filters and how loud.
//
// The game keeps a block for each voice in its memory; the mixer reads it, moves the voice on by
// one frame and writes it back, so everything that must survive a frame stands here.
#pragma once

#include <cstddef>
#include <optional>

#include "platform/types.h"

namespace AxDspHle {

// Volumes have 0x8000 as one. The step is added after each sample, in 16 bits without a limit.
struct RampedVolume {
  u16 volume;
  s16 step;
};

struct OnePoleFilter {
  s16 yn1;
  u16 a0;
  s16 b0;
};

struct BiquadFilter {
  s16 xn1, xn2, yn1, yn2;
  s16 b0, b1, b2, a1, a2;
};

union RemoteFilter {
  BiquadFilter biquad;
  OnePoleFilter onePole;
};

// Position and newest four input samples of a resampler, the oldest first.
struct ResamplerState {
  u16 fraction;
  s16 history[4];
};

constexpr u32 Join(u16 high, u16 low) { return u32{high} << 16 | low; }

inline constexpr u32 kParameterWords = 155;

// Fields in the order of the block's words. Names of the two filter groups that no known block
// holds are kept, since a list may set any word between two parts of a frame.
struct AXPBWii {
  u16 nextHigh, nextLow;  // the next block of the chain; 0 ends it
  u16 selfHigh, selfLow;
  u16 conversion;        // 0 four taps, 1 linear, others none
  u16 coefficientTable;  // of four
  u16 mixerControlHigh, mixerControlLow;
  u16 state;  // 1: plays
  u16 type;   // 1: a loop keeps the decoder's history
  RampedVolume main[12];
  u16 unused1[7];
  s16 lastMain[12];
  u16 updateCounts[3];  // changes before each third of the frame
  u16 updatesHigh, updatesLow;
  RampedVolume envelope;
  u16 loopFlag;
  u16 format;
  u16 loopHigh, loopLow;
  u16 endHigh, endLow;  // the last sample's address
  u16 currentHigh, currentLow;
  s16 coefficients[8][2];
  s16 gain;
  u16 predictorScale;
  s16 yn1, yn2;
  u16 ratioHigh, ratioLow;  // input samples for each output sample, 16.16
  ResamplerState resampler;
  u16 loopPredictorScale;
  s16 loopYn1, loopYn2;
  u16 lowPassOn;
  OnePoleFilter lowPass;
  u16 biquadOn;
  BiquadFilter biquad;
  u16 remoteOn;
  u16 remoteControl;
  RampedVolume remote[8];
  s16 lastRemote[8];
  ResamplerState remoteResampler;
  u16 remoteFilterType;  // 0 off, 2 biquad, others one-pole
  RemoteFilter remoteFilter;
  u16 unused2[2];

  u16* Words() { return reinterpret_cast<u16*>(this); }
  const u16* Words() const { return reinterpret_cast<const u16*>(this); }
};
static_assert(sizeof(AXPBWii) == kParameterWords * 2);
static_assert(offsetof(AXPBWii, lastMain) == 41 * 2 && offsetof(AXPBWii, envelope) == 58 * 2);
static_assert(offsetof(AXPBWii, coefficients) == 68 * 2 && offsetof(AXPBWii, resampler) == 90 * 2);
static_assert(offsetof(AXPBWii, biquadOn) == 102 * 2 && offsetof(AXPBWii, remoteOn) == 112 * 2);
static_assert(offsetof(AXPBWii, remoteFilterType) == 143 * 2);

// Versions of the sound program leave out different groups of words.
enum class PBLayout : u32 {
  kAll = 1,
  kWithoutUpdatesAndBiquadEnd = 2,
  kWithoutUpdates = 3,  // the game's
};

// From the words of a block that plays, for an unknown version: nothing when it doesn't play, or
// when they don't look like a voice. A block can't tell the second layout from the third.
std::optional<PBLayout> RecognizeLayout(u32 address);

// Words that the layout lacks are 0, and are not written.
void ReadParameterBlock(u32 address, PBLayout layout, AXPBWii& block);
void WriteParameterBlock(u32 address, PBLayout layout, const AXPBWii& block);

}  // namespace AxDspHle
