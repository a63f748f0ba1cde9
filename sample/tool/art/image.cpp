/*
 * Halves pictures for mipmaps and makes noise that tiles. Noise blends hashed values from the four
 * lattice corners around a point, and Clouds adds up octaves of it, each with its own seed. The
 * result depends on nothing but the arguments, so the same call paints the same picture.
 */
#include "tool/art/image.h"

namespace {

f32 Lattice(s32 x, s32 y, u32 seed) {
  u32 hash =
      static_cast<u32>(x) * 0x8DA6B343u ^ static_cast<u32>(y) * 0xD8163841u ^ seed * 0xCB1AB31Fu;
  hash = (hash ^ (hash >> 13)) * 0x5BD1E995u;
  hash ^= hash >> 15;
  return static_cast<f32>(hash & 0xFFFF) / 65535.0f;
}

// A negative remainder is lifted into range: -1 with period 4 becomes 3.
s32 Wrap(s32 value, s32 period) { return ((value % period) + period) % period; }

}  // namespace

Image Image::Half() const {
  Image half(std::max(1u, width_ / 2), std::max(1u, height_ / 2));
  for (u32 y = 0; y < half.height_; ++y) {
    for (u32 x = 0; x < half.width_; ++x) {
      // The clamp serves sides of one texel, where the texel is averaged with itself.
      const u32 right = std::min(2 * x + 1, width_ - 1), below = std::min(2 * y + 1, height_ - 1);
      half.At(x, y) = Mix(Mix(At(2 * x, 2 * y), At(right, 2 * y), 0.5f),
                          Mix(At(2 * x, below), At(right, below), 0.5f), 0.5f);
    }
  }
  return half;
}

f32 Noise(f32 x, f32 y, s32 period, u32 seed) {
  const f32 left = std::floor(x), top = std::floor(y);
  const s32 x0 = Wrap(static_cast<s32>(left), period), x1 = Wrap(x0 + 1, period);
  const s32 y0 = Wrap(static_cast<s32>(top), period), y1 = Wrap(y0 + 1, period);
  const f32 u = SmoothStep(0, 1, x - left), v = SmoothStep(0, 1, y - top);
  return Mix(Mix(Lattice(x0, y0, seed), Lattice(x1, y0, seed), u),
             Mix(Lattice(x0, y1, seed), Lattice(x1, y1, seed), u), v);
}

f32 Clouds(f32 x, f32 y, s32 period, u32 seed, int octaves) {
  f32 sum = 0, weight = 0.5f, total = 0;
  for (int i = 0; i < octaves; ++i) {
    sum += Noise(x, y, period, seed + static_cast<u32>(i)) * weight;
    total += weight;
    weight *= 0.5f;
    x *= 2;
    y *= 2;
    // The period doubles with the coordinates, so that all octaves still tile over the same
    // distance.
    period *= 2;
  }
  return sum / total;
}
