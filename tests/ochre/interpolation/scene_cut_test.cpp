// When the camera goes elsewhere, and when it only moves.
#include "ochre/interpolation/scene_cut.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace ochre::gx;

struct Camera {
  f32 x = 0, z = 0;
  f32 turn = 0;
};

// What a draw in world coordinates gets.
Matrix3x4 ViewFrom(const Camera& camera) {
  const f32 c = std::cos(camera.turn), s = std::sin(camera.turn);
  return {{{c, 0, s, -c * camera.x - s * camera.z},
           {0, 1, 0, 0},
           {-s, 0, c, s * camera.x - c * camera.z}}};
}

TEST(SceneCut, TellsJumpsFromMovement) {
  constexpr f32 kNear = 0.5f, kFar = 64;
  constexpr f32 kDepth = kNear / (kFar - kNear);
  struct Case {
    const char* name;
    Camera cameras[3];  // one frame after the other
    bool cut;
  };
  // The world's origin is behind all of them, unless they say otherwise.
  const Case cases[] = {
      {"stands still", {{0, -20}, {0, -20}, {0, -20}}, false},
      {"starts to run", {{0, -20}, {0, -20}, {0, -20.4f}}, false},
      {"runs", {{0, -20}, {0, -22}, {0, -25}}, false},
      {"looks around", {{0, -20}, {0, -20, 0.1f}, {0, -20, 0.7f}}, false},
      {"into the player's head", {{0, -20}, {0, -20.1f}, {0, -30}}, true},
      {"to the side", {{0, -20}, {0.1f, -20}, {9, -20}}, true},
      {"and on from there", {{0, -20}, {0, -30}, {0, -30.1f}}, false},
      {"turns away", {{0, -20}, {0, -20}, {0, -20, 1}}, true},
      {"origin in sight", {{0, 20}, {0, 20}, {0, 10}}, true},
      {"passes the origin closely", {{0.2f, 0.3f}, {0.2f, 0.2f}, {0.2f, 0.1f}}, false},
  };
  for (const Case& c : cases) {
    FrameTransforms frames[2];
    for (u32 frame = 0; frame < 2; ++frame) {
      FrameTransformEntry& entry = frames[frame].entries.emplace_back();
      entry.projection = {
          {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, kDepth, kDepth * kFar}, {0, 0, -1, 0}}};
      entry.position = ViewFrom(c.cameras[frame + 1]);
      entry.cameraStep = camera_step(ViewFrom(c.cameras[frame]), entry.position);
    }
    EXPECT_EQ(is_scene_cut(frames[1], frames[0], {0}), c.cut) << c.name;
  }
  // Flat things can't tell where the camera was.
  EXPECT_EQ(camera_step({}, ViewFrom({})), kNoStep);
}

}  // namespace
