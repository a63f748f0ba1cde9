// Everything that shines: fireflies, the lantern, sparks, the orb's trail, and the haze that light
// makes of distance.
#include <algorithm>

#include "result_block.h"
#include "scene.h"

namespace Scene {

u32 Fade(u32 colour, f32 alpha) {
  return (colour & 0xFFFFFF00) | static_cast<u32>(std::clamp(alpha, 0.0f, 1.0f) * 255 + 0.5f);
}

// Darkens red, green and blue and leaves the alpha byte. Glows are added to the picture, so this
// is how they fade. 0xFFFFD8FF at 0.5 becomes 0x80806CFF.
u32 Shade(u32 colour, f32 strength) {
  strength = std::clamp(strength, 0.0f, 1.0f);
  u32 shaded = colour & 255;
  for (u32 shift = 8; shift < 32; shift += 8) {
    shaded |= static_cast<u32>(static_cast<f32>(colour >> shift & 255) * strength + 0.5f) << shift;
  }
  return shaded;
}

// Mixes all four bytes, alpha too. Nothing clamps t, so it has to stay within 0 to 1: a value
// above 255 would spill into the next byte.
u32 MixColours(u32 a, u32 b, f32 t) {
  u32 mixed = 0;
  for (u32 shift = 0; shift < 32; shift += 8) {
    const f32 value =
        Blend(static_cast<f32>(a >> shift & 255), static_cast<f32>(b >> shift & 255), t);
    mixed |= static_cast<u32>(value + 0.5f) << shift;
  }
  return mixed;
}

u32 AtThisHour(u32 dusk, u32 night) { return MixColours(dusk, night, Game::night); }

void UseHaze(bool on) {
  constexpr f32 kBegin = 16, kEnd = 115;
  // The processor finds the distance as a / (b - depth) - c; its b has 24 bits between a half and
  // one.
  constexpr f32 kA = kFar * kNear / ((kFar - kNear) * (kEnd - kBegin));
  constexpr f32 kB = kFar / (kFar - kNear);
  // With a and c the haze is (distance - 16) / 99: nothing at 16 metres, full at 115.
  constexpr f32 kC = kBegin / (kEnd - kBegin);
  static_assert(kB > 1 && kB < 2);
  constexpr u32 kShift = 2;  // b is halved once, a twice with it
  // Dropping 12 bits of the float leaves its sign, its exponent and 11 bits of fraction.
  Draw::Pixel(0xEE, Draw::Bits(kA / (1 << kShift)) >> 12);
  Draw::Pixel(0xEF, static_cast<u32>(kB / 2 * 8388638));
  Draw::Pixel(0xF0, kShift);
  Draw::Pixel(0xF1, on ? 2 << 21 | Draw::Bits(kC) >> 12 : 0);
  Draw::Pixel(0xF2, AtThisHour(0xB0687AFF, 0x1C2048FF) >> 8);
}

// Sets the state that DrawGlow relies on, so it has to run before the first glow. DrawGlow moves
// its points into view space itself, which leaves nothing for the model matrix to do.
void BeginGlows() {
  Draw::UsePlainColours(Draw::kTextureTimesColour);
  Draw::LoadMatrix(Draw::kModelMatrix, Matrix{});
  Draw::Bind(0, {Game::Asset(Assets::kGlowTexture), 64, 64, 5, 0x90});
  Draw::UseBlending(Draw::kAdd);
  Draw::UseDepth(Draw::kTestDepth);
}

void DrawGlow(const Camera& camera, Vec at, f32 size, u32 colour) {
  Vec p = Transform(camera.view, at);
  f32 half = size / 2;
  // The camera looks along -z. A glow that would touch the near plane is left out whole.
  if (p.z > -kNear - half) return;
  // Nearer by its size and as much smaller: it looks the same, but ground and water don't cut
  // through it.
  const f32 nearer = std::max(1 + 1.5f * half / p.z, 0.3f);
  // Position and size shrink by the same factor, so the outline on the screen stays. With half 1.5
  // at z -9 the factor is 0.75: half 1.125 at z -6.75. The lower limit of 0.3 keeps a close glow
  // in front of the eye.
  p = p * nearer;
  half *= nearer;
  Draw::Begin(Draw::kQuads, 0, 4);
  Draw::Textured({p + Vec{-half, half, 0}, colour, 0, 0});
  Draw::Textured({p + Vec{half, half, 0}, colour, 1, 0});
  Draw::Textured({p + Vec{half, -half, 0}, colour, 1, 1});
  Draw::Textured({p + Vec{-half, -half, 0}, colour, 0, 1});
}

namespace {

constexpr u32 kFireflyColour = 0xFFE07AFF;

void DrawFireflies(const Camera& camera) {
  for (u32 i = 0; i < Game::kFireflies; ++i) {
    const Game::Firefly firefly = Game::FireflyAt(i);
    const f32 hidden = firefly.hidden;
    // Hidden counts down in seconds. Above 1 there is nothing to see; from 1 to 0 the firefly
    // fades in.
    if (hidden > 1) continue;
    const f32 appear = 1 - std::max(hidden, 0.0f);
    const f32 pulse = 0.72f + 0.28f * std::sin(Game::clock * 5 + static_cast<f32>(i) * 1.7f);
    DrawGlow(camera, firefly.position, 1.5f, Shade(kFireflyColour, 0.42f * pulse * appear));
    DrawGlow(camera, firefly.position, 0.42f, Shade(0xFFFFD8FF, appear));
  }
}

void DrawSparks(const Camera& camera) {
  for (u32 i = 0; i < Game::kSparks; ++i) {
    const Game::Spark spark = Game::SparkAt(i);
    const f32 life = spark.life;
    // Shade clamps its strength, so a spark keeps its full colour until its life falls below about
    // 0.71.
    if (life > 0)
      DrawGlow(camera, spark.position, 0.2f + 0.5f * life, Shade(spark.colour, life * 1.4f));
  }
}

void DrawTrail(const Camera& camera) {
  // Entry 0 is the orb's own place, so the tail begins behind it.
  for (u32 i = 1; i < Game::kTrail; ++i) {
    const f32 rest = 1 - static_cast<f32>(i) / Game::kTrail;
    DrawGlow(camera, Game::TrailAt(i), 0.25f + 0.9f * rest,
             Shade(Game::dashTime > 0 ? 0x80F0FFFF : 0x3A9CE8FF, 0.20f * rest));
  }
}

}  // namespace

void DrawLights(const Camera& camera) {
  UseHaze(false);
  BeginGlows();
  const Vec orb = Game::orb;
  if (Game::walking == 0) {  // from within, its own light would hide all else
    DrawTrail(camera);
    DrawGlow(camera, orb, 3.4f, 0x1C4C70FF);
  }
  DrawFireflies(camera);
  DrawSparks(camera);

  const Vec lantern = Game::lantern;
  // Two sines of different pace, multiplied, give an uneven flicker between 0.8 and 1.
  const f32 flicker = 0.9f + 0.1f * std::sin(Game::clock * 13) * std::sin(Game::clock * 7.3f);
  // An average of 160 or more counts as bright. At 40 the darkness is 0.75 and the halo 6.375
  // wide.
  const f32 darkness = 1 - std::min(static_cast<f32>(lw(Result::kLightAverage)) / 160, 1.0f);
  DrawGlow(camera, lantern, 4.5f + 2.5f * darkness, Shade(0x6A4018FF, flicker));
  DrawGlow(camera, lantern, 0.9f, 0xFFD890FF);
  // The flash grows from 1 to 5 in half a second while its colour falls to black, so it ends
  // without a jump.
  if (Game::sinceHit < 0.5f)
    DrawGlow(camera, orb, 8 * Game::sinceHit + 1, Shade(0xFF4030FF, 1 - 2 * Game::sinceHit));
}

}  // namespace Scene
