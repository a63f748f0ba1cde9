// Looking around in the first person.
//
// 80012580 begins it: the host may then catch the mouse to turn the view. 80012588 moves the view
// on, once a frame after the remote was read. 80012584 ends it: the mouse is a pointer again.
#pragma once

#include "guest_variables.h"

namespace Walk {

// Where the player looks, in radians: 0 is -z, left and up are positive. Set the yaw first.
inline constexpr GuestReal yaw{0x80627800};
inline constexpr GuestReal pitch{0x80627804};

inline constexpr u32 kTuning = 0x8062D000;
inline constexpr u32 kCameraLimit = kTuning + 0x3BC;  // degrees per second

// For View(eye, eye + LookDirection()).
inline Vec LookDirection() {
  const f32 level = std::cos(pitch);
  return {-std::sin(yaw) * level, std::sin(pitch), -std::cos(yaw) * level};
}
// On the ground, for the stick.
inline Vec WalkDirection(f32 right, f32 ahead) {
  const f32 sine = std::sin(yaw), cosine = std::cos(yaw);
  return {right * cosine - ahead * sine, 0, -right * sine - ahead * cosine};
}

}  // namespace Walk
