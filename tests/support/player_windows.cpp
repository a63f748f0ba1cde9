#include "tests/support/player_windows.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <unistd.h>

namespace {

std::string TitleOf(Display* display, Window window) {
  XTextProperty property{};
  if (!XGetWMName(display, window, &property) || !property.value) return {};
  const std::string title(reinterpret_cast<const char*>(property.value), property.nitems);
  XFree(property.value);
  return title;
}

void AskToClose(Display* display, Window window) {
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = window;
  event.xclient.message_type = XInternAtom(display, "WM_PROTOCOLS", False);
  event.xclient.format = 32;
  event.xclient.data.l[0] = static_cast<long>(XInternAtom(display, "WM_DELETE_WINDOW", False));
  XSendEvent(display, window, False, NoEventMask, &event);
  XFlush(display);
}

template <typename Action>
bool WithWindow(const std::string& part, int seconds, Action action) {
  Display* display = XOpenDisplay(nullptr);
  if (!display) return false;
  // A window may vanish while it is being asked for its title.
  XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
  bool found = false;
  for (int i = 0; i < seconds * 20 && !found; ++i) {
    if (const Window window = FindWindowTitled(display, part)) {
      action(display, window);
      found = true;
    }
    usleep(50'000);
  }
  XCloseDisplay(display);
  return found;
}

}  // namespace

unsigned long FindWindowTitled(Display* display, const std::string& part) {
  Window root, parent;
  Window* windows = nullptr;
  unsigned count = 0;
  if (!XQueryTree(display, DefaultRootWindow(display), &root, &parent, &windows, &count)) return 0;
  Window found = 0;
  for (unsigned i = 0; i < count && !found; ++i) {
    if (TitleOf(display, windows[i]).find(part) != std::string::npos) found = windows[i];
  }
  if (windows) XFree(windows);
  return found;
}

bool CloseWindowTitled(const std::string& part, int seconds) {
  return WithWindow(part, seconds, AskToClose);
}

bool ResizeWindowTitled(const std::string& part, unsigned width, unsigned height, int seconds) {
  return WithWindow(part, seconds, [=](Display* display, Window window) {
    XResizeWindow(display, window, width, height);
    XFlush(display);
  });
}
