// The remote with its Nunchuk that keyboard and mouse stand for.
//
// Window events set the state; each of the game's reads condenses it into a Reading and lets time
// pass for everything that moves by itself: tilts, distance, flicks and shakes.
//
// Threads: the main thread. kelvaneInputMutex guards the state, the keys and the bindings; hold it
// around Read.
#pragma once

#include <mutex>

#include "platform/types.h"

namespace KelvaneKeyboardMouse {

// What keys can do. The numbers index State's arrays.
enum ActionCode : u32 {
  kStickUp = 0,
  kStickLeft = 1,
  kStickDown = 2,
  kStickRight = 3,
  kFirstButton = 4,  // 4 to 16: the remote's buttons
  kDpadUp = 4,
  kDpadDown = 5,
  kDpadLeft = 6,
  kDpadRight = 7,
  kA = 8,
  kB = 9,
  kZ = 10,
  kC = 11,
  kPlus = 12,
  kMinus = 13,
  kOne = 14,
  kTwo = 15,
  kHome = 16,
  kLastButton = 16,
  kPush = 19,
  kPull = 20,
  kTwistLeft = 21,
  kTwistRight = 22,
  kThrow = 23,
  kPullBack = 24,
  kShake = 25,
  kSpring = 26,
  kSlow = 27,
  kTiltUp = 28,
  kTiltDown = 29,
  kNunchukTwistLeft = 30,
  kNunchukTwistRight = 31,
  kNunchukTiltUp = 32,
  kNunchukTiltDown = 33,
  kMouseLookToggle = 34,  // acts at once, not in a Reading
  kActionCodes = 35,
};

// What one read of the game sees. A default Reading is a remote at rest that points nowhere.
struct Reading {
  u32 buttons = 0;         // WiiRemoteInput::RemoteButton
  f32 stick[2] = {};       // right and up positive, at most 1 long
  f32 pointer[2] = {};     // -1..1, right and down positive
  f32 depthDirection = 0;  // 1: being pushed forward, -1: pulled back
  f32 distance = 1;        // from the screen
  f32 distanceDelta = 0;
  f32 angles[4] = {};         // radians: remote roll and pitch, Nunchuk roll and pitch
  f32 remoteGesture[3] = {};  // added acceleration in g
  f32 nunchukGesture[3] = {};
  u8 pointerInside = 0;
};

struct State {
  u8 down[kActionCodes] = {};
  u8 tapped[kActionCodes] = {};  // pressed and released between two reads
  u8 seen[kActionCodes] = {};    // down at the last read
  u8 focused = 0;
  u8 pointerInside = 0;
  f32 pointer[2] = {};
  f32 distance = 1;
  f32 angles[4] = {};
  // Seconds since the flick began; -1: none.
  f32 throwTimer = -1;
  f32 pullTimer = -1;
  f32 springTimer = -1;
  f32 shakePhase = 0;

  // The remote now, after `seconds` more. At rest, and unchanged, while the window has no focus.
  Reading Read(f32 seconds);
  // Lets go of everything; distance and pointer stay.
  void LoseFocus();
  // Takes the new state of one action.
  void Set(u32 code, bool pressed);

 private:
  bool Active(u32 code) const { return (down[code] | tapped[code]) != 0; }
  f32 Axis(u32 positive, u32 negative) const;
  void ReadButtons(Reading& reading) const;
  void Move(Reading& reading, f32 step);
  void ReadGestures(Reading& reading) const;
  void AdvanceGestures(f32 step);
};

}  // namespace KelvaneKeyboardMouse

extern std::mutex kelvaneInputMutex;
extern KelvaneKeyboardMouse::State kelvaneKeyboardMouse;  // under kelvaneInputMutex
