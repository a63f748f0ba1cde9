// Decides who gets the keyboard, the mouse and the controllers: the game, or the overlay's windows.
// Main thread.
#pragma once

namespace settings_overlay {

// Any window is open that wants input.
bool TakesInput();

// After every change of the windows, and once in each drawing pass.
void ApplyInputBlock();

// The game keeps the input for one more frame, though a window is open. The key that opens the quit
// prompt is by default also the game's pause key: the game then pauses behind the prompt.
void LetGameSeeThisKey();

}  // namespace settings_overlay
