// One remote with its extension at one moment, whatever it comes from.
#pragma once

#include "platform/types.h"

namespace WiiRemoteInput {

enum class Kind : u8 { None, WiiRemote, WiiRemoteNunchuk, WiiRemoteClassic, WiiUPro };

const char* KindLabel(Kind kind);

// The console's bits of KpadSample::hold.
enum RemoteButton : u32 {
  kLeft = 0x0001,
  kRight = 0x0002,
  kDown = 0x0004,
  kUp = 0x0008,
  kPlus = 0x0010,
  kTwo = 0x0100,
  kOne = 0x0200,
  kB = 0x0400,
  kA = 0x0800,
  kMinus = 0x1000,
  kZ = 0x2000,  // on the Nunchuk
  kC = 0x4000,
  kHome = 0x8000,
};

// Accelerations are in g: lying flat with its buttons up, a remote reads (0, -1, 0). Sticks go from
// -1 to 1, right and up positive.
struct KpadSample {
  u32 hold;
  f32 acc[3];
  bool nunchukPresent;
  f32 nunchukStick[2];
  f32 nunchukAcc[3];
  bool classicPresent;
  u32 classicHold;
  f32 classicLeftStick[2];
  f32 classicRightStick[2];
  s16 classicRaw[4];  // both sticks as the console reads them, -512..511
  u8 classicTriggerL;
  u8 classicTriggerR;
  bool pointerValid;
  f32 irDots[4];  // x and y of two dots, in the sensor's 1024 x 768 pixels
};

}  // namespace WiiRemoteInput
