// Limits readings to what the console's own pad could reach. Whole numbers throughout, since games
// compare with them.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "pad.h"

namespace {

constexpr s32 kStickDeadZone = 15;

struct Octagon {
  s32 max;       // along an axis
  s32 diagonal;  // on both axes at once
};
constexpr Octagon kMainStick = {72, 40};
constexpr Octagon kCStick = {59, 31};
constexpr s32 kMainRadius = 56;
constexpr s32 kCRadius = 44;

// Stretches what lies beyond the dead zone to 0 up to range.max, then pulls points outside the
// octagon back along their direction. For the main stick, 127 gives 112 * 72 / 112 = 72. With both
// axes at 72 the distance is 5184 against a limit of 2880, so each becomes 72 * 2880 / 5184 = 40.
void ClampStick(s8& x, s8& y, Octagon range) {
  s32 ax = std::abs(s32{x});
  s32 ay = std::abs(s32{y});
  // Both axes must be small to stop here; a single small one becomes 0 in scale.
  if (ax <= kStickDeadZone && ay <= kStickDeadZone) {
    x = y = 0;
    return;
  }
  const auto scale = [&](s32 value) {
    return std::max(value - kStickDeadZone, 0) * range.max / (127 - kStickDeadZone);
  };
  ax = scale(ax);
  ay = scale(ay);
  const s32 distance =
      std::max(ax, ay) * range.diagonal + std::min(ax, ay) * (range.max - range.diagonal);
  const s32 limit = range.diagonal * range.max;
  if (limit < distance) {
    ax = ax * limit / distance;
    ay = ay * limit / distance;
  }
  x = static_cast<s8>(x < 0 ? -ax : ax);
  y = static_cast<s8>(y < 0 ? -ay : ay);
}

// Takes the dead zone off without stretching the rest, then shortens to the radius. For radius 56,
// (60, 80) becomes (45, 65), its length 79, and the result (31, 46).
void ClampCircle(s8& x, s8& y, s32 radius) {
  const auto inward = [](s32 value) {
    if (std::abs(value) < kStickDeadZone) return 0;
    return value > 0 ? value - kStickDeadZone : value + kStickDeadZone;
  };
  s32 cx = inward(x);
  s32 cy = inward(y);
  const s32 square = cx * cx + cy * cy;
  if (radius * radius < square) {
    const s32 length = static_cast<s32>(std::sqrt(static_cast<f64>(square)));
    cx = cx * radius / length;
    cy = cy * radius / length;
  }
  x = static_cast<s8>(cx);
  y = static_cast<s8>(cy);
}

void ClampTrigger(u8& trigger) {
  constexpr u8 kLowest = 30, kHighest = 180;
  // Clamping first keeps the subtraction from going below zero: 20 gives 0, 100 gives 70, 255
  // gives 150.
  trigger = static_cast<u8>(std::clamp(trigger, kLowest, kHighest) - kLowest);
}

template <class Clamp>
void ClampAll(PADStatus* status, Clamp clampSticks) {
  for (u32 port = 0; port < kPadPorts; ++port) {
    PADStatus& each = status[port];
    // A port that reports an error keeps its readings untouched.
    if (each.err != 0) continue;
    clampSticks(each);
    ClampTrigger(each.leftTrigger);
    ClampTrigger(each.rightTrigger);
  }
}

}  // namespace

void PADClamp(PADStatus* status) {
  ClampAll(status, [](PADStatus& each) {
    ClampStick(each.mainStickX, each.mainStickY, kMainStick);
    ClampStick(each.cStickX, each.cStickY, kCStick);
  });
}

void PADClampCircle(PADStatus* status) {
  ClampAll(status, [](PADStatus& each) {
    ClampCircle(each.mainStickX, each.mainStickY, kMainRadius);
    ClampCircle(each.cStickX, each.cStickY, kCRadius);
  });
}
