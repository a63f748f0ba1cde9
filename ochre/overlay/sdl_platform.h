// Feeds ImGui with SDL's events and the rest of the desktop: clipboard, cursors, text input.
// Main thread.
#pragma once

#include <SDL3/SDL_events.h>

struct SDL_Window;

namespace ochre::imgui {

void StartPlatform(SDL_Window* window);
void StopPlatform();
void FeedEvent(const SDL_Event& event);
// Before every ImGui frame: time, text input, cursor, gamepad.
void BeginPlatformFrame();

}  // namespace ochre::imgui
