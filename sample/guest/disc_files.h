// What the game takes from its disc, and where it puts it.
#pragma once

#include "platform/types.h"

namespace Disc {

inline constexpr u32 kAssets = 0x90100000;        // the art, once load_assets is done
inline constexpr u32 kAssetsLoaded = 0x80620610;  // its size then, 0 before

}  // namespace Disc
