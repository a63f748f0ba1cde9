// How the virtual remote moves with time, without any window.
#include "input/virtual_remote.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

using namespace KelvaneKeyboardMouse;

// Drives the virtual remote by hand: Set presses and releases codes, and Read moves time on by the
// seconds it is given and returns what the game would see. No clock is involved, so the expected
// numbers can be worked out exactly from rates and times. Each test begins with a State of its own
// that has the focus, as without it readings show a remote at rest.
constexpr f32 kFrame = 1.0f / 60;
constexpr f32 kQuarterTurn = std::numbers::pi_v<f32> / 2;

State Focused() {
  State state;
  state.focused = 1;
  return state;
}

// Leaves the codes pressed and returns the last reading. The half frame in the condition absorbs
// rounding in the sum, so that one second is 60 readings and not 61.
Reading Hold(State& state, std::initializer_list<u32> codes, f32 seconds) {
  for (const u32 code : codes) state.Set(code, true);
  Reading reading;
  for (f32 t = 0; t < seconds - kFrame / 2; t += kFrame) reading = state.Read(kFrame);
  return reading;
}

struct Movement {
  const char* what;
  std::initializer_list<u32> held;
  f32 seconds;
  f32 distance;
  // Angles left out of a row are 0, so each row also checks that the others stay still.
  f32 angles[4];
};

TEST(VirtualRemote, MovesWhileKeysAreHeld) {
  // The distance starts at 1 and changes by 1.5 a second: a second of pushing would reach -0.5 but
  // stops at 0.25, and three of pulling would reach 5.5 but stop at 2.5.
  const Movement rows[] = {
      {"pushed to its nearest place", {kPush}, 1, 0.25f, {}},
      {"pushed slowly", {kPush, kSlow}, 1, 1 - 1.5f * 0.35f, {}},
      {"pulled to its farthest place", {kPull}, 3, 2.5f, {}},
      {"pushed and pulled", {kPush, kPull}, 1, 1, {}},
      {"twisted", {kTwistLeft}, 0.25f, 1, {kQuarterTurn}},
      {"not twisted farther", {kTwistLeft}, 1, 1, {kQuarterTurn}},
      {"all turned the other way",
       {kTwistRight, kTiltDown, kNunchukTwistRight, kNunchukTiltDown},
       1,
       1,
       {-kQuarterTurn, -kQuarterTurn, -kQuarterTurn, -kQuarterTurn}},
  };
  for (const Movement& row : rows) {
    State state = Focused();
    const Reading reading = Hold(state, row.held, row.seconds);
    EXPECT_NEAR(reading.distance, row.distance, 1e-4) << row.what;
    for (int i = 0; i < 4; ++i)
      EXPECT_NEAR(reading.angles[i], row.angles[i], 1e-4) << row.what << i;
    for (const u32 code : row.held) state.Set(code, false);
    // Once the keys are up, the angles are back at 0 within a quarter of a second.
    for (const f32 angle : Hold(state, {}, 0.25f).angles) EXPECT_NEAR(angle, 0, 1e-4) << row.what;
  }
}

TEST(VirtualRemote, LongPausesCountAsATenthOfASecond) {
  State state = Focused();
  state.Set(kPush, true);
  // Five seconds count as 0.1, so the distance is 1 - 1.5 * 0.1 = 0.85.
  const Reading reading = state.Read(5);
  EXPECT_NEAR(reading.distance, 0.85f, 1e-5);
  EXPECT_NEAR(reading.distanceDelta, -0.15f, 1e-5);
}

TEST(VirtualRemote, ATapShowsInExactlyOneReading) {
  State state = Focused();
  state.Set(kA, true);
  state.Set(kA, false);
  EXPECT_EQ(state.Read(kFrame).buttons, 0x0800u);
  EXPECT_EQ(state.Read(kFrame).buttons, 0u);
  // One that a reading has seen ends when the key goes up.
  state.Set(kA, true);
  state.Read(kFrame);
  state.Set(kA, false);
  EXPECT_EQ(state.Read(kFrame).buttons, 0u);
}

TEST(VirtualRemote, StickStaysOnTheUnitDisc) {
  State state = Focused();
  const Reading reading = Hold(state, {kStickUp, kStickLeft}, kFrame);
  // Both directions at once would have a length of 1.414; scaled back to 1, each is 0.70711.
  EXPECT_NEAR(reading.stick[0], -0.70711f, 1e-4);
  EXPECT_NEAR(reading.stick[1], 0.70711f, 1e-4);
}

// A gesture goes on after its key, and comes once for each press.
TEST(VirtualRemote, GesturesTakeTheirTime) {
  struct Row {
    u32 code;
    f32 remoteUp, nunchukUp, nunchukForward;  // after 0.08 s
  };
  // Half a sine wave of 0.32 s with its top at 6. At 0.08 s it is 6 * sin(45°) = 4.24.
  const f32 pulse = 6 * std::sin(0.08f * std::numbers::pi_v<f32> / 0.32f);
  for (const Row& row :
       {Row{kThrow, 0, pulse, 0.3f}, Row{kPullBack, 0, pulse, -0.3f}, Row{kSpring, pulse, 0, 0}}) {
    State state = Focused();
    state.Set(row.code, true);
    state.Read(0.08f);
    state.Set(row.code, false);
    const Reading reading = state.Read(kFrame);
    EXPECT_NEAR(reading.remoteGesture[1], row.remoteUp, 1e-4) << row.code;
    EXPECT_NEAR(reading.nunchukGesture[1], row.nunchukUp, 1e-4) << row.code;
    EXPECT_NEAR(reading.nunchukGesture[2], row.nunchukForward, 1e-4) << row.code;
    // Together with the readings before, this is about 0.4 s, past the end of the gesture.
    Hold(state, {}, 0.3f);
    const Reading later = state.Read(kFrame);
    EXPECT_EQ(later.remoteGesture[1], 0) << row.code;
    EXPECT_EQ(later.nunchukGesture[1], 0) << row.code;
  }
  State state = Focused();
  state.Set(kShake, true);
  state.Read(1.0f / 28);  // to the top of the first swing
  const Reading reading = state.Read(kFrame);
  EXPECT_NEAR(reading.remoteGesture[0], 2.5f, 1e-3);
  EXPECT_NEAR(reading.nunchukGesture[0], 2.5f, 1e-3);
}

TEST(VirtualRemote, RestsWithoutFocus) {
  State state = Focused();
  Hold(state, {kA, kTwistLeft, kThrow, kPush}, 0.1f);
  state.pointerInside = 1;
  state.LoseFocus();
  const Reading without = state.Read(kFrame);
  EXPECT_EQ(without.buttons, 0u);
  // The reading rests at 1 although the state keeps its 0.85, which comes back with the focus
  // below.
  EXPECT_EQ(without.distance, 1);
  EXPECT_EQ(without.pointerInside, 0);
  state.focused = 1;
  const Reading after = state.Read(kFrame);
  EXPECT_EQ(after.buttons, 0u);
  EXPECT_EQ(after.angles[0], 0);
  EXPECT_EQ(after.nunchukGesture[1], 0);
  EXPECT_NEAR(after.distance, 0.85f, 1e-4);  // stays
}

}  // namespace
