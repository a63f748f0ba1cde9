// The record of 132 bytes in which the game's remote library hands out one sample. Main thread.
#pragma once

#include "input/kpad_sample.h"

// Offsets, for what is written beyond WriteStatus.
namespace KpadStatus {
inline constexpr u32 kTriggered = 0x04;
inline constexpr u32 kReleased = 0x08;
inline constexpr u32 kPointer = 0x20;
inline constexpr u32 kHorizon = 0x34;
inline constexpr u32 kDistance = 0x48;  // then its change, and the size of the change
inline constexpr u32 kAcross = 0x54;    // the horizon's right angle
inline constexpr u32 kPointerValid = 0x5E;
inline constexpr u32 kSize = 0x84;
}  // namespace KpadStatus

// Writes a sample, with what has changed since the last one of this channel (0 to 3). Null writes
// that no remote is there. Returns the number of samples: 1 or 0. Pointer, horizon and distance are
// written as 0: only the virtual remote has them.
u32 WriteStatus(u32 channel, u32 address, const WiiRemoteInput::KpadSample* sample);
