/*
 * Reads a window's pixels from the X server, and so sees what was really presented and not what
 * the renderer believes it drew. ReadWindow takes the window's X11 id from SDL, opens a connection
 * of its own and repeats ReadOnce until a pixel is not black. After 100 attempts, about two
 * seconds of waiting, it returns the last picture even if that is black.
 */
#include "tests/ochre/support/picture.h"  // first: X11's macros take common names

#include <SDL3/SDL_properties.h>
#include <SDL3/SDL_video.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <thread>

namespace test {
namespace {

Picture ReadOnce(Display* display, Window window) {
  XWindowAttributes attributes;
  XGetWindowAttributes(display, window, &attributes);
  Picture picture{static_cast<u32>(attributes.width), static_cast<u32>(attributes.height), {}};
  XImage* image =
      XGetImage(display, window, 0, 0, picture.width, picture.height, AllPlanes, ZPixmap);
  if (image == nullptr) throw std::runtime_error("the window could not be read");
  for (int y = 0; y < image->height; ++y) {
    for (int x = 0; x < image->width; ++x) {
      const u64 pixel = XGetPixel(image, x, y);
      // Expects red, green and blue in the low 24 bits: 0xFF8000 becomes 255, 128, 0. Alpha is set
      // to 255, since the window's pixels carry none.
      picture.pixels.push_back(
          {static_cast<u8>(pixel >> 16), static_cast<u8>(pixel >> 8), static_cast<u8>(pixel), 255});
    }
  }
  XDestroyImage(image);
  return picture;
}

}  // namespace

Picture ReadWindow(SDL_Window* window) {
  const SDL_PropertiesID properties = SDL_GetWindowProperties(window);
  const Window id =
      static_cast<Window>(SDL_GetNumberProperty(properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0));
  // Null selects the server named by DISPLAY, which UseVirtualDisplay has set.
  Display* display = XOpenDisplay(nullptr);
  if (display == nullptr) throw std::runtime_error("no display");
  // Presented images arrive a little later.
  Picture picture;
  for (int attempt = 0; attempt < 100; ++attempt) {
    picture = ReadOnce(display, id);
    // Alpha stays out of the sum; it is 255 in each pixel and would make a black window pass.
    if (std::any_of(picture.pixels.begin(), picture.pixels.end(),
                    [](const Color& c) { return c.r + c.g + c.b != 0; }))
      break;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  XCloseDisplay(display);
  return picture;
}

}  // namespace test
