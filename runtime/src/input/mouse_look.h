// The mouse turns the player's view.
//
// While the game lets the player look around freely, the cursor is caught and the mouse's
// movements go straight into the game's turning and looking up and down; the remote's pointer then
// rests in the middle. The game's own functions open and close the gate, through the hooks of
// input_hooks.h; when those stop coming, the cursor is free again after a quarter of a second.
//
// Threads: the main thread; the settings and the questions from any.
#pragma once

#include "platform/types.h"

namespace KelvaneMouseLook {

// ---- Settings, from [kelvane] of Config.toml

bool Enabled();
void SetEnabled(bool enabled);  // also in the file; main thread
f32 SensitivityDegPerPixel();   // 0.02 to 1
f32 Smoothing();                // 0: none, to 0.9

// The player's key: switches mouse look.
void Toggle();

// ---- From the window. Windows are SDL's ids.

void NoteWindow(u32 window);
void NoteFocus(bool focused);
// Catches the cursor or lets it go. Before each list of window events.
void ServiceHost();
// The mouse moved by so many units while the cursor was caught.
void AddMotion(f32 x, f32 y);
// What has arrived by now takes part in the game's next step. With each new sample of the remote.
void SampleCursor();

// ---- State

bool Capturing();  // the cursor is caught
bool Active();     // the game takes the mouse's movements
bool Eligible();   // it would, if mouse look were on
s64 LastToggleNs();
s64 NowNanoseconds();

struct LookSnapshot {
  bool active;
  bool capturing;
  f32 factor;  // last turn input
  f32 pitch;   // radians
  f32 speed;   // the game's turn speed
};
LookSnapshot Snapshot();

}  // namespace KelvaneMouseLook
