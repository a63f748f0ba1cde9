// The virtual remote's newest sample, for displays. Any thread.
#pragma once

#include "platform/types.h"

namespace KelvaneRemoteDebug {

struct Snapshot {
  u8 keyboardMouse;  // mode of play
  u32 buttons;
  f32 remoteAcc[3];
  f32 nunchukAcc[3];
  f32 stick[2];
  f32 roll;
  f32 horizon[2];  // cosine and sine of the roll
  u8 pointerValid;
  f32 pointer[2];
  f32 distance;
  u8 irValid;
  f32 irDots[4];
  u8 lookActive;
  f32 lookFactor;
  f32 lookPitch;
  f32 lookSpeed;
};

// False: keyboard and mouse don't play, or the game hasn't read the remote yet.
bool Read(Snapshot& out);
void Publish(const Snapshot& snapshot);

}  // namespace KelvaneRemoteDebug
