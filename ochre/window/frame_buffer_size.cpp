/*
 * Picks the size of the frame buffer by trying the rules in turn: a forced 16:9, then the shape of
 * the game's frame buffer, then the shape of the window, and last the window's size as it is. A
 * positive scale multiplies the configured size; without one the window decides. Pure arithmetic,
 * without shared state.
 */
#include "ochre/window/frame_buffer_size.h"

#include <algorithm>
#include <cmath>

namespace ochre::window {
namespace {

constexpr f32 kWide = 16.0f / 9.0f;
constexpr f64 kWideFactor = 1.7777777910232544;   // kWide, widened
constexpr f64 kWideInverse = 0.5624999958090484;  // and its reciprocal
constexpr f32 kNarrowestWindow = 8.0f / 27.0f;

// Rounding a small product can give 0, which is no usable size for a frame buffer.
u32 AtLeastOne(long value) { return static_cast<u32>(std::max(value, 1l)); }

gfx::Size WideScaled(f32 scale, gfx::Size configured) {
  // The side that leads is the one that makes the other grow, so nothing configured is lost.
  // 640x480 at scale 2 is narrower than 16:9: height 960, width 960 * 1.7778 = 1707.
  if (static_cast<f32>(configured.width) / static_cast<f32>(configured.height) > kWide) {
    const u32 width = AtLeastOne(std::lround(scale * static_cast<f32>(configured.width)));
    return {width, AtLeastOne(std::lround(width * kWideInverse))};
  }
  const u32 height = AtLeastOne(std::lround(scale * static_cast<f32>(configured.height)));
  return {AtLeastOne(std::lround(height * kWideFactor)), height};
}

gfx::Size WideInWindow(gfx::Size pixels) {
  const u32 width = AtLeastOne(std::lroundf(static_cast<f32>(pixels.height) * kWide));
  const u32 height = AtLeastOne(std::lroundf(static_cast<f32>(pixels.width) * 0.5625f));
  // Each side is limited by what the other allows: 1920x1200 allows 2133x1080, which leaves
  // 1920x1080.
  return {std::min(pixels.width, width), std::min(pixels.height, height)};
}

gfx::Size Scaled(gfx::Size size, f32 factor) {
  return {AtLeastOne(std::lroundf(static_cast<f32>(size.width) * factor)),
          AtLeastOne(std::lroundf(static_cast<f32>(size.height) * factor))};
}

// The game's frame buffer is never drawn smaller than it is.
f32 FittingFactor(gfx::Size pixels, gfx::Size configured) {
  // The smaller ratio lets both sides fit: 640x480 in 1920x1080 gives 3 and 2.25, so 2.25 and a
  // buffer of 1440x1080.
  const f32 x = static_cast<f32>(pixels.width) / static_cast<f32>(configured.width);
  const f32 y = static_cast<f32>(pixels.height) / static_cast<f32>(configured.height);
  return std::max(std::min(x, y), 1.0f);
}

gfx::Size ScaledToWindowShape(f32 scale, gfx::Size pixels, gfx::Size configured) {
  f32 aspect =
      pixels.height == 0 ? 0 : static_cast<f32>(pixels.width) / static_cast<f32>(pixels.height);
  // A window without area counts as square. The floor limits the height for narrow windows: 1280
  // wide at 200x1000 becomes 4320 high, not 6400.
  aspect = aspect > 0 ? std::max(aspect, kNarrowestWindow) : 1.0f;
  if (aspect >= static_cast<f32>(configured.width) / static_cast<f32>(configured.height)) {
    const u32 height = AtLeastOne(std::lround(scale * static_cast<f32>(configured.height)));
    return {AtLeastOne(std::lround(static_cast<f32>(height) * aspect)), height};
  }
  const u32 width = AtLeastOne(std::lround(scale * static_cast<f32>(configured.width)));
  return {width, AtLeastOne(std::lround(static_cast<f32>(width) / aspect))};
}

}  // namespace

gfx::Size frame_buffer_size(const FrameBufferRules& rules, gfx::Size windowPixels,
                            gfx::Size configured) {
  // Both sides are divisors further on, so a zero here turns off scaling and the fitted shape.
  const bool valid = configured.width != 0 && configured.height != 0;
  const bool scaled = rules.scale > 0 && valid;
  if (rules.force169 && windowPixels.width != 0 && windowPixels.height != 0) {
    return scaled ? WideScaled(rules.scale, configured) : WideInWindow(windowPixels);
  }
  if (rules.aspectFit && valid) {
    return Scaled(configured, scaled ? rules.scale : FittingFactor(windowPixels, configured));
  }
  if (scaled) return ScaledToWindowShape(rules.scale, windowPixels, configured);
  // The one way out that can return a zero side, when the window has one.
  return windowPixels;
}

}  // namespace ochre::window
