// Waits for the player's next input and binds it.
//
// A press counts only after the input was seen released, a stick only after it was near its centre.
// Ten seconds without an input clear the binding. Main thread.
#pragma once

#include <string>

#include "platform/types.h"

namespace settings_overlay {

enum class RebindKind {
  KeyboardButton = 0,    // a port's key for a pad button; target: its bit
  KeyboardAxis = 1,      // the same for a direction of a stick or a trigger; target: PadAxis
  ControllerButton = 2,  // a gamepad's control for a pad button
  MuteShortcut = 3,      // a key, without mouse buttons
};

// Replaces a capture that runs. The port is g_controllerPort's. `alternate`: the second control.
void BeginRebind(RebindKind kind, u16 target, const char* label, bool alternate = false);
bool RebindActive();
// Key presses are the capture's: it runs, or one of them has just ended it.
bool RebindTakesKeys();

// Ends the capture with a code: an SDL scancode, -2 to -6 for mouse buttons and -1 for none; or a
// gamepad's native code.
void CompleteRebind(u32 code);
// Without a binding.
void ClearRebind();
bool ClearsRebind(u32 scancode);  // Delete and Backspace do

// The prompt, in the window whose controls can start a capture. Polls the inputs, too.
void DrawRebindPrompt();
// After the windows were drawn: a capture whose prompt isn't shown any more is over.
void EndHiddenRebind();

// A line that shows a key or mouse button and starts its capture.
void DrawKeyBinding(const char* label, s32 code, RebindKind kind, u16 target);

// The port that the controller panel edits, 0 to 3.
inline int g_controllerPort = 0;

}  // namespace settings_overlay
