// Keyboard and mouse as the window reports them. Main thread.
#pragma once

union SDL_Event;

void KelvaneKeyboardMouseHandleEvent(const SDL_Event& event);

namespace KelvaneMouseLook {

// Catches the cursor while the mouse turns the view, and lets it go otherwise. Before each list of
// window events.
void ServiceHost();

}  // namespace KelvaneMouseLook
