// What keyboard and mouse tell the game as a remote with its Nunchuk, F6. Main thread.
#pragma once

namespace settings_overlay {

// Nothing while the panel is closed, or keyboard and mouse don't play.
void DrawRemoteMotionPanel();

}  // namespace settings_overlay
