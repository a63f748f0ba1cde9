// The short menu over the picture, F10. Main thread.
#pragma once

namespace settings_overlay {

void DrawSettingsBar();

}  // namespace settings_overlay
