// Writes the uniform blocks of the pictures in between.
#pragma once

#include <vector>

#include "ochre/interpolation/frame_interpolation.h"
#include "ochre/interpolation/frame_transforms.h"

namespace ochre::gx {

// A block that a draw reserved.
struct PendingUniformInterpolation {
  u32 entry = 0;
  InterpolatedUniformLayout layout;  // of the real block
  std::span<u8> copy;
  f32 way = 0;  // from the frame before (0) to this one (1)
};

// Fills them all. Draws that can't be blended get a copy of their real block. False: every one is
// such a copy, so the pictures in between would repeat the real one.
bool write_interpolated_uniforms(const std::vector<PendingUniformInterpolation>& pending,
                                 const FrameTransforms& current, const FrameTransforms& previous,
                                 const std::vector<u32>& partners);

}  // namespace ochre::gx
