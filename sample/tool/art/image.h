// A picture in floating-point colours, and the smooth noise that most of them are made of.
#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/types.h"

struct Colour {
  f32 red = 0, green = 0, blue = 0, alpha = 1;
};

constexpr f32 Mix(f32 a, f32 b, f32 t) { return a + (b - a) * t; }
constexpr Colour Mix(const Colour& a, const Colour& b, f32 t) {
  return {Mix(a.red, b.red, t), Mix(a.green, b.green, t), Mix(a.blue, b.blue, t),
          Mix(a.alpha, b.alpha, t)};
}
constexpr f32 SmoothStep(f32 from, f32 to, f32 value) {
  const f32 t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
  return t * t * (3 - 2 * t);
}

class Image {
 public:
  Image(u32 width, u32 height) : width_(width), height_(height), texels_(size_t{width} * height) {}

  u32 Width() const { return width_; }
  u32 Height() const { return height_; }
  Colour& At(u32 x, u32 y) { return texels_[size_t{y} * width_ + x]; }
  const Colour& At(u32 x, u32 y) const { return texels_[size_t{y} * width_ + x]; }

  // Calls paint(u, v) for each texel's centre, both 0..1.
  template <typename Paint>
  void Fill(Paint paint) {
    for (u32 y = 0; y < height_; ++y) {
      for (u32 x = 0; x < width_; ++x) {
        At(x, y) = paint((static_cast<f32>(x) + 0.5f) / static_cast<f32>(width_),
                         (static_cast<f32>(y) + 0.5f) / static_cast<f32>(height_));
      }
    }
  }

  Image Half() const;  // the next mipmap

 private:
  u32 width_, height_;
  std::vector<Colour> texels_;
};

// 0..1, repeating after `period` in both directions.
f32 Noise(f32 x, f32 y, s32 period, u32 seed);
// Several octaves of it.
f32 Clouds(f32 x, f32 y, s32 period, u32 seed, int octaves = 4);
