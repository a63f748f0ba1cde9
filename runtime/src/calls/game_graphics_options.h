// Choices of the player that change what the game itself draws.
#pragma once

#include <atomic>

#include "platform/types.h"

namespace RuntimeGameGraphicsOptions {

// The post-processing paths that are switched off (0x10 bloom). The settings overlay writes it;
// scene renderers that the game creates afterwards follow. Any thread.
inline std::atomic<u32>& DisabledPostProcessingPathsState() {
  static constinit std::atomic<u32> disabledMask{0};
  return disabledMask;
}

}  // namespace RuntimeGameGraphicsOptions
