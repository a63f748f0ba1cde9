/*
 * Acts as a player at the X display, through the XTest extension and a connection of its own. The
 * constructor waits for the window that later calls refer to, and every action ends in XSync,
 * which returns once the server has handled it.
 */
#include "tests/support/player_input.h"

#include <X11/Xlib.h>
#include <X11/extensions/XTest.h>
#include <unistd.h>

#include <stdexcept>

#include "tests/support/player_windows.h"

PlayerInput::PlayerInput(const std::string& title, int seconds) : display_(XOpenDisplay(nullptr)) {
  if (!display_) throw std::runtime_error("no display");
  XWindowAttributes attributes{};
  // Twenty looks a second. The window is searched for anew each time, since a starting game may
  // replace it, and it must be viewable, not merely exist.
  for (int i = 0; i < seconds * 20 && attributes.map_state != IsViewable; ++i) {
    usleep(50'000);
    window_ = FindWindowTitled(display_, title);
    if (window_) XGetWindowAttributes(display_, window_, &attributes);
  }
  if (attributes.map_state != IsViewable) throw std::runtime_error("no window is called " + title);
  // A game that ended at the press of a key took the player along before the release.
  char held[32];
  XQueryKeymap(display_, held);
  for (unsigned key = 0; key < 8 * sizeof held; ++key) {
    // One bit per key code: key 38 is bit 6 of byte 4.
    if (held[key / 8] >> key % 8 & 1) XTestFakeKeyEvent(display_, key, False, CurrentTime);
  }
  XSync(display_, False);
}

PlayerInput::~PlayerInput() { XCloseDisplay(display_); }

void PlayerInput::Focus(bool focused) {
  // With None as the focus, the server discards keyboard input.
  XSetInputFocus(display_, focused ? window_ : None, RevertToNone, CurrentTime);
  XSync(display_, False);
}

void PlayerInput::Show(bool shown) {
  shown ? XMapWindow(display_, window_) : XUnmapWindow(display_, window_);
  XSync(display_, False);
}

void PlayerInput::Key(unsigned long key, bool down) {
  // XTest takes key codes, which depend on the keyboard's layout, so the keysym is translated
  // first.
  XTestFakeKeyEvent(display_, XKeysymToKeycode(display_, key), down, CurrentTime);
  XSync(display_, False);
}

void PlayerInput::Button(unsigned button, bool down) {
  XTestFakeButtonEvent(display_, button, down, CurrentTime);
  XSync(display_, False);
}

void PlayerInput::MoveTo(int x, int y) {
  int rootX = 0, rootY = 0;
  Window child;
  // XTest moves the pointer in root coordinates, so the window's present position is added.
  XTranslateCoordinates(display_, window_, DefaultRootWindow(display_), x, y, &rootX, &rootY,
                        &child);
  XTestFakeMotionEvent(display_, -1, rootX, rootY, CurrentTime);
  XSync(display_, False);
}

void PlayerInput::MoveBy(int dx, int dy) {
  XTestFakeRelativeMotionEvent(display_, dx, dy, CurrentTime);
  XSync(display_, False);
}
