// The island's field of heights, as the art makes it and the rules look it up.
#pragma once

#include "platform/types.h"

namespace IslandField {

inline constexpr u32 kSide = 33;   // points along an edge
inline constexpr f32 kReach = 14;  // it covers -14..14 metres
inline constexpr f32 kStep = 2 * kReach / (kSide - 1);
inline constexpr f32 kUnit = 256;  // of stored positions, in a metre

}  // namespace IslandField
