// The one application window: its events, its modes, and how large the game is drawn for it.
//
// Main thread, except where a line says otherwise.
#pragma once

#include <optional>

#include "ochre.h"

struct SDL_Renderer;

namespace ochre::window {

// ---- Life ----

bool initialize();
bool initialize_event_watch();
bool create_window(OchreBackend backend);  // hidden
bool create_renderer();                    // for the Null back end only
void show_window();
void destroy_window();
void shutdown();

// ---- Every frame ----

void pump_events();
bool is_paused();
// Around taking events.
struct TakingEvents {
  TakingEvents();
  ~TakingEvents();
};
// The window's size when it, or the size of the game's frame buffer, changed since the last call:
// the render targets must follow.
std::optional<OchreWindowSize> take_new_size();

// ---- Any thread ----

bool is_presentable();
bool native_resize_pending();
bool native_window_size_matches(u32 width, u32 height);
// Threads that do not pump events get the size last seen by the main thread.
OchreWindowSize get_window_size();
bool get_present_aspect_ratio(f32& aspect);
// The player has closed the window, but the main thread has taken no events for a second.
bool close_request_ignored();

SDL_Window* get_sdl_window();
SDL_Renderer* get_sdl_renderer();
void set_surface_ready(bool ready);

// ---- Requests ----

void set_title(const char* title);
void set_fullscreen(bool fullscreen);
bool get_fullscreen();
void set_display_mode(OchreDisplayMode mode);
OchreDisplayMode get_display_mode();
void set_window_size(u32 width, u32 height);
void set_window_position(u32 x, u32 y);
void center_window();
void set_background_input(bool enabled);

// These change how large the game is drawn; the targets follow at the next frame.
void request_frame_buffer_resize();
void set_frame_buffer_scale(f32 scale);
void set_frame_buffer_aspect_fit(bool fit);
void set_force_aspect_16_9(bool force);

void set_present_surface_fill(bool fill);
void lock_present_aspect_ratio(int width, int height);
void unlock_present_aspect_ratio();

// An event that makes the host look at the window's size again.
bool push_resize_request();
bool is_resize_request(const SDL_Event& event);

// Around surface work. Holds no lock on this system; g_surfaceMutex orders the threads.
struct SurfaceLock {
  SurfaceLock() {}
  ~SurfaceLock() {}
};

}  // namespace ochre::window
