// What the player, or the autopilot, wants in this frame.
#pragma once

#include "guest.h"
#include "vector.h"

struct Controls {
  f32 right = 0, ahead = 0;  // -1..1
  bool hop = false, dash = false, call = false, pause = false, walk = false;
  bool pointing = false;
  f32 pointerX = 0, pointerY = 0;  // -1..1, right and down, when pointing
  bool held = true;                // false: as if the remote lay on the table
};

// One sample of the remote. Nothing is pressed when there is no new one.
Controls ReadRemote(CpuContext* c);
// Rolls towards the nearest firefly and leads the others on.
Controls PlayByItself();
