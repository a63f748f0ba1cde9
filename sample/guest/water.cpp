// The water shows the picture's mirror image, moved to and fro by a ripple texture.
#include <algorithm>
#include <iterator>

#include "scene.h"

namespace Scene {
namespace {

// Where a point of the water lies in the mirror image, as a texture coordinate: the same place as
// on the screen, since the surface maps onto itself.
Matrix MirrorPlace(const Matrix& view) {
  const f32 across = 0.5f * kMirrorAcross / (kHalfAngle * Aspect()),
            down = -0.5f * kMirrorDown / kHalfAngle;
  Matrix place;
  for (int column = 0; column < 4; ++column) {
    const f32 depth = -view.rows[2][column];
    place.rows[0][column] = across * view.rows[0][column] + 0.5f * depth;
    place.rows[1][column] = down * view.rows[1][column] + 0.5f * depth;
    place.rows[2][column] = depth;
  }
  return place;
}

// Rings around the island. The flatter the view, the more the water mirrors.
void DrawSurface(Vec eye) {
  constexpr f32 kRings[] = {0, 7, 10, 13, 17, 23, 32, 46, 70, 110};
  constexpr u32 kSegments = 28;
  for (u32 ring = 0; ring + 1 < std::size(kRings); ++ring) {
    Draw::Begin(Draw::kTriangleStrip, 0, (kSegments + 1) * 2);
    for (u32 segment = 0; segment <= kSegments; ++segment) {
      const f32 angle = 6.2831853f * static_cast<f32>(segment) / kSegments;
      for (const f32 radius : {kRings[ring + 1], kRings[ring]}) {
        const Vec p{radius * std::sin(angle), 0, radius * std::cos(angle)};
        const Vec toEye = Unit(eye - p);
        const f32 flatness = 1 - std::max(toEye.y, 0.0f);
        Draw::Coloured(p, Fade(0x10284CFF, 0.45f + 0.5f * flatness * flatness));
      }
    }
  }
}

}  // namespace

void DrawWater(const Camera& camera) {
  UseHaze(true);
  Draw::UsePlainColours(Draw::kColourOnly);
  Draw::UseDepth(Draw::kWriteDepth);
  Draw::UseBlending(Draw::kReplace);
  Draw::LoadMatrix(Draw::kModelMatrix, camera.view);

  // Both coordinates come from the position: the mirror's with a division, the ripples' with a
  // drift.
  Draw::LoadMatrix(Draw::kTextureMatrix, MirrorPlace(camera.view));
  const f32 time = Game::clock;
  Draw::LoadMatrix(
      Draw::kSecondTextureMatrix,
      {{{0.11f, 0, 0.02f, time * 0.021f}, {-0.02f, 0, 0.16f, time * 0.034f}, {0, 0, 0, 1}}});
  Draw::Transform(0x1018,
                  {Draw::kTextureMatrix << 6 | Draw::kSecondTextureMatrix << 12 | 0x3CF00000});
  Draw::Transform(0x103F, {2});
  Draw::Transform(0x1040, {0x006, 0x004});
  Draw::Transform(0x1050, {0x3D, 0x3D});

  Draw::Bind(0, {kMirror, kMirrorWidth, kMirrorHeight, 4, 0x90});
  Draw::Bind(1, {Game::Asset(Assets::kRippleTexture), 64, 64, 3});
  Draw::Pixel(0x00, 0x10012);  // two coordinates, one colour, one indirect stage
  Draw::Pixel(0x28, 0x40);
  Draw::Pixel(0x27, 0x09);  // it reads map 1 at coordinate 1
  Draw::Pixel(0x25, 0);
  Draw::Pixel(0x06, 0x400200);  // and moves the other coordinate by up to some texels
  Draw::Pixel(0x07, 0xD00000);
  Draw::Pixel(0x08, 0);
  Draw::Pixel(0x10, 0x270);
  Draw::Pixel(0xC0,
              0x08A8BF);  // from the water's own colour to the mirror's, by the vertex's alpha
  Draw::Pixel(0xC1, 0x08FFD0);
  DrawSurface(Game::eye);
  Draw::Pixel(0x10, 0);
}

}  // namespace Scene
