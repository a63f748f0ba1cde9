/*
 * Turns the SDL events of one call into a list of OchreEvent records, closed by OCHRE_NONE.
 * poll_events empties the list, waits for one event while the window is paused, then drains SDL's
 * queue through Process, which filters, forwards and translates each event. The list and the last
 * reported pause state are globals without a lock, so all of this has to stay on one thread.
 */
#include "ochre/interface/events.h"

#include <SDL3/SDL.h>

#include <vector>

#include "ochre/core/log.h"
#include "ochre/input/input.h"
#include "ochre/overlay/imgui_overlay.h"
#include "ochre/window/window.h"

namespace ochre {
namespace {

constexpr Module Log{"ochre::window"};

// Main thread.
std::vector<OchreEvent> g_events;
bool g_lastPaused = false;

// The result refers into g_events, so use it before the next Append, which may move the storage.
OchreEvent& Append(OchreEventType type) {
  OchreEvent event{};
  event.type = type;
  return g_events.emplace_back(event);
}

void AppendWindowSize(OchreEventType type) {
  const OchreWindowSize size = window::get_window_size();
  Append(type).windowSize = size;
}

// Alt+Return changes the mode. All of that press belongs to the window, however long it lasts.
bool IsForWindow(const SDL_KeyboardEvent& key) {
  // Only a fresh press of Return sets this; its repeats and release follow that decision, even if
  // Alt is let go in between.
  static bool held = false;
  if (key.key != SDLK_RETURN) return false;
  const bool pressed = key.down && !key.repeat;
  if (pressed) held = (key.mod & SDL_KMOD_ALT) != 0;
  if (pressed && held) window::set_fullscreen(!window::get_fullscreen());
  return held;
}

void AppendSpecificRecord(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_QUIT: Append(OCHRE_EXIT); break;
    case SDL_EVENT_WINDOW_MOVED:
      Append(OCHRE_WINDOW_MOVED).windowPos = {event.window.data1, event.window.data2};
      break;
    case SDL_EVENT_WINDOW_RESIZED:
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
      if (window::is_resize_request(event)) AppendWindowSize(OCHRE_WINDOW_RESIZED);
      break;
  }
}

// For one SDL event the host sees: what it means, a change of the pause, then the event itself.
void Process(const SDL_Event& event) {
  const bool isKey = event.type == SDL_EVENT_KEY_DOWN || event.type == SDL_EVENT_KEY_UP;
  // A swallowed key reaches neither the overlay nor the host.
  if (isKey && IsForWindow(event.key)) return;
  imgui::process_event(event);
  AppendSpecificRecord(event);
  const bool paused = window::is_paused();
  // Compared with the last reported state, so the two records strictly alternate, beginning with
  // OCHRE_PAUSED.
  if (paused != g_lastPaused) {
    g_lastPaused = paused;
    Append(paused ? OCHRE_PAUSED : OCHRE_UNPAUSED);
  }
  Append(OCHRE_SDL_EVENT).sdl = event;
}

}  // namespace

const OchreEvent* poll_events() {
  g_events.clear();
  // The wheel arrives as events, not as a state, so a call without one has to leave zero behind.
  input::set_mouse_scroll(0, 0);
  const window::TakingEvents taking;
  SDL_Event event;
  // Without a window nothing would ever end the wait.
  if (window::get_sdl_window() != nullptr && window::is_paused()) {
    // One event ends the wait, even if the window is still paused; the loop below takes whatever
    // else is queued.
    if (SDL_WaitEvent(&event)) {
      Process(event);
    } else {
      Log.report(OCHRE_LOG_WARNING, "SDL_WaitEvent failed: {}", SDL_GetError());
    }
  }
  while (SDL_PollEvent(&event)) Process(event);
  Append(OCHRE_NONE);
  return g_events.data();
}

}  // namespace ochre
