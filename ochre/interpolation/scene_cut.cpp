#include "ochre/interpolation/scene_cut.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "ochre/interpolation/affine_blend.h"

namespace ochre::gx {
namespace {

constexpr f32 kSmallestCosine = 0.70710677f;  // 45 degrees within one frame
constexpr f32 kLongestWay = 1;                // half of the picture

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

bool Jumped(const FrameTransformEntry& previous, const FrameTransformEntry& current) {
  if (TurnCosine(previous.position, current.position) < kSmallestCosine) return true;
  const Place from = PlaceOf(previous), to = PlaceOf(current);
  if (!from.inFront || !to.inFront) return false;  // its place tells nothing
  return std::abs(from.x - to.x) > kLongestWay || std::abs(from.y - to.y) > kLongestWay;
}

}  // namespace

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
