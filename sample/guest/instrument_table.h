// How each voice of the music sounds: one record a voice, written by the art tool, read by the
// guest.
#pragma once

#include "platform/types.h"

namespace Instrument {

// 16-bit words. Volumes have 0x8000 as one; "per frame" means every 3 ms.
enum Offset : u32 {
  kSound = 0x00,
  kCycle = 0x02,    // which of the single cycles
  kAttack = 0x04,   // volume gained per frame
  kDecay = 0x06,    // part of the way down to the sustained volume that is left after a frame
  kSustain = 0x08,  // part of the note's volume
  kRelease = 0x0A,  // part of the volume that is left after a frame
  kLowPass = 0x0C,  // how much of the last sample the next one keeps
  kLeft = 0x0E,
  kRight = 0x10,
  kReverb = 0x12,
  kEcho = 0x14,
  kVibrato = 0x16,  // part of the pitch, 0x10000 = 1
  kSize = 0x18,
};

enum Sound : u16 { kCycleSound, kDrumSound, kBellSound };

// In samples; the bell's frames have 14 each.
inline constexpr u32 kCycleLength = 64;
inline constexpr u32 kDrumLength = 4096;
inline constexpr u32 kBellFrames = 2560;

inline constexpr u32 kSongSteps = 512;

// The song's eight tracks lead to these voices; a track with several takes them in turn, so that
// its notes ring on. The last two are for the game's own notes.
struct Track {
  u8 firstVoice, voices;
};
inline constexpr u32 kTracks = 8;
inline constexpr u32 kVoices = 13;
inline constexpr Track kTrackVoices[kTracks + 1] = {{0, 1}, {1, 1}, {2, 1},  {3, 1}, {4, 1},
                                                    {5, 4}, {9, 1}, {10, 1}, {11, 2}};
inline constexpr u32 kGameTrack = kTracks;

}  // namespace Instrument
