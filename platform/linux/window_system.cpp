/*
 * Starts SDL's video on X11 and asks the X server directly for a few things around the window.
 * StartVideo comes first, as it chooses the driver and installs the error handler. Without an X11
 * display, ShowWindow leaves all to SDL and CloseRequestWaits answers false.
 */
#include "platform/window_system.h"

#include <SDL3/SDL_error.h>
#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_video.h>
#include <X11/Xlib.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

namespace platform {
namespace {

constexpr const char* kDriver = "x11";

// A player may ask for SDL's drivers without a display. Wayland is what whole sessions ask of every
// program.
void ChooseDriver() {
  const char* const wanted = SDL_GetHint(SDL_HINT_VIDEO_DRIVER);
  // A list such as "wayland,x11" is replaced as well, while "offscreen" stays. Only the override
  // priority wins against SDL's environment variable.
  if (!wanted || !*wanted || std::string_view(wanted).find("wayland") != std::string_view::npos) {
    SDL_SetHintWithPriority(SDL_HINT_VIDEO_DRIVER, kDriver, SDL_HINT_OVERRIDE);
  }
}

bool LacksXWayland() {
  const char* const driver = SDL_GetHint(SDL_HINT_VIDEO_DRIVER);
  return driver && std::string_view(driver) == kDriver && std::getenv("WAYLAND_DISPLAY");
}

Display* DisplayOf(SDL_PropertiesID properties) {
  return static_cast<Display*>(
      SDL_GetPointerProperty(properties, SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr));
}

struct Search {
  Atom protocols, close;
  bool found = false;
};

// Never says yes, so every event stays in the queue.
int LookForCloseRequest(Display*, XEvent* event, XPointer argument) {
  auto& search = *reinterpret_cast<Search*>(argument);
  const XClientMessageEvent& message = event->xclient;
  // Collected with "or", so that later events can't undo a match.
  search.found |= event->type == ClientMessage && message.message_type == search.protocols &&
                  static_cast<Atom>(message.data.l[0]) == search.close;
  return 0;
}

// Xlib's own handler would end the program at the first such error.
int ReportError(Display* display, XErrorEvent* error) {
  static std::atomic<int> last{0};
  // Error 3 of request 42 gives 3 * 256 + 42 = 810. The same number twice in a row is printed
  // once.
  const int kind = error->error_code << 8 | error->request_code;
  if (last.exchange(kind) == kind) return 0;
  char text[256] = "";
  XGetErrorText(display, error->error_code, text, sizeof(text));
  std::fprintf(stderr, "[runtime] the window system refused request %d: %s\n", error->request_code,
               text);
  return 0;
}

}  // namespace

bool StartVideo() {
  ChooseDriver();
  XSetErrorHandler(ReportError);
  if (SDL_InitSubSystem(SDL_INIT_VIDEO)) return true;
  if (LacksXWayland()) {
    SDL_SetError(
        "this desktop needs XWayland to show the game. Install the package xwayland, then "
        "log out and in again");
  }
  return false;
}

bool ShowWindow(SDL_Window* window) {
  const SDL_PropertiesID properties = SDL_GetWindowProperties(window);
  Display* const sdlDisplay = DisplayOf(properties);
  if (!sdlDisplay) return SDL_ShowWindow(window);
  // Copied before the thread starts, so the thread never has to touch SDL's connection.
  const std::string name = DisplayString(sdlDisplay);
  const auto id =
      static_cast<Window>(SDL_GetNumberProperty(properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0));

  // Over connections of its own: SDL's is taken while it waits.
  const std::jthread repeat([&](const std::stop_token& stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any stopped;
    const auto isStopped = [&] { return stop.stop_requested(); };
    // The first attempt comes after a second, so a window that shows promptly isn't mapped again.
    // A stop ends the wait at once. The mutex guards no data; the condition variable needs one.
    while (!stopped.wait_for(lock, stop, std::chrono::seconds(1), isStopped)) {
      Display* const display = XOpenDisplay(name.c_str());
      if (!display) continue;
      XMapRaised(display, id);
      XCloseDisplay(display);
    }
  });
  // Once this returns, the destructor of `repeat` stops and joins the thread, before the `name`
  // and `id` it refers to are gone.
  return SDL_ShowWindow(window);
}

bool CloseRequestWaits(SDL_Window* window) {
  Display* const display = DisplayOf(SDL_GetWindowProperties(window));
  if (!display) return false;
  Search search{XInternAtom(display, "WM_PROTOCOLS", False),
                XInternAtom(display, "WM_DELETE_WINDOW", False)};
  XEvent unused;
  // Doesn't wait for events. As the function always returns 0, it is shown the whole queue and
  // `unused` is never filled.
  XCheckIfEvent(display, &unused, LookForCloseRequest, reinterpret_cast<XPointer>(&search));
  return search.found;
}

bool WindowSystemEnded() {
  const char* const driver = SDL_GetCurrentVideoDriver();
  if (!driver || std::string_view(driver) != kDriver) return false;
  // Tries a new connection, which fails once the server no longer answers.
  Display* const display = XOpenDisplay(nullptr);
  if (display) XCloseDisplay(display);
  return !display;
}

}  // namespace platform
