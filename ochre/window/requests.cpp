// What the host and the player ask of the window.
#include <SDL3/SDL.h>

#include <algorithm>

#include "ochre/core/interpolation_rate.h"
#include "ochre/window/window_state.h"

namespace ochre::window {
namespace {

void Warn(bool done, fmt::format_string<const char*> message) {
  // SDL_GetError tells of the latest failure, so the SDL call has to be the argument itself, with
  // no other in between.
  if (!done) Log.report(OCHRE_LOG_WARNING, message, SDL_GetError());
}

// kUnchanged is no failure: set_display_mode then neither warns nor asks for a resize.
enum class Change { kDone, kUnchanged, kFailed };

Change Applied(bool done) { return done ? Change::kDone : Change::kFailed; }

Change EnterWindowed(SDL_Window* window) {
  // Clearing the mode as well makes the next fullscreen borderless unless a mode is set again. If
  // the first call fails, the second isn't tried.
  return Applied(SDL_SetWindowFullscreen(window, false) &&
                 SDL_SetWindowFullscreenMode(window, nullptr));
}

Change EnterBorderless(SDL_Window* window) {
  // A mode that isn't null means exclusive. That is left first, so the switch to the desktop's
  // mode happens while the window isn't fullscreen.
  if (SDL_GetWindowFullscreenMode(window) != nullptr && !SDL_SetWindowFullscreen(window, false))
    return Change::kFailed;
  return Applied(SDL_SetWindowFullscreenMode(window, nullptr) &&
                 SDL_SetWindowFullscreen(window, true));
}

Change EnterExclusive(SDL_Window* window) {
  const SDL_DisplayID display = SDL_GetDisplayForWindow(window);
  const SDL_DisplayMode* desktop = SDL_GetDesktopDisplayMode(display);
  if (desktop == nullptr) return Change::kFailed;
  // Never below 60: with interpolation at 0 or 30 it asks for 60 Hz, at 144 for 144 Hz.
  const f32 rate = static_cast<f32>(std::max(60u, gx::detail::g_frameInterpolationFps.load()));
  SDL_DisplayMode closest{};
  if (!SDL_GetClosestFullscreenDisplayMode(display, desktop->w, desktop->h, rate, true, &closest)) {
    Log.report(OCHRE_LOG_WARNING, "No exclusive fullscreen mode near {:.0f} Hz is available: {}",
               rate, SDL_GetError());
    // The window stays as it was, and the reason is already in the log, so the caller needn't warn
    // again.
    return Change::kUnchanged;
  }
  const SDL_DisplayMode* current = SDL_GetWindowFullscreenMode(window);
  // Setting the same mode again would make the screen switch for nothing. This is the usual end
  // when the mode is requested anew and the rate hasn't changed.
  if (get_display_mode() == OCHRE_DISPLAY_EXCLUSIVE && current != nullptr &&
      current->w == closest.w && current->h == closest.h &&
      current->refresh_rate == closest.refresh_rate) {
    return Change::kUnchanged;
  }
  // Coming from borderless, the window leaves fullscreen first. From one exclusive mode to another
  // it goes directly.
  if (get_display_mode() != OCHRE_DISPLAY_EXCLUSIVE && get_fullscreen() &&
      !SDL_SetWindowFullscreen(window, false)) {
    return Change::kFailed;
  }
  if (!SDL_SetWindowFullscreenMode(window, &closest) || !SDL_SetWindowFullscreen(window, true))
    return Change::kFailed;
  Log.report(OCHRE_LOG_INFO, "Exclusive fullscreen requested at {}x{} {:.3f} Hz", closest.w,
             closest.h, closest.refresh_rate);
  return Change::kDone;
}

// Stores a wish; the render targets follow it at the next frame.
template <class T>
void StoreAndResize(std::atomic<T>& setting, T value) {
  // The value is stored before the request, so whoever handles the resize finds the new one.
  // Setting the same value again costs no resize.
  if (setting.exchange(value) != value) request_frame_buffer_resize();
}

}  // namespace

void set_title(const char* title) {
  Warn(SDL_SetWindowTitle(get_sdl_window(), title), "Failed to set window title: {}");
}

void set_fullscreen(bool fullscreen) {
  set_display_mode(fullscreen ? OCHRE_DISPLAY_BORDERLESS : OCHRE_DISPLAY_WINDOWED);
}

bool get_fullscreen() {
  // Asks SDL, while get_display_mode goes by g_state.fullscreen. The two can differ while a change
  // is under way.
  return (SDL_GetWindowFlags(get_sdl_window()) & SDL_WINDOW_FULLSCREEN) != 0;
}

OchreDisplayMode get_display_mode() {
  if (!g_state.fullscreen) return OCHRE_DISPLAY_WINDOWED;
  // SDL keeps no mode for a borderless window, so null tells it from an exclusive one.
  return SDL_GetWindowFullscreenMode(get_sdl_window()) == nullptr ? OCHRE_DISPLAY_BORDERLESS
                                                                  : OCHRE_DISPLAY_EXCLUSIVE;
}

void set_display_mode(OchreDisplayMode mode) {
  SDL_Window* window = get_sdl_window();
  if (window == nullptr) return;
  // Needed before the choice below, where whatever is neither windowed nor borderless ends up as
  // exclusive.
  if (mode > OCHRE_DISPLAY_EXCLUSIVE) {
    Log.report(OCHRE_LOG_WARNING, "Ignoring invalid display mode {}", static_cast<u32>(mode));
    return;
  }
  const bool fullscreen = mode != OCHRE_DISPLAY_WINDOWED;
  // Both sources must agree. If SDL and our own state differ, the change is made again rather than
  // skipped.
  const bool stands = mode == get_display_mode() && fullscreen == get_fullscreen();
  // The exclusive mode is looked at again: its refresh rate follows frame interpolation.
  if (stands && mode != OCHRE_DISPLAY_EXCLUSIVE) return;
  const Change change = mode == OCHRE_DISPLAY_WINDOWED     ? EnterWindowed(window)
                        : mode == OCHRE_DISPLAY_BORDERLESS ? EnterBorderless(window)
                                                           : EnterExclusive(window);
  if (change == Change::kFailed) {
    Log.report(OCHRE_LOG_WARNING, "Failed to change display mode: {}", SDL_GetError());
  }
  if (change != Change::kDone) return;
  // Set at once, without waiting for SDL's event, so that get_display_mode answers correctly right
  // after this call.
  g_state.fullscreen = fullscreen;
  g_state.nativeResizePending = true;
  // The event also wakes a poll_events that sleeps in a pause.
  Warn(push_resize_request(), "Failed to queue fullscreen resize event: {}");
}

void set_window_size(u32 width, u32 height) {
  // A maximised window doesn't take a new size, so it is restored first.
  Warn(SDL_RestoreWindow(get_sdl_window()), "Failed to un-maximize window: {}");
  Warn(SDL_SetWindowSize(get_sdl_window(), static_cast<int>(width), static_cast<int>(height)),
       "Failed to set window size: {}");
}

void set_window_position(u32 x, u32 y) {
  Warn(SDL_SetWindowPosition(get_sdl_window(), static_cast<int>(x), static_cast<int>(y)),
       "Failed to set window position: {}");
}

void center_window() {
  Warn(SDL_SetWindowPosition(get_sdl_window(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED),
       "Failed to center window: {}");
}

void set_background_input(bool enabled) {
  SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, enabled ? "1" : "0");
}

void request_frame_buffer_resize() {
  // Before there is a window the settings are merely stored; there is nothing yet to resize.
  if (get_sdl_window() == nullptr) return;
  g_state.nativeResizePending = true;
  Warn(push_resize_request(), "Failed to push SDL event for future resize: {}");
}

void set_frame_buffer_scale(f32 scale) {
  // Negative scales become 0, which frame_buffer_size takes as no scale at all.
  StoreAndResize(g_state.frameBufferScale, std::max(scale, 0.0f));
}
void set_frame_buffer_aspect_fit(bool fit) { StoreAndResize(g_state.aspectFit, fit); }
void set_force_aspect_16_9(bool force) { StoreAndResize(g_state.force169, force); }
// Unlike the three above, this one requests no resize.
void set_present_surface_fill(bool fill) { g_state.surfaceFill = fill; }

}  // namespace ochre::window
