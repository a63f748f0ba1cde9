// The controllers of the four ports: who plays there, and which control presses which button.
// Main thread, inside the settings bar's menu.
#pragma once

namespace settings_overlay {

void DrawControllerSettings();
// In each pass, after the windows: the text that was being written when the menu closed counts.
void EndHiddenExpression();

// Whether the game hears gamepads and real remotes, and what stands behind the settings that are
// for nothing else: empty when it does.
bool GameHearsPads();
const char* WhetherHeard();

// ---- Its parts with a file of their own

// The console's own remotes: connecting, checking and calibrating the port's one.
void DrawWiiRemoteSettings(int port);
// The port's expressions: one line of text for each of the pad's controls.
void DrawExpressionSettings(int port);

}  // namespace settings_overlay
