// Finds each draw of a frame in the frame before.
#pragma once

#include <vector>

#include "ochre/interpolation/frame_transforms.h"

namespace ochre::gx {

// By current entry: its entry in `previous`, or kNoEntry. Every entry has one partner at most.
//
// Draws are paired within their exact groups first, then what is left within the stable groups. A
// draw that is alone in both frames needs no further proof; of several, the nearest find each
// other. Thousands of alike draws in one place cost too much to compare: they are paired in their
// order. Valid until the next call. Recording thread.
const std::vector<u32>& match_draws(const FrameTransforms& current,
                                    const FrameTransforms& previous);

}  // namespace ochre::gx
