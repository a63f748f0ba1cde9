// Memory for the eighth stage: what its requests ask for and get.
#pragma once

#include "platform/types.h"

namespace Tour {

inline constexpr u32 kWords = 0x90300000;    // arguments
inline constexpr u32 kAnswer = 0x90301000;   // what the asked one wrote
inline constexpr u32 kWaiting = 0x90302000;  // a request that is answered later
inline constexpr u32 kFilm = 0x90303000;     // records of the film player

}  // namespace Tour
