// What desktops do to a window that is about to open.
#include "platform/window_system.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "tests/ochre/support/virtual_display.h"

// Last: its macros are words that others use.
#include <X11/Xlib.h>

namespace {

// A window manager that has just started: the first request gets lost.
void OverhearFirstRequest(Display* display) {
  XEvent event;
  for (int request = 0; request < 2;) {
    XNextEvent(display, &event);
    if (event.type == MapRequest && ++request == 2) XMapWindow(display, event.xmaprequest.window);
  }
  XCloseDisplay(display);
}

TEST(WindowSystem, OpensTheWindowWhateverTheDesktopDoes) {
  test::UseVirtualDisplay();
  setenv("SDL_VIDEO_DRIVER", "wayland", 1);  // some Wayland sessions ask it of every program
  ASSERT_TRUE(platform::StartVideo()) << SDL_GetError();
  EXPECT_STREQ(SDL_GetCurrentVideoDriver(), "x11");
  EXPECT_FALSE(platform::WindowSystemEnded());

  SDL_Window* const window = SDL_CreateWindow("test", 640, 480, SDL_WINDOW_HIDDEN);
  ASSERT_NE(window, nullptr);
  Display* const display = XOpenDisplay(nullptr);
  XSelectInput(display, DefaultRootWindow(display), SubstructureRedirectMask);
  XSync(display, false);
  std::thread manager(OverhearFirstRequest, display);
  EXPECT_TRUE(platform::ShowWindow(window));
  manager.join();

  // SDL gives the focus to a window that a window manager has taken off the screen again.
  testing::internal::CaptureStderr();
  Display* const own = XOpenDisplay(nullptr);
  const Window hidden = XCreateSimpleWindow(own, DefaultRootWindow(own), 0, 0, 9, 9, 0, 0, 0);
  XSetInputFocus(own, hidden, RevertToNone, CurrentTime);
  XCloseDisplay(own);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("BadMatch"), std::string::npos);
  SDL_DestroyWindow(window);
  SDL_QuitSubSystem(SDL_INIT_VIDEO);
}

}  // namespace
