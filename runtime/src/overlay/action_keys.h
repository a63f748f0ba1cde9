// The table of the virtual remote's keys: a click on a cell waits for the key that goes there.
// Main thread.
#pragma once

namespace settings_overlay {

void DrawActionKeys();

// Key presses are a cell's: one waits, or a press has just ended that.
bool ActionCaptureTakesKeys();
// At the end of every drawing pass: a cell that can't be seen doesn't wait.
void EndHiddenActionCapture();

}  // namespace settings_overlay
