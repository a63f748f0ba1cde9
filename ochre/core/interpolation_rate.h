// The rate that frame interpolation aims at. Exclusive fullscreen chooses its refresh rate by it.
#pragma once

#include <atomic>

#include "platform/types.h"

namespace ochre::gx::detail {

inline std::atomic<u32> g_frameInterpolationFps{0};  // 120, 180 or 240; 0: off

}  // namespace ochre::gx::detail
