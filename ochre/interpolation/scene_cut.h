// Tells a cut to another place from movement.
#pragma once

#include <vector>

#include "ochre/interpolation/frame_transforms.h"

namespace ochre::gx {

// How far the camera went between two frames, seen from a draw with these matrices: kNoStep when
// they can't tell.
f32 camera_step(const Matrix3x4& previous, const Matrix3x4& current);

// Half way between two cameras lies a picture that neither of them shows. `partners` is that of
// match_draws.
bool is_scene_cut(const FrameTransforms& current, const FrameTransforms& previous,
                  const std::vector<u32>& partners);

}  // namespace ochre::gx
