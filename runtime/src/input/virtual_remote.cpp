/*
 * Condenses the keys and the pointer into one Reading for each read of the game. Set notes presses
 * and releases as they come; Read then gathers buttons and stick, moves distance and angles by the
 * time passed, samples the gestures and advances their timers. Gestures are sampled before the
 * timers move, so a flick begins at time 0. All of this shares State's arrays, which the caller
 * guards with kelvaneInputMutex.
 */
#include "input/virtual_remote.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <numbers>

#include "input/kpad_sample.h"

std::mutex kelvaneInputMutex;
KelvaneKeyboardMouse::State kelvaneKeyboardMouse;

namespace KelvaneKeyboardMouse {
namespace {

constexpr f32 kPi = std::numbers::pi_v<f32>;

constexpr f32 kLongestStep = 0.1f;  // a game that stood still doesn't jump
constexpr f32 kSlowFactor = 0.35f;
constexpr f32 kPushSpeed = 1.5f;
constexpr f32 kNearest = 0.25f;
constexpr f32 kFarthest = 2.5f;
// A quarter turn takes 0.25 s, or about 0.71 s with the slow key.
constexpr f32 kTurnSpeed = 2 * kPi;
constexpr f32 kPulseSeconds = 0.32f;
constexpr f32 kShakesPerSecond = 7;

// From kFirstButton on.
constexpr u32 kButtonBits[] = {WiiRemoteInput::kUp,    WiiRemoteInput::kDown, WiiRemoteInput::kLeft,
                               WiiRemoteInput::kRight, WiiRemoteInput::kA,    WiiRemoteInput::kB,
                               WiiRemoteInput::kZ,     WiiRemoteInput::kC,    WiiRemoteInput::kPlus,
                               WiiRemoteInput::kMinus, WiiRemoteInput::kOne,  WiiRemoteInput::kTwo,
                               WiiRemoteInput::kHome};
// Keeps the table in step with the action codes that index it.
static_assert(std::size(kButtonBits) == kLastButton - kFirstButton + 1);

// In the order of the angles: the actions that turn them up and down.
constexpr u32 kAngleActions[4][2] = {{kTwistLeft, kTwistRight},
                                     {kTiltUp, kTiltDown},
                                     {kNunchukTwistLeft, kNunchukTwistRight},
                                     {kNunchukTiltUp, kNunchukTiltDown}};

// Half a sine wave: up to 6 g at 0.16 s and back to 0. The timer's -1 for "none" gives 0.
f32 Pulse(f32 time) {
  return time >= 0 && time < kPulseSeconds ? 6 * std::sin(time * kPi / kPulseSeconds) : 0;
}

// Forward, back a little less, and to rest.
f32 Flick(f32 time) {
  if (time < 0 || time >= 0.18f) return 0;
  // The pieces meet: 3 at 0.05 s, -1.5 at 0.1 s and 0 at 0.18 s, so the acceleration never jumps.
  if (time < 0.05f) return 60 * time;
  return time < 0.1f ? 7.5f - 90 * time : 18.75f * time - 3.375f;
}

}  // namespace

// Opposite keys held together cancel out to 0.
f32 State::Axis(u32 positive, u32 negative) const {
  return static_cast<f32>(Active(positive)) - static_cast<f32>(Active(negative));
}

// A press that no read has seen before its release is kept as a tap, so a quick click isn't lost.
// A repeated press of a held key changes nothing and doesn't restart a flick. `code` must be below
// kActionCodes.
void State::Set(u32 code, bool pressed) {
  if (pressed && !down[code]) {
    seen[code] = 0;
    if (code == kThrow) throwTimer = 0;
    if (code == kPullBack) pullTimer = 0;
    if (code == kSpring) springTimer = 0;
  } else if (!pressed && down[code] && !seen[code]) {
    tapped[code] = 1;
  }
  down[code] = pressed;
}

// Keys released in another window would otherwise stay down. `focused` is reset too, so Read
// reports rest until it is set again.
void State::LoseFocus() {
  const f32 x = pointer[0], y = pointer[1], kept = distance;
  *this = {};
  pointer[0] = x;
  pointer[1] = y;
  distance = kept;
}

void State::ReadButtons(Reading& reading) const {
  for (u32 code = kFirstButton; code <= kLastButton; ++code) {
    if (Active(code)) reading.buttons |= kButtonBits[code - kFirstButton];
  }
  f32 x = Axis(kStickRight, kStickLeft);
  f32 y = Axis(kStickUp, kStickDown);
  const f32 length = std::hypot(x, y);
  // Without this a diagonal would be 1.41 long; (1, 1) becomes (0.71, 0.71).
  if (length > 1) {
    x /= length;
    y /= length;
  }
  reading.stick[0] = x;
  reading.stick[1] = y;
}

void State::Move(Reading& reading, f32 step) {
  const f32 slow = Active(kSlow) ? kSlowFactor : 1;
  reading.depthDirection = Axis(kPush, kPull) * slow;
  if (step > 0) {
    const f32 before = distance;
    // Pushing shortens the distance, by at most 0.15 in a step of 0.1 s. The delta is taken after
    // clamping, so it is 0 at either end.
    distance = std::clamp(before - kPushSpeed * step * reading.depthDirection, kNearest, kFarthest);
    reading.distanceDelta = distance - before;
    const f32 most = kTurnSpeed * step * slow;
    for (u32 i = 0; i < 4; ++i) {
      const f32 target = Axis(kAngleActions[i][0], kAngleActions[i][1]) * (kPi / 2);
      // Moves toward the target without overshooting; with no key held the target is 0 and the
      // tilt returns by itself.
      angles[i] += std::clamp(target - angles[i], -most, most);
    }
  }
  reading.distance = distance;
  std::copy_n(angles, 4, reading.angles);
}

void State::ReadGestures(Reading& reading) const {
  reading.nunchukGesture[1] = Pulse(throwTimer) + Pulse(pullTimer);
  reading.nunchukGesture[2] = Flick(throwTimer) - Flick(pullTimer);
  reading.remoteGesture[1] = Pulse(springTimer);
  if (!Active(kShake)) return;
  const f32 shake = 2.5f * std::sin(2 * kPi * kShakesPerSecond * shakePhase);
  reading.remoteGesture[0] = shake;
  reading.nunchukGesture[0] = shake;
}

void State::AdvanceGestures(f32 step) {
  for (f32* timer : {&throwTimer, &pullTimer, &springTimer}) {
    if (*timer < 0) continue;
    *timer += step;
    // The pulse is the longest curve, so both parts of a flick are over by then.
    if (*timer >= kPulseSeconds) *timer = -1;
  }
  shakePhase = Active(kShake) ? shakePhase + step : 0;
}

Reading State::Read(f32 seconds) {
  Reading reading;
  // Leaves before the taps are cleared or any time passes.
  if (!focused) return reading;
  const f32 step = std::min(seconds, kLongestStep);
  ReadButtons(reading);
  Move(reading, step);
  ReadGestures(reading);
  if (step > 0) AdvanceGestures(step);
  std::copy_n(pointer, 2, reading.pointer);
  reading.pointerInside = pointerInside;
  // Only now, since every step above asks Active, which counts taps as held.
  std::memset(tapped, 0, sizeof tapped);
  std::memcpy(seen, down, sizeof seen);
  return reading;
}

}  // namespace KelvaneKeyboardMouse
