/*
 * Finds top-level windows by a part of their title, and by their process when one is given, then
 * waits for them, closes them or resizes them. WithWindow opens a connection, polls with
 * FindWindowTitled and applies an action to the first hit; the public functions built on it differ
 * in that action. A window that can't be read has an empty title and process 0.
 */
#include "tests/support/player_windows.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <unistd.h>

namespace {

// A window may vanish while it is being looked at: a starting game makes a new one for each
// graphics system that it tries. Xlib would end the process. Set before any thread runs, since the
// window library of a game in this process puts its own handler in for a moment and then this one
// back.
[[maybe_unused]] const auto g_defaultHandler =
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });

std::string TitleOf(Display* display, Window window) {
  XTextProperty property{};
  if (!XGetWMName(display, window, &property) || !property.value) return {};
  const std::string title(reinterpret_cast<const char*>(property.value), property.nitems);
  XFree(property.value);
  return title;
}

int OwnerOf(Display* display, Window window) {
  Atom type;
  int format;
  unsigned long count, rest;
  unsigned char* value = nullptr;
  // Asks for one 32-bit item. Xlib hands such items over as unsigned longs, which are wider than
  // 32 bits on 64-bit Linux, hence the cast below.
  if (XGetWindowProperty(display, window, XInternAtom(display, "_NET_WM_PID", False), 0, 1, False,
                         XA_CARDINAL, &type, &format, &count, &rest, &value) != Success ||
      !value) {
    return 0;
  }
  const int process = count == 1 ? static_cast<int>(*reinterpret_cast<unsigned long*>(value)) : 0;
  XFree(value);
  return process;
}

void AskToClose(Display* display, Window window) {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = window;
  event.xclient.message_type = XInternAtom(display, "WM_PROTOCOLS", False);
  event.xclient.format = 32;
  event.xclient.data.l[0] = static_cast<long>(XInternAtom(display, "WM_DELETE_WINDOW", False));
  // The message a window manager sends when the close button is pressed: the program may still
  // save or refuse. With no event mask it goes to the client that created the window.
  XSendEvent(display, window, False, NoEventMask, &event);
  XFlush(display);
}

template <typename Action>
bool WithWindow(const std::string& part, int process, int seconds, Action action) {
  Display* display = XOpenDisplay(nullptr);
  if (!display) return false;
  bool found = false;
  // Looks every 50 ms, twenty times a second; with seconds at 0 it doesn't look at all and returns
  // false.
  for (int i = 0; i < seconds * 20 && !found; ++i) {
    if (const Window window = FindWindowTitled(display, part, process)) {
      action(display, window);
      found = true;
    }
    usleep(50'000);
  }
  XCloseDisplay(display);
  return found;
}

}  // namespace

unsigned long FindWindowTitled(Display* display, const std::string& part, int process) {
  Window root, parent;
  Window* windows = nullptr;
  unsigned count = 0;
  // Lists only the direct children of the root, from the bottom of the stack to the top. A window
  // inside a window manager's frame lies deeper and isn't found.
  if (!XQueryTree(display, DefaultRootWindow(display), &root, &parent, &windows, &count)) return 0;
  Window found = 0;
  for (unsigned i = 0; i < count && !found; ++i) {
    if (TitleOf(display, windows[i]).find(part) == std::string::npos) continue;
    // The process is asked for last, as it costs another trip to the server.
    if (process == 0 || OwnerOf(display, windows[i]) == process) found = windows[i];
  }
  if (windows) XFree(windows);
  return found;
}

bool WaitForWindowTitled(const std::string& part, int seconds, int process) {
  return WithWindow(part, process, seconds, [](Display*, Window) {});
}

bool CloseWindowTitled(const std::string& part, int seconds, int process) {
  return WithWindow(part, process, seconds, AskToClose);
}

bool ResizeWindowTitled(const std::string& part, unsigned width, unsigned height, int seconds,
                        int process) {
  return WithWindow(part, process, seconds, [=](Display* display, Window window) {
    XResizeWindow(display, window, width, height);
    XFlush(display);
  });
}
