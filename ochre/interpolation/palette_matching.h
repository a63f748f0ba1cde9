// Finds the matrices that draws with several of them had one frame earlier.
//
// A character is drawn in many pieces, which share bones. Its pieces must agree on where a bone
// was, or they come apart: so each matrix is looked up once, for all draws that hold it.
#pragma once

#include <array>
#include <vector>

#include "ochre/interpolation/frame_transforms.h"

namespace ochre::gx {

struct ResolvedMatrices {
  struct Slot {
    const Matrix3x4* position = nullptr;  // in the frame before; null: unknown or in dispute
    const Matrix3x4* normal = nullptr;
  };
  std::array<Slot, kMatrixSlots> slots{};
  u32 previousEntry = kNoEntry;  // whose projection counts
};

// By current entry; draws with one matrix have nothing in it. `partners` is that of match_draws.
// Valid until the next call. Recording thread.
const std::vector<ResolvedMatrices>& resolve_palettes(const FrameTransforms& current,
                                                      const FrameTransforms& previous,
                                                      const std::vector<u32>& partners);

}  // namespace ochre::gx
