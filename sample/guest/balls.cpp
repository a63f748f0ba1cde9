// The orb that the player rolls, and the thorn ball that hunts it.
#include <algorithm>

#include "scene.h"

namespace Scene {
namespace {

// A sphere of strips, from pole to pole. `swell` changes the radius at a ring and a step.
template <typename Swell>
void DrawSphere(u32 rings, u32 steps, f32 repeats, Swell swell) {
  // The normal is the direction from the centre and ignores swell, so a raised vertex is lit as on
  // a smooth sphere.
  const auto vertex = [&](u32 ring, u32 step) {
    const f32 down = 3.1415927f * static_cast<f32>(ring) / static_cast<f32>(rings);
    const f32 around = 6.2831853f * static_cast<f32>(step) / static_cast<f32>(steps);
    const Vec normal{std::sin(down) * std::cos(around), std::cos(down),
                     std::sin(down) * std::sin(around)};
    Draw::Lit(normal * swell(ring, step), normal,
              repeats * static_cast<f32>(step) / static_cast<f32>(steps),
              static_cast<f32>(ring) / static_cast<f32>(rings));
  };
  // Each strip joins two neighbouring rings. Step 0 and the last step share a place but not a
  // texture coordinate, which closes the seam; 16 steps need 34 vertices.
  for (u32 ring = 0; ring < rings; ++ring) {
    Draw::Begin(Draw::kTriangleStrip, 1, (steps + 1) * 2);
    for (u32 step = 0; step <= steps; ++step) {
      vertex(ring, step);
      vertex(ring + 1, step);
    }
  }
}

// Takes light away from the ground below.
void DrawShadow(const Camera& camera, Vec ball, f32 radius) {
  const f32 ground = std::max(Game::GroundHeight(ball.x, ball.z), 0.0f);
  const f32 height = std::max(ball.y - radius - ground, 0.0f);
  // A higher ball has a wider and weaker shadow: at height 0 it is 1.7 radii and 0.75, at height 1
  // it is 2.7 radii and 0.25.
  const f32 half = radius * (1.7f + height), strength = 0.75f / (1 + 2 * height);
  UseHaze(false);
  BeginGlows();
  Draw::LoadMatrix(Draw::kModelMatrix, camera.view);
  Draw::UseBlending(Draw::kDarken);
  const auto corner = [&](f32 x, f32 z, f32 u, f32 v) {
    const Vec p{ball.x + x * half, 0, ball.z + z * half};
    // A corner never lies lower than the ground under the ball. The extra 0.06 keeps the quad from
    // coinciding with the surface.
    const f32 lift = std::max({Game::GroundHeight(p.x, p.z), ground, 0.0f}) + 0.06f;
    Draw::Textured({{p.x, lift, p.z}, Shade(0xFFFFFFFF, strength), u, v});
  };
  Draw::Begin(Draw::kQuads, 0, 4);
  corner(-1, -1, 0, 0);
  corner(1, -1, 1, 0);
  corner(1, 1, 1, 1);
  corner(-1, 1, 0, 1);
}

void BeginBall(const Camera& camera, Vec at, f32 radius, const Matrix& turn, u32 ambient) {
  UseHaze(true);
  Draw::UseLighting(ambient);
  Draw::UseDepth(Draw::kWriteDepth);
  Draw::UseBlending(Draw::kReplace);
  // Applied from right to left: the sphere is scaled and turned about its own centre, and only
  // then moved.
  Draw::LoadMatrix(Draw::kModelMatrix,
                   camera.view * Moved(at) * turn * Scaled({radius, radius, radius}));
  // Leaves out the radius, which would change the length of the normals and so the light.
  Draw::LoadNormalMatrix(Draw::kModelMatrix, camera.view * turn);
}

}  // namespace

void DrawOrb(const Camera& camera) {
  const Vec orb = Game::orb;
  if (!camera.mirrored) DrawShadow(camera, orb, Game::kOrbRadius);
  BeginBall(camera, orb, Game::kOrbRadius, Game::orbTurn, 0xB0B8D8FF);
  Draw::Bind(0, {Game::Asset(Assets::kOrbTexture), 64, 64, 6});
  DrawSphere(10, 16, 2, [](u32, u32) { return 1.0f; });
}

void DrawThorn(const Camera& camera) {
  const Vec thorn = Game::thorn;
  if (!camera.mirrored) DrawShadow(camera, thorn, Game::kThornRadius);
  const Matrix turn = Turned(Unit({0.3f, 0.2f, 1}), Game::clock * 2.4f);
  BeginBall(camera, thorn, Game::kThornRadius, turn, 0x602838FF);
  Draw::Bind(0, {Game::Asset(Assets::kGroundTexture), 128, 128, 14, 0x95, 7});
  // Spikes sit on odd rings, at even steps on ring 1 and odd steps on ring 3. The poles, rings 0
  // and 8, keep one radius, and the even number of steps makes both sides of the seam match.
  DrawSphere(8, 16, 2, [](u32 ring, u32 step) {
    return ring % 2 == 1 && (step + ring / 2) % 2 == 0 ? 1.45f : 0.8f;
  });
  UseHaze(false);
  BeginGlows();
  // The strength swings between 0.5 and 1.
  DrawGlow(camera, thorn, 3.2f, Shade(0x801824FF, 0.75f + 0.25f * std::sin(Game::clock * 6)));
}

}  // namespace Scene
