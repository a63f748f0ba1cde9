// One frame, from the mirror image to the writing over it.
#include "scene.h"

#include "module_loader.h"
#include "result_block.h"
#include "sample_calls.h"

namespace {

using namespace Scene;

void UsePerspective(bool mirrored) {
  constexpr f32 kDepth = -kNear / (kFar - kNear);
  const f32 across = mirrored ? kMirrorAcross : 1, down = mirrored ? kMirrorDown : 1;
  Draw::Transform(
      0x1020, {Draw::Bits(across / (kHalfAngle * Aspect())), 0, Draw::Bits(down / kHalfAngle), 0,
               Draw::Bits(kDepth), Draw::Bits(kDepth * kFar), 0});
}

// Colour, how it fades (with the distance and its square), place in the world.
void PlaceLight(u32 number, u32 colour, f32 linear, f32 square, Vec at, const Camera& camera) {
  const Vec p = Transform(camera.view, at);
  Draw::Transform(0x600 + number * 0x10,
                  {0, 0, 0, colour, Draw::Bits(1), 0, 0, Draw::Bits(1), Draw::Bits(linear),
                   Draw::Bits(square), Draw::Bits(p.x), Draw::Bits(p.y), Draw::Bits(p.z), 0, 0, 0});
}

void PlaceLights(const Camera& camera) {
  // The moon and what is left of the day.
  PlaceLight(0, AtThisHour(0x9C90B8FF, 0x4A58A0FF), 0, 0, {-60, 70, -40}, camera);
  PlaceLight(1, 0xFFC070FF, 0, 0.16f, Vec(Game::lantern) + Vec{0, 1.1f, 0}, camera);
}

// The module's colour, 0 while it isn't loaded.
u32 ModuleColour(CpuContext* c, u32 number) {
  for (u32 i = 0; i < Module::kMost; ++i) {
    const u32 record = lw(Module::kRecords + i * 4);
    if (record == 0 || lw(record + Module::kNumber) != number) continue;
    ICALL(lw(record + Module::kDraw));
    return r(3);
  }
  return 0;
}

void DrawWorld(const Camera& camera, bool garden, u32 comets) {
  UsePerspective(camera.mirrored);
  PlaceLights(camera);
  DrawSky(camera, garden, comets);
  if (garden) {
    DrawIsland(camera);
    DrawPillars(camera);
    if (!camera.mirrored) DrawWater(camera);
  }
  if (Game::walking == 0 || camera.mirrored) DrawOrb(camera);
  if (garden) {
    DrawThorn(camera);
    DrawLights(camera);
  }
}

// Draws into the picture's upper left corner of this size. Points and lines shrink with it.
void UseCorner(u32 width, u32 height, u32 pointSize) {
  constexpr u32 kOrigin = 342;  // of the processor's coordinates
  constexpr u32 kDepthRange = 0x4B7FFFFF;
  const f32 halfWidth = static_cast<f32>(width) / 2, halfHeight = static_cast<f32>(height) / 2;
  Draw::Transform(0x101A,
                  {Draw::Bits(halfWidth), Draw::Bits(-halfHeight), kDepthRange,
                   Draw::Bits(kOrigin + halfWidth), Draw::Bits(kOrigin + halfHeight), kDepthRange});
  Draw::Pixel(0x21, (kOrigin + width - 1) << 12 | (kOrigin + height - 1));
  Draw::Pixel(0x22, pointSize << 8 | pointSize / 2);
}

// What was drawn into the corner becomes the mirror's texture, and the picture begins empty.
void KeepMirrorImage() {
  Draw::UseDepth(Draw::kWriteDepth);  // only what may be written is cleared
  Draw::UseBlending(Draw::kReplace);
  Draw::Pixel(0x49, 0);
  Draw::Pixel(0x4A, (kMirrorHeight - 1) << 10 | (kMirrorWidth - 1));
  Draw::Pixel(0x4B, (kMirror & 0x1FFFFFFF) >> 5);
  Draw::Pixel(0x4D, kMirrorWidth / 4);  // tiles of 32 bytes in a row
  Draw::Pixel(0x52, 0x10843);           // RGB565, then clear
}

// Copies the picture's middle into memory, where the processor can read it some frames later.
void CopyLight() {
  Draw::Pixel(0x49, 176 << 10 | 256);
  Draw::Pixel(0x4A, 127 << 10 | 127);
  Draw::Pixel(0x4B, (kLightMeter & 0x1FFFFFFF) >> 5);
  Draw::Pixel(0x4D, 64 / 8);
  Draw::Pixel(0x52, 0x18213);  // brightness, one byte a point, half as large
}

u32 MeanLight() {
  u32 sum = 0;
  for (u32 i = 0; i < 64 * 64; i += 4) {
    const u32 word = lw(kLightMeter + i);
    sum += (word >> 24) + (word >> 16 & 255) + (word >> 8 & 255) + (word & 255);
  }
  return sum / (64 * 64);
}

// The eye gets used to the light: the darker the picture, the wider the lantern's light seems.
void MeasureLight() {
  constexpr u32 kFramesBetween = 16;  // a copy takes a few frames to arrive
  if (lw(Result::kFrames) % kFramesBetween != 0) return;
  if (lw(Result::kFrames) != 0) sw(Result::kLightAverage, MeanLight());
  CopyLight();
}

}  // namespace

// Draws the frame. r3 = 1: the whole garden, 0: the sky and the orb
G(80012240) {
  const Frame frame(c, 0x20);
  const bool garden = r(3) != 0;
  const u32 comets = ModuleColour(c, 1);
  const u32 title = ModuleColour(c, 3);
  Camera camera{View(Game::eye, Game::target), false};
  if (garden) {
    UseCorner(kMirrorWidth, kMirrorHeight, 12);
    DrawWorld({camera.view * Scaled({1, -1, 1}), true}, true, comets);
    KeepMirrorImage();
    UseCorner(640, 480, 24);
  }
  DrawWorld(camera, garden, comets);
  if (garden) {
    MeasureLight();
    r(3) = title != 0 ? title : 0xFFD98AFF;
    CALL(80012460);
  }
}
