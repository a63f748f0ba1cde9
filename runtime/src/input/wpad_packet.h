// The entry of 56 bytes in which the game's lower remote library keeps one sample.
#pragma once

#include <array>

#include "input/kpad_sample.h"

namespace KelvaneWpadPacket {

inline constexpr u32 kSize = 56;

// In the guest's byte order. Null: the entry of a missing remote.
std::array<u8, kSize> Encode(const WiiRemoteInput::KpadSample* sample);

}  // namespace KelvaneWpadPacket
