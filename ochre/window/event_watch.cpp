// What the window itself learns from SDL's events.
#include <SDL3/SDL.h>

#include "ochre/core/config.h"
#include "ochre/window/window_state.h"
#include "platform/window_system.h"

namespace ochre::window {
namespace {

u32 g_resizeRequest = 0;  // SDL's number for our event

// Runs on whatever thread SDL raises the event on.
bool SDLCALL WatchEvents(void*, SDL_Event* event) {
  switch (event->type) {
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      g_state.nativeSize =
          u64{static_cast<u32>(event->window.data1)} << 32 | static_cast<u32>(event->window.data2);
      [[fallthrough]];
    case SDL_EVENT_WINDOW_RESIZED:
    case SDL_EVENT_WINDOW_DISPLAY_SCALE_CHANGED: g_state.nativeResizePending = true; break;
    case SDL_EVENT_WINDOW_ENTER_FULLSCREEN: g_state.fullscreen = true; break;
    case SDL_EVENT_WINDOW_LEAVE_FULLSCREEN: g_state.fullscreen = false; break;
    default: break;
  }
  return true;
}

}  // namespace

bool initialize_event_watch() {
  g_resizeRequest = SDL_RegisterEvents(1);
  if (SDL_AddEventWatch(WatchEvents, nullptr)) return true;
  Log.report(OCHRE_LOG_ERROR, "Error adding SDL event watch: {}", SDL_GetError());
  return false;
}

bool is_paused() {
  SDL_Window* window = get_sdl_window();
  if (window == nullptr || !g_state.surfaceReady) return true;
  const SDL_WindowFlags flags = SDL_GetWindowFlags(window);
  // X11 hides a minimised window, but newer SDL no longer says so.
  if ((flags & (SDL_WINDOW_HIDDEN | SDL_WINDOW_MINIMIZED)) != 0) return true;
  const bool focused = (flags & SDL_WINDOW_INPUT_FOCUS) != 0;
  // A window that never had focus runs: it may have been opened behind others.
  if (!g_state.gotFocus) {
    g_state.gotFocus = focused;
    return false;
  }
  return g_config.pauseOnFocusLost && !focused;
}

TakingEvents::TakingEvents() { g_state.eventMutex.lock(); }
TakingEvents::~TakingEvents() {
  g_state.eventsTaken = SDL_GetTicks();
  g_state.eventMutex.unlock();
}

bool close_request_ignored() {
  // Held: the main thread takes events right now, or waits for one.
  const std::unique_lock lock(g_state.eventMutex, std::try_to_lock);
  constexpr u64 kSilentMilliseconds = 1000;
  if (!lock || SDL_GetTicks() - g_state.eventsTaken < kSilentMilliseconds) return false;
  SDL_Window* const window = get_sdl_window();
  return window != nullptr && platform::CloseRequestWaits(window);
}

void pump_events() {
  SDL_SyncWindow(get_sdl_window());
  SDL_PumpEvents();
}

bool push_resize_request() {
  SDL_Event request{};
  request.type = g_resizeRequest;
  return g_resizeRequest != 0 && SDL_PushEvent(&request);
}

bool is_resize_request(const SDL_Event& event) {
  return g_resizeRequest != 0 && event.type == g_resizeRequest;
}

void shutdown() {
  SDL_RemoveEventWatch(WatchEvents, nullptr);
  destroy_window();
  if (!SDL_EnableScreenSaver()) {
    Log.report(OCHRE_LOG_WARNING, "Error enabling screensaver: {}", SDL_GetError());
  }
  g_resizeRequest = 0;
  g_state.gotFocus = false;
  SDL_Quit();
}

}  // namespace ochre::window
