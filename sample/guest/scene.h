// The picture, part by part. Each part sets the states that it needs; the scene's order is in
// scene.cpp.
#pragma once

#include "drawing.h"
#include "game_state.h"

namespace Scene {

// Where the picture is seen from. The water's mirror image is drawn first, with everything upside
// down.
struct Camera {
  Matrix view;
  bool mirrored;
};

inline constexpr f32 kNear = 0.4f;
inline constexpr f32 kFar = 120;
inline constexpr f32 kHalfAngle = 0.4663f;  // tangent of 25 degrees
inline f32 Aspect() { return Game::wide != 0 ? 16.0f / 9 : 4.0f / 3; }

// The mirror image of a frame. The ripples hide that it is drawn half as large.
inline constexpr u32 kMirror = 0x80A00000;
inline constexpr u32 kMirrorWidth = 328, kMirrorHeight = 248;
// How much of it mirrors the screen. The ripples also show what lies some texels beyond.
inline constexpr f32 kMirrorAcross = 320.0f / kMirrorWidth, kMirrorDown = 240.0f / kMirrorHeight;
// How bright its middle is, 64 by 64 points.
inline constexpr u32 kLightMeter = 0x80A40000;

u32 Fade(u32 colour, f32 alpha);      // the colour with this alpha, 0..1
u32 Shade(u32 colour, f32 strength);  // the colour darkened to this strength, as light needs it
u32 MixColours(u32 a, u32 b, f32 t);
u32 AtThisHour(u32 dusk, u32 night);  // between the two, as far as the night has fallen

// Lights: squares that face the viewer, added to what is behind them. Their places are in the
// world.
void BeginGlows();
void DrawGlow(const Camera& camera, Vec at, f32 size, u32 colour);

// Distance turns everything but lights and the sky into haze.
void UseHaze(bool on);

// `comets`: the colour of those that pass, 0 for none.
void DrawSky(const Camera& camera, bool garden, u32 comets);
void DrawIsland(const Camera& camera);
void DrawPillars(const Camera& camera);
void DrawWater(const Camera& camera);
void DrawOrb(const Camera& camera);
void DrawThorn(const Camera& camera);
void DrawLights(const Camera& camera);

}  // namespace Scene
