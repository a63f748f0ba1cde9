// The settings shown over the running game.
#pragma once

struct OchreWindowSize;

namespace settings_overlay {

// Applies the stored settings, once the renderer is up. Main thread.
void InitializeRuntimeSettings();
// Sets the overlay's fonts and style up. The renderer calls it when its drawing context exists.
void ImGuiInit(const OchreWindowSize* size);

}  // namespace settings_overlay
