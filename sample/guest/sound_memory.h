// Where the game's sound lies in its memory, and the words of a voice that it sets.
#pragma once

#include "instrument_table.h"
#include "platform/types.h"

namespace Sound {

inline constexpr u32 kFrameSamples = 96;  // 3 ms
inline constexpr u32 kFrameBytes = kFrameSamples * 4;

inline constexpr u32 kCommandLists = 0x80880000;  // two, one for each output frame
inline constexpr u32 kCommandListSize = 0x40;
inline constexpr u32 kSilence = 0x80880080;  // what the mix buses start from
inline constexpr u32 kSurround = 0x80880100;
inline constexpr u32 kOutputs = 0x80880300;  // two frames
inline constexpr u32 kOutputSpacing = 0x200;
inline constexpr u32 kVoices = 0x80880800;
inline constexpr u32 kVoiceSize = 0x140;

// Effects get three channels of the voices' sound, and return three.
inline constexpr u32 kReverbSend = 0x80882000;
inline constexpr u32 kReverbReturn = 0x80882480;
inline constexpr u32 kEchoSend = 0x80882900;
inline constexpr u32 kEchoReturn = 0x80882D80;
inline constexpr u32 kReverbLines = 0x808B0000;
inline constexpr u32 kEchoLines = 0x808D0000;

// Words of the player.
inline constexpr u32 kState = 0x80881C00;
inline constexpr u32 kNextList = kState;  // 0 or 1
inline constexpr u32 kSongPlays = kState + 0x04;
inline constexpr u32 kStep = kState + 0x08;
inline constexpr u32 kFramesLeft = kState + 0x0C;   // of the step
inline constexpr u32 kReverbState = kState + 0x20;  // four positions, then four filters
inline constexpr u32 kEchoPosition = kState + 0x40;
inline constexpr u32 kTurns = kState + 0x50;  // a word for each track: its next voice

// What the player remembers of each voice's note.
inline constexpr u32 kNotes = 0x80881900;
namespace Note {
enum Offset : u32 {
  kStage = 0x00,
  kPeak = 0x04,
  kRatio = 0x08,
  kTremble = 0x0C,  // position in the sine table
  kRequest = 0x10,  // 0, or a note to start: 1, pitch and volume, a byte each
  kSize = 0x14,
};
enum Stage : u32 { kFades, kRises, kHolds };
}  // namespace Note

// Of a voice's parameter block.
namespace Voice {
enum Offset : u32 {
  kNext = 0x00,
  kSelf = 0x04,
  kMixerControl = 0x0C,
  kState = 0x10,
  kLeft = 0x14,
  kRight = 0x18,
  kReverbLeft = 0x1C,
  kReverbRight = 0x20,
  kEchoLeft = 0x24,
  kEchoRight = 0x28,
  kEnvelope = 0x6A,
  kEnvelopeStep = 0x6C,
  kLoops = 0x6E,
  kFormat = 0x70,
  kLoop = 0x72,
  kEnd = 0x76,
  kCurrent = 0x7A,
  kCoefficients = 0x7E,
  kGain = 0x9E,
  kPredictorScale = 0xA0,
  kDecoderHistory = 0xA2,
  kRatio = 0xA6,
  kResampler = 0xAA,
  kLowPassOn = 0xBA,
  kLowPassInput = 0xBE,
  kLowPassHistory = 0xC0,
};
}  // namespace Voice

}  // namespace Sound
