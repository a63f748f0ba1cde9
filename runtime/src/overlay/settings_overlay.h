// The settings shown over the running game.
#pragma once

struct OchreEvent;
struct OchreWindowSize;

namespace settings_overlay {

// Applies the stored settings, once the renderer is up. Main thread.
void InitializeRuntimeSettings();
// Sets the overlay's fonts and style up. The renderer calls it when its drawing context exists.
void ImGuiInit(const OchreWindowSize* size);

// ---- For frame presentation, on the main thread
// Into the open renderer frame, once before each presented one ends.
void Draw();
void AdvancePresentedFrame();  // counts it
// A list that ends with an empty event.
void HandleEvents(const OchreEvent* events);
// Lights off, motors still: the process is about to end.
void ReleaseControllers();

}  // namespace settings_overlay
