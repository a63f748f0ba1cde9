// The system's mouse cursor over the game: hidden while playing, there while a window needs it.
// Main thread.
#pragma once

namespace settings_overlay {

void NoteMouseActivity();
void HideOrShowCursor();  // once in each drawing pass

}  // namespace settings_overlay
