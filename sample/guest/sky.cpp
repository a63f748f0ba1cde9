// The evening sky: a dome of colours, far hills, the moon, stars and passing comets.
#include <algorithm>
#include <iterator>

#include "scene.h"

namespace Scene {
namespace {

// Nearer than kFar (120), so the far plane doesn't cut the dome away; both ranges of hills stand
// within it.
constexpr f32 kDome = 90;
constexpr f32 kTurn = 6.2831853f;

struct Band {
  f32 height;      // sine of the angle above the horizon
  u32 east, west;  // colours away from the sunset and towards it
  u32 night;
};
// Must stay in rising order, because DrawDome joins each entry to the next. Heights stay within -1
// to 1, or the square root there fails.
constexpr Band kBands[] = {
    {-1.0f, 0x141430FF, 0x141430FF, 0x060818FF}, {-0.25f, 0x2C2A50FF, 0x5C4468FF, 0x0C1028FF},
    {0.0f, 0x5C4270FF, 0xFFB07AFF, 0x20285AFF},  {0.06f, 0x503D74FF, 0xF2887CFF, 0x1A2150FF},
    {0.18f, 0x39346CFF, 0x9A5486FF, 0x121840FF}, {0.42f, 0x222555FF, 0x3E3270FF, 0x0A0E2AFF},
    {1.0f, 0x101335FF, 0x141840FF, 0x04061AFF}};
constexpr u32 kSegments = 24;

// `fromBand`: 1 leaves out what the water hides.
void DrawDome(u32 fromBand) {
  for (u32 band = fromBand; band + 1 < std::size(kBands); ++band) {
    Draw::Begin(Draw::kTriangleStrip, 0, (kSegments + 1) * 2);
    // The last step repeats the first direction to close the ring: 25 pairs, 50 points, as
    // announced to Begin.
    for (u32 segment = 0; segment <= kSegments; ++segment) {
      const f32 angle = kTurn * static_cast<f32>(segment) / kSegments;
      // 0 at angle 0 (+z), 1 at half a turn (-z). Squared below, so that a quarter turn away it
      // gives 0.25 instead of 0.5 and the glow stays narrow.
      const f32 towardsSunset = 0.5f - 0.5f * std::cos(angle);
      for (const Band& edge : {kBands[band + 1], kBands[band]}) {
        const f32 flat = std::sqrt(1 - edge.height * edge.height);
        Draw::Coloured(Vec{std::sin(angle) * flat, edge.height, std::cos(angle) * flat} * kDome,
                       AtThisHour(MixColours(edge.east, edge.west, towardsSunset * towardsSunset),
                                  edge.night));
      }
    }
  }
}

// Two ranges of hills, the nearer one darker.
void DrawHills() {
  constexpr u32 kPoints = 72;
  // Depth is ignored here, so the farther range has to come first for the nearer one to cover it.
  for (u32 range = 0; range < 2; ++range) {
    Draw::Begin(Draw::kTriangleStrip, 0, (kPoints + 1) * 2);
    for (u32 i = 0; i <= kPoints; ++i) {
      const f32 angle = kTurn * static_cast<f32>(i) / kPoints;
      // Whole multiples of the angle make the outline meet itself after a full turn.
      const f32 slow = std::sin(angle * 3 + static_cast<f32>(range) * 2),
                fast = std::sin(angle * 11 + slow * 2);
      const f32 height = (range == 0 ? 5.2f : 2.6f) + 2.0f * slow + 0.9f * fast;
      const Vec foot = Vec{std::sin(angle), 0, std::cos(angle)} * (range == 0 ? 86.0f : 78.0f);
      const f32 towardsSunset = 0.5f - 0.5f * std::cos(angle);
      const u32 top =
          range == 0 ? AtThisHour(MixColours(0x463866FF, 0xA8627EFF, towardsSunset), 0x141A40FF)
                     : AtThisHour(MixColours(0x302C52FF, 0x6E4468FF, towardsSunset), 0x0C1030FF);
      Draw::Coloured(foot + Vec{0, std::max(height, 0.4f), 0}, top);
      Draw::Coloured(foot + Vec{0, -2, 0},
                     MixColours(top, AtThisHour(0xC88088FF, 0x1C2450FF), 0.35f));
    }
  }
}

void DrawStars() {
  constexpr u32 kStars = 90;
  Draw::Begin(Draw::kPoints, 0, kStars);
  // The same seed in every frame keeps the stars in place; another call of next() anywhere in the
  // loop would move them all.
  u32 seed = 77;
  const auto next = [&seed] {
    seed = seed * 1664525 + 1013904223;
    // The upper 24 bits fit a float exactly, so the result stays below 1.
    return static_cast<f32>(seed >> 8) / 16777216.0f;
  };
  for (u32 i = 0; i < kStars; ++i) {
    // The product of two numbers favours low stars. Height stays below 0.96, which keeps the root
    // valid.
    const f32 angle = kTurn * next(), height = 0.16f + 0.8f * next() * next(),
              flat = std::sqrt(1 - height * height);
    const f32 twinkle = 0.55f + 0.45f * std::sin(Game::clock * (1 + 2 * next()) + 40 * next());
    Draw::Coloured(Vec{std::sin(angle) * flat, height, std::cos(angle) * flat} * kDome,
                   Shade(0xFFF4E0FF, twinkle * std::min(1.0f, height * 2.5f)));
  }
}

void DrawComets(const Camera& camera, u32 colour) {
  for (u32 i = 0; i < 3; ++i) {
    const f32 period = 7 + 3 * static_cast<f32>(i),
              time = std::fmod(Game::clock + 3.1f * static_cast<f32>(i), period);
    // Each comet shows only at the start of its period of 7, 10 or 13; light is 0 at both ends of
    // that time, so it neither pops up nor vanishes abruptly.
    if (time > 1.6f) continue;
    const f32 light = std::sin(time / 1.6f * 3.14159f), path = time * 14;
    const Vec head = Vec{-26 + 22 * static_cast<f32>(i) + path, 40 - path * 0.45f, -62};
    for (u32 step = 0; step < 10; ++step) {
      const f32 behind = static_cast<f32>(step);
      // The tail trails against the flight and shrinks from 1.7 to 0.44.
      DrawGlow(camera, head + Vec{-0.9f, 0.4f, 0} * behind, 1.7f - 0.14f * behind,
               Shade(colour, light * (1 - behind / 10)));
    }
  }
}

}  // namespace

void DrawSky(const Camera& camera, bool garden, u32 comets) {
  // The sky is as far from every place.
  Camera sky = camera;
  // Without the view's shift only its turning is left, and the eye stays at the dome's centre.
  for (auto& row : sky.view.rows) row[3] = 0;

  UseHaze(false);
  Draw::LoadMatrix(Draw::kModelMatrix, sky.view);
  Draw::UsePlainColours(Draw::kColourOnly);
  Draw::UseDepth(Draw::kIgnoreDepth);
  Draw::UseBlending(Draw::kReplace);
  DrawDome(garden ? 1 : 0);
  Draw::UseBlending(Draw::kAdd);
  // Before the hills, which then paint over the low stars.
  DrawStars();
  Draw::UseBlending(Draw::kReplace);
  DrawHills();

  BeginGlows();
  // After BeginGlows, so this holds whatever depth state that call leaves.
  Draw::UseDepth(Draw::kIgnoreDepth);
  const Vec moon{-24, 27, -70};
  DrawGlow(sky, moon, 26, 0x2C2A40FF);
  DrawGlow(sky, moon, 9, 0xB8B4C8FF);
  DrawGlow(sky, moon, 7, 0xFFF8E8FF);
  if (comets != 0) DrawComets(sky, comets);
}

}  // namespace Scene
