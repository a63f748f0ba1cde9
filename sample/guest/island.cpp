// The ground and the rune pillars around it.
#include <algorithm>

#include "scene.h"

namespace Scene {
namespace {

constexpr u32 kIslandFormat =
    2;  // positions and coordinates in 1/256, normals in 1/64, all by index
// Drops the top three address bits, since the graphics processor wants physical addresses:
// 0x80640000 becomes 0x00640000.
constexpr u32 kPhysical = 0x1FFFFFFF;

struct Side {
  f32 x, z;  // where it faces
};
// DrawPillars turns a pillar by atan2(x, z), so side 0 faces away from the island's origin and
// side 2 towards it.
constexpr Side kSides[4] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};

constexpr f32 kHeight = 5.2f;

// How deep a pillar sinks into the water to let the viewer see the orb.
f32 Sunk(Vec pillar) {
  // Only x and z count from here on; heights play no part.
  const Vec eye = Game::eye, sight = Vec(Game::orb) - eye, way = pillar - eye;
  const f32 length = std::hypot(sight.x, sight.z);
  // With the eye almost straight above the orb there is no direction to divide by.
  if (length < 0.1f) return 0;
  // The dot product gives the distance along the line of sight, the cross product the distance
  // beside it.
  const f32 along = (way.x * sight.x + way.z * sight.z) / length,
            aside = std::abs(way.x * sight.z - way.z * sight.x) / length;
  // `before` grows from 0 level with the orb to 1 when the pillar is 2 nearer to the eye; `near`
  // from 0 at 3 beside the line to 1 at 1.5. For length 8, along 7 and aside 2.25, both are 0.5.
  const f32 before = std::clamp((length - along) / 2, 0.0f, 1.0f),
            near = std::clamp((3 - aside) / 1.5f, 0.0f, 1.0f);
  // The polynomial in `near` starts and ends gently, so pillars don't jerk as the camera moves.
  // With both at 0.5 it gives 6.2 * 0.5 * 0.5 = 1.55. The extra 1 takes the roof, 0.75 high, under
  // water too.
  return (kHeight + 1) * before * near * near * (3 - 2 * near);
}

// `bottom`: where it begins, above its foot.
void DrawPillar(Vec foot, f32 turn, u32 first, f32 bottom) {
  constexpr f32 kFoot = 0.62f, kTop = 0.46f;
  const f32 c = std::cos(turn), s = std::sin(turn);
  const auto around = [&](f32 x, f32 y, f32 z) {
    return foot + Vec{c * x + s * z, y, c * z - s * x};
  };
  // The count must match the corners sent: four sides of four, and below four roof faces of three.
  Draw::Begin(Draw::kQuads, 1, 16);
  for (u32 i = 0; i < 4; ++i) {
    const Side side = kSides[i];
    // Each side shows another quarter of the texture, and `first` shifts them: side 3 of pillar 1
    // gets quarter 0.
    const f32 left = static_cast<f32>((first + i) % 4) / 4, right = left + 0.25f;
    const Vec normal{c * side.x + s * side.z, 0.06f, c * side.z - s * side.x};
    const auto corner = [&](f32 across, f32 half, f32 height, f32 u, f32 v) {
      Draw::Lit(
          around((side.x + side.z * across) * half, height, (side.z - side.x * across) * half),
          normal, u, v);
    };
    corner(-1, kTop, kHeight, left, 0);
    corner(1, kTop, kHeight, right, 0);
    // Width and texture are cut where the wall is cut, so the runes keep their size: bottom 1.3
    // gives down = 0.75 and v = 0.975.
    const f32 down = (kHeight - bottom) / kHeight, half = Blend(kTop, kFoot, down);
    corner(1, half, bottom, right, 1.3f * down);
    corner(-1, half, bottom, left, 1.3f * down);
  }
  // A pointed roof.
  Draw::Begin(Draw::kTriangles, 1, 12);
  for (const Side& side : kSides) {
    // `around` adds the foot, which has to come off again to leave a direction.
    const Vec normal = Unit(around(side.x, 1.2f, side.z) - foot);
    // The roof uses only a tiny corner of the texture, so no runes stretch across it.
    Draw::Lit(around(0, kHeight + 0.75f, 0), normal, 0.02f, 0.02f);
    Draw::Lit(around((side.x - side.z) * kTop, kHeight, (side.z + side.x) * kTop), normal, 0.02f,
              0.04f);
    Draw::Lit(around((side.x + side.z) * kTop, kHeight, (side.z - side.x) * kTop), normal, 0.04f,
              0.04f);
  }
}

}  // namespace

void DrawIsland(const Camera& camera) {
  UseHaze(true);
  Draw::UseLighting(AtThisHour(0x4A4668FF, 0x242A54FF));
  Draw::UseDepth(Draw::kWriteDepth);
  Draw::UseBlending(Draw::kReplace);
  Draw::LoadMatrix(Draw::kModelMatrix, camera.view);
  Draw::LoadNormalMatrix(Draw::kModelMatrix, camera.view);
  Draw::Bind(0, {Game::Asset(Assets::kGroundTexture), 128, 128, 14, 0x95, 7});

  Draw::Vertex(0x50, 0x1E00);
  Draw::Vertex(0x60, 3);
  Draw::Vertex(0x70 + kIslandFormat, 0x50E16487);
  // Arrays are set at each draw because Asset moves to the disc's copy once that is loaded. The
  // strides fit the format: 6 bytes for three 16-bit positions, 3 for a normal, 4 for two 16-bit
  // coordinates.
  Draw::Vertex(0xA0, Game::Asset(Assets::kIslandPositions) & kPhysical);
  Draw::Vertex(0xB0, 6);
  Draw::Vertex(0xA1, Game::Asset(Assets::kIslandNormals) & kPhysical);
  Draw::Vertex(0xB1, 3);
  Draw::Vertex(0xA4, Game::Asset(Assets::kIslandCoordinates) & kPhysical);
  Draw::Vertex(0xB4, 4);
  // Calls a prepared display list: command byte, address, size, in this order. Address and size
  // must be chosen by the same test.
  GX_HLE_FIFO_Write8(0x40);
  GX_HLE_FIFO_Write32(Game::Asset(camera.mirrored ? Assets::kMirrorList : Assets::kIslandList) &
                      kPhysical);
  GX_HLE_FIFO_Write32(camera.mirrored ? Assets::kMirrorListSize : Assets::kIslandListSize);
}

void DrawPillars(const Camera& camera) {
  UseHaze(true);
  Draw::UseLighting(AtThisHour(0x8078A8FF, 0x4A5088FF));
  Draw::UseDepth(Draw::kWriteDepth);
  Draw::UseBlending(Draw::kReplace);
  Draw::LoadMatrix(Draw::kModelMatrix, camera.view);
  Draw::LoadNormalMatrix(Draw::kModelMatrix, camera.view);
  // Blue runes, or golden ones after a new best score: two palettes in the processor's memory.
  const u32 palette = Game::gold > 0.5f ? 1 : 0;
  // The address is passed in units of 32 bytes, so a palette must start on such a boundary.
  Draw::Pixel(
      0x64,
      (Game::Asset(palette != 0 ? Assets::kGoldPalette : Assets::kBluePalette) & kPhysical) >> 5);
  Draw::Pixel(0x65, 0x4000 | palette);
  Draw::Pixel(0x98, 0x800 | palette);
  Draw::Bind(0, {Game::Asset(Assets::kRuneTexture), 64, 64, 9});
  Draw::Pixel(0xF3, 0x3E0080);  // only what is at least half opaque
  for (u32 i = 0; i < Game::kPillars; ++i) {
    const Vec place = Game::Place(i);
    const f32 sunk = Sunk(place);
    // The body is under water by now. This also keeps `bottom` at or below kHeight in the mirror
    // image, where it equals `sunk` and so lies at y = 0.
    if (sunk > kHeight) continue;
    // The mirror image ends at the water.
    DrawPillar(place - Vec{0, sunk, 0}, std::atan2(place.x, place.z), i,
               camera.mirrored ? sunk : -0.8f);
  }
  // Ends the opacity test; otherwise the faint edges of the glows would be cut off.
  Draw::Pixel(0xF3, 0x3F0000);

  UseHaze(false);
  BeginGlows();
  for (u32 i = 0; i < Game::kPillars; ++i) {
    // Each pillar is 0.8 radians ahead of the one before, so the pulse runs round the circle.
    const f32 pulse = 0.6f + 0.4f * std::sin(Game::clock * 1.3f + static_cast<f32>(i) * 0.8f);
    const Vec place = Game::Place(i);
    // 1 for a standing pillar, 0 for one fully sunk: the glow sinks and dims with it, so this loop
    // needs no skip.
    const f32 shown = 1 - Sunk(place) / (kHeight + 1);
    DrawGlow(camera, place + Vec{0, 3 * shown, 0}, 6.5f,
             Shade(palette != 0 ? 0x5A3C10FF : 0x10305AFF, pulse * shown));
  }
}

}  // namespace Scene
