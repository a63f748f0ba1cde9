// From SDL's events to the host's list.
#include <SDL3/SDL.h>

#include <vector>

#include "ochre/core/config.h"
#include "ochre/input/input.h"
#include "ochre/overlay/imgui_overlay.h"
#include "ochre/window/window_state.h"

namespace ochre::window {
namespace {

// Refilled by each poll_events, which hands out a pointer into it: the host's list is good until
// the next call.
std::vector<OchreEvent> g_events;
u32 g_customEvents = 0;  // the first of SDL's types that are ours

// Runs on whatever thread SDL raises the event on.
bool SDLCALL WatchEvents(void*, SDL_Event* event) {
  switch (event->type) {
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      // Width in the upper half, height in the lower. The casts to u32 keep a sign from spreading
      // into the other half.
      g_state.nativeSize =
          u64{static_cast<u32>(event->window.data1)} << 32 | static_cast<u32>(event->window.data2);
      [[fallthrough]];
    case SDL_EVENT_WINDOW_RESIZED:
    case SDL_EVENT_WINDOW_DISPLAY_SCALE_CHANGED: g_state.nativeResizePending = true; break;
    default: break;
  }
  return true;
}

// The reference is good until the next Append, which may move the vector. Callers fill in their
// field at once.
OchreEvent& Append(OchreEventType type) {
  OchreEvent event{};
  event.type = type;
  return g_events.emplace_back(event);
}

void AppendWindowSize(OchreEventType type) {
  const OchreWindowSize size = get_window_size();
  Append(type).windowSize = size;
}

void ToggleFullscreen() {
  // Exclusive fullscreen counts as fullscreen here, so it goes to windowed, and the next press
  // leads to borderless.
  set_display_mode(get_fullscreen() ? OCHRE_DISPLAY_WINDOWED : OCHRE_DISPLAY_BORDERLESS);
  g_state.nativeResizePending = true;
}

// Alt+Return changes the mode. All of that press belongs to the window, however long it lasts.
bool IsForWindow(const SDL_KeyboardEvent& key) {
  static bool held = false;
  if (key.key != SDLK_RETURN) return false;
  const bool pressed = key.down && !key.repeat;
  // Decided at the first press and kept for its repeats and its release. Alt may be let go first
  // and the release of Return is still the window's; Alt pressed after Return changes nothing.
  if (pressed) held = (key.mod & SDL_KMOD_ALT) != 0;
  if (pressed && held) ToggleFullscreen();
  return held;
}

void AppendSpecificRecord(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_QUIT: Append(OCHRE_EXIT); break;
    case SDL_EVENT_WINDOW_MOVED:
      Append(OCHRE_WINDOW_MOVED).windowPos = {event.window.data1, event.window.data2};
      break;
    case SDL_EVENT_WINDOW_RESIZED:
    // SDL gives these two in different units, window coordinates and pixels. The record therefore
    // takes its sizes from get_window_size, not from the event.
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED: AppendWindowSize(OCHRE_WINDOW_RESIZED); break;
    case SDL_EVENT_WINDOW_DISPLAY_SCALE_CHANGED:
      AppendWindowSize(OCHRE_DISPLAY_SCALE_CHANGED);
      break;
    case SDL_EVENT_MOUSE_WHEEL: input::set_mouse_scroll(event.wheel.x, event.wheel.y); break;
    case SDL_EVENT_GAMEPAD_ADDED:
      Append(OCHRE_CONTROLLER_ADDED).controller =
          static_cast<u32>(input::add_controller(event.gdevice.which));
      break;
    case SDL_EVENT_GAMEPAD_REMOVED:
      input::remove_controller(event.gdevice.which);
      Append(OCHRE_CONTROLLER_REMOVED).controller = event.gdevice.which;
      break;
    case SDL_EVENT_GAMEPAD_REMAPPED:
      if (input::refresh_controller(event.gdevice.which)) {
        Append(OCHRE_CONTROLLER_ADDED).controller = event.gdevice.which;
      }
      break;
    default:
      // The number is known only at run time, so it can't be a case. Without the test for 0, a
      // failed registration would compare against a bare enum value.
      if (g_customEvents != 0 &&
          event.type == g_customEvents + static_cast<u32>(CustomEvent::kResize)) {
        AppendWindowSize(OCHRE_WINDOW_RESIZED);
      }
      break;
  }
}

// For one SDL event the host sees: what it means, a change of the pause, then the event itself.
void Process(const SDL_Event& event) {
  const bool isKey = event.type == SDL_EVENT_KEY_DOWN || event.type == SDL_EVENT_KEY_UP;
  if (isKey && IsForWindow(event.key)) return;
  imgui::process_event(event);
  AppendSpecificRecord(event);
  // Asked after each event, since any may have changed focus or visibility. The host gets a record
  // only when the answer differs from the last one.
  const bool paused = is_paused();
  if (paused != g_state.lastPaused) {
    g_state.lastPaused = paused;
    Append(paused ? OCHRE_PAUSED : OCHRE_UNPAUSED);
  }
  Append(OCHRE_SDL_EVENT).sdl = event;
}

}  // namespace

bool initialize_event_watch() {
  // Two numbers in a row, to which the values of CustomEvent are added. SDL returns 0 when it has
  // none left, and the rest of the code takes 0 as not registered.
  g_customEvents = SDL_RegisterEvents(2);
  if (SDL_AddEventWatch(WatchEvents, nullptr)) return true;
  Log.report(OCHRE_LOG_ERROR, "Error adding SDL event watch: {}", SDL_GetError());
  return false;
}

bool is_paused() {
  SDL_Window* window = get_sdl_window();
  if (window == nullptr || !g_state.surfaceReady) return true;
  const SDL_WindowFlags flags = SDL_GetWindowFlags(window);
  if ((flags & SDL_WINDOW_HIDDEN) != 0) return true;
  const bool focused = (flags & SDL_WINDOW_INPUT_FOCUS) != 0;
  // A window that never had focus runs: it may have been opened behind others.
  if (!g_state.gotFocus) {
    // Asking changes state: the first focus seen is noted here, and from the next call on the loss
    // of focus can pause.
    g_state.gotFocus = focused;
    return false;
  }
  // A minimised window pauses only if the player wants a pause without focus; a hidden one has
  // paused above in any case.
  return g_config.pauseOnFocusLost && (!focused || (flags & SDL_WINDOW_MINIMIZED) != 0);
}

const OchreEvent* poll_events() {
  g_events.clear();
  input::set_mouse_scroll(0, 0);
  SDL_Event event;
  // While paused the thread sleeps until an event comes, instead of spinning. Whatever ends a
  // pause must therefore raise an event, or this goes on waiting.
  if (is_paused()) {
    if (SDL_WaitEvent(&event)) {
      Process(event);
    } else {
      Log.report(OCHRE_LOG_WARNING, "SDL_WaitEvent failed: {}", SDL_GetError());
    }
  }
  while (SDL_PollEvent(&event)) Process(event);
  // Marks the end: the host gets no count, and the list is never empty.
  Append(OCHRE_NONE);
  return g_events.data();
}

void pump_events() {
  // Waits for window changes still under way, so that their events are there to be pumped. The
  // events stay queued for poll_events, but the watch has already seen them.
  SDL_SyncWindow(get_sdl_window());
  SDL_PumpEvents();
}

bool push_custom_event(CustomEvent event) {
  SDL_Event record{};
  record.type = g_customEvents + static_cast<u32>(event);
  return g_customEvents != 0 && SDL_PushEvent(&record);
}

void shutdown() {
  // First, so that destroying the window doesn't call back into the state being cleared.
  SDL_RemoveEventWatch(WatchEvents, nullptr);
  destroy_window();
  if (!SDL_EnableScreenSaver()) {
    Log.report(OCHRE_LOG_WARNING, "Error enabling screensaver: {}", SDL_GetError());
  }
  g_events.clear();
  g_customEvents = 0;
  g_state.gotFocus = false;
  g_state.lastPaused = false;
  SDL_Quit();
}

}  // namespace ochre::window
