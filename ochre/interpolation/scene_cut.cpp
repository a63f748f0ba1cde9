#include "ochre/interpolation/scene_cut.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "ochre/interpolation/affine_blend.h"

namespace ochre::gx {
namespace {

constexpr f32 kSmallestCosine = 0.70710677f;  // 45 degrees within one frame
constexpr f32 kLongestWay = 1;                // half of the picture
constexpr f32 kFastestStart = 8;              // times the step before

// The cosine of how far the third axis turned.
f32 TurnCosine(const Matrix3x4& a, const Matrix3x4& b) {
  f32 dot = 0, lengthA = 0, lengthB = 0;
  for (u32 row = 0; row < 3; ++row) {
    dot += a[row][2] * b[row][2];
    lengthA += a[row][2] * a[row][2];
    lengthB += b[row][2] * b[row][2];
  }
  return dot / std::sqrt(lengthA * lengthB);
}

struct Place {
  f32 x, y;  // from -1 to 1 within the picture
  bool inFront;
};

Place PlaceOf(const FrameTransformEntry& draw) {
  const auto along = [&](const Vec4& row) {
    return row[0] * draw.position[0][3] + row[1] * draw.position[1][3] +
           row[2] * draw.position[2][3] + row[3];
  };
  const f32 w = along(draw.projection[3]);
  return {along(draw.projection[0]) / w, along(draw.projection[1]) / w, w > 0};
}

// How near the camera sees anything. Nothing else tells how large the game's units are.
f32 NearestOf(const FrameTransformEntry& draw) {
  return std::abs(draw.projection[2][3] / (1 + draw.projection[2][2]));
}

bool Jumped(const FrameTransformEntry& previous, const FrameTransformEntry& current) {
  if (TurnCosine(previous.position, current.position) < kSmallestCosine) return true;
  // What is built in world coordinates has its origin anywhere, mostly out of sight. But all draws
  // see the camera move, and it doesn't get up speed within one frame.
  const f32 nearest = NearestOf(current);
  if (!(current.cameraStep > nearest)) return false;
  if (previous.cameraStep >= 0 &&
      current.cameraStep > previous.cameraStep * kFastestStart + nearest) {
    return true;
  }
  const Place from = PlaceOf(previous), to = PlaceOf(current);
  if (!from.inFront || !to.inFront) return false;  // its place tells nothing
  return std::abs(from.x - to.x) > kLongestWay || std::abs(from.y - to.y) > kLongestWay;
}

using Vec3 = std::array<f32, 3>;

Vec3 Cross(const Vec4& a, const Vec4& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

}  // namespace

f32 camera_step(const Matrix3x4& previous, const Matrix3x4& current) {
  // Where the draw's own coordinates have the earlier camera, times the determinant.
  const Vec3 x = Cross(previous[1], previous[2]), y = Cross(previous[2], previous[0]),
             z = Cross(previous[0], previous[1]);
  const f32 determinant = previous[0][0] * x[0] + previous[0][1] * x[1] + previous[0][2] * x[2];
  Vec3 camera;
  for (u32 i = 0; i < 3; ++i)
    camera[i] = -(x[i] * previous[0][3] + y[i] * previous[1][3] + z[i] * previous[2][3]);
  f32 squared = 0;
  for (const Vec4& row : current) {
    const f32 way =
        (row[0] * camera[0] + row[1] * camera[1] + row[2] * camera[2]) / determinant + row[3];
    squared += way * way;
  }
  return std::isfinite(squared) ? std::sqrt(squared) : kNoStep;
}

bool is_scene_cut(const FrameTransforms& current, const FrameTransforms& previous,
                  const std::vector<u32>& partners) {
  u32 moved = 0, jumped = 0;
  for (u32 entry = 0; entry < partners.size(); ++entry) {
    const FrameTransformEntry& now = current.entries[entry];
    if (partners[entry] == kNoEntry || now.indexed != nullptr) continue;
    const FrameTransformEntry& before = previous.entries[partners[entry]];
    if (before.position == now.position) continue;
    ++moved;
    jumped += Jumped(before, now);
  }
  return jumped * 2 > moved;
}

}  // namespace ochre::gx
