// Tells the player over the picture whether the mouse turns the view, and which key switches that.
// Main thread.
#pragma once

namespace settings_overlay {

bool HasMouseLookHint();   // or one that fades
void DrawMouseLookHint();  // once in each drawing pass
// Shows it now, whatever the game does: its place is being chosen.
void PreviewMouseLookHint();

}  // namespace settings_overlay
