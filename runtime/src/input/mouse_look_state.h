// What the two halves of mouse look share: the window's side and the game's side. Main thread,
// except for the atomics.
#pragma once

#include <atomic>

#include "platform/types.h"

namespace KelvaneMouseLook {

struct Motion {
  f32 x = 0, y = 0;
};

struct LookState {
  std::atomic<s64> activeUntil{0};  // steady nanoseconds
  std::atomic<s64> eligibleUntil{0};
  // The last values, for displays.
  std::atomic<f32> factor{0};
  std::atomic<f32> pitch{0};
  std::atomic<f32> speed{0};
};
extern LookState g_look;

// Whether the player could steer the view now: mode of play, switch, focus, overlay.
bool HostAllowsLook();

// The sampled movement in one direction, smoothed. Each movement is given once.
f32 TakeTurn();
f32 TakePitch();
void DropMotion();
void DropPitch();

}  // namespace KelvaneMouseLook
