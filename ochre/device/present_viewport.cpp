// Where the game's picture lies in the window.
#include <algorithm>
#include <cmath>

#include "ochre/device/device.h"

namespace ochre::webgpu {

// Finds the largest centred rectangle of the given aspect, trying the full width first. For a
// 1920x1080 surface and 4/3 that would need 1440 lines, so the height is cut to 1080, the width
// becomes 1440 and the left edge 240.
Viewport calculate_present_viewport_for_aspect(u32 surfaceWidth, u32 surfaceHeight, f32 aspect) {
  // The negated test also turns away NaN, which "aspect <= 0" would let through.
  if (surfaceWidth == 0 || surfaceHeight == 0 || !(aspect > 0)) return {0, 0, 0, 0, 0, 0};
  const f32 inverse = 1 / aspect;
  const s64 height = std::max<s64>(std::lround(f64{inverse} * surfaceWidth), 1);
  const s64 contentHeight = std::min<s64>(height, surfaceHeight);
  s64 contentWidth = surfaceWidth;
  if (height >= surfaceHeight) {
    contentWidth = std::clamp<s64>(std::lround(f64{aspect} * static_cast<f64>(contentHeight)), 1,
                                   surfaceWidth);
  }
  // Halved as integers, so an odd spare pixel goes to the right or the bottom.
  return {static_cast<f32>((surfaceWidth - contentWidth) / 2),
          static_cast<f32>((surfaceHeight - contentHeight) / 2),
          static_cast<f32>(contentWidth),
          static_cast<f32>(contentHeight),
          0,
          1};
}

Viewport calculate_present_viewport(u32 surfaceWidth, u32 surfaceHeight, u32 width, u32 height) {
  if (width == 0 || height == 0) return {0, 0, 0, 0, 0, 0};
  return calculate_present_viewport_for_aspect(surfaceWidth, surfaceHeight,
                                               static_cast<f32>(width) / static_cast<f32>(height));
}

}  // namespace ochre::webgpu
