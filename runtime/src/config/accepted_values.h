// The values that settings with a fixed choice may have. Reading and writing both ask here.
#pragma once

#include <algorithm>
#include <array>
#include <string_view>

#include "platform/types.h"

namespace AcceptedValues {

inline constexpr std::array<std::string_view, 3> kGraphicsApi{"auto", "d3d12", "vulkan"};
inline constexpr std::array<std::string_view, 3> kDisplayMode{"windowed", "borderless",
                                                              "exclusive"};
inline constexpr std::array<std::string_view, 3> kSoundMode{"mono", "stereo", "surround"};
inline constexpr std::array<f32, 8> kResolutionMultiplier{0, 1, 1.5f, 2, 3, 4, 6, 8};
inline constexpr std::array<u32, 3> kFrameInterpolationFps{0, 120, 180};
inline constexpr std::array<u32, 4> kMsaa{1, 2, 4, 8};
inline constexpr std::array<u32, 5> kAnisotropicFiltering{0, 2, 4, 8, 16};
inline constexpr std::array<u32, 3> kTextureUpscale{0, 2, 4};
inline constexpr std::array<u32, 4> kTextureUpscaleMaxSize{128, 256, 512, 1024};
// One path can be switched off: the game's bloom.
inline constexpr std::array<u32, 2> kDisabledPostProcessingPaths{0, 0x10};

template <typename List, typename Value>
constexpr bool Contains(const List& list, const Value& value) {
  return std::find(list.begin(), list.end(), value) != list.end();
}

}  // namespace AcceptedValues
