// The desktop's window system, as SDL opens it: always X11, since the WebGPU library draws into X11
// windows alone. On a Wayland desktop they are shown by XWayland. Main thread, unless a line says
// otherwise.
#pragma once

struct SDL_Window;

namespace platform {

// In place of SDL_InitSubSystem(SDL_INIT_VIDEO), and counted like it. False: SDL_GetError() says
// what the player can do. From then on a request that the window system refuses is a line on
// standard error; without this it would end the program.
bool StartVideo();

// SDL_ShowWindow, also where the window manager has just started: that may overhear the request,
// and SDL would wait for ever.
bool ShowWindow(SDL_Window* window);

// The player has closed the window, and nobody has taken the event yet. It stays where it is. Any
// thread, while no other waits for events: looking may take away what would wake it.
bool CloseRequestWaits(SDL_Window* window);

// It has ended before the program, as at the end of a session. Any thread.
bool WindowSystemEnded();

}  // namespace platform
