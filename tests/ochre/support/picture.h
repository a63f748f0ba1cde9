// Pixels that a test looks at.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <ostream>
#include <string>
#include <vector>

#include "platform/types.h"

struct SDL_Window;

namespace test {

struct Color {
  u8 r = 0, g = 0, b = 0, a = 0;
  bool operator==(const Color&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Color& color);

struct Picture {
  u32 width = 0;
  u32 height = 0;
  std::vector<Color> pixels;  // row by row from the top

  const Color& At(u32 x, u32 y) const { return pixels.at(u64{y} * width + x); }
  bool operator==(const Picture&) const = default;
};

// Reads a level of an 8-bit RGBA or BGRA texture back.
Picture ReadTexture(const wgpu::Texture& texture, u32 level = 0);

// What the X server shows in the window, once it shows anything but black.
Picture ReadWindow(SDL_Window* window);

// For people: writes <name>.png into the folder that OXBARROW_TEST_PICTURES names, if it is set.
void Show(const Picture& picture, const std::string& name);

}  // namespace test
