/*
 * Blends pairs of transforms and compares the results, element by element, with transforms built
 * directly for the middle of the way. Each case of the table goes through the midpoint function
 * and the general one, and both must agree on whether the pair can be blended. Where it can't, the
 * output still has to be filled, with the current transform. Infinite positions, the indexed
 * variant and the squared distance follow after the table.
 */
#include "ochre/interpolation/affine_blend.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace ochre::gx;

// Turned around z, each axis scaled, then moved along x.
Matrix3x4 Made(f32 degrees, f32 x = 0, std::array<f32, 3> scale = {1, 1, 1}) {
  // Each scale multiplies a whole column, so the object is scaled before it turns; x stands apart
  // in the last column.
  const f32 c = std::cos(degrees * 0.01745329f), s = std::sin(degrees * 0.01745329f);
  return {{{c * scale[0], -s * scale[1], 0, x},
           {s * scale[0], c * scale[1], 0, 0},
           {0, 0, scale[2], 0}}};
}

void ExpectNear(const Matrix3x4& actual, const Matrix3x4& expected, const char* name) {
  for (u32 row = 0; row < 3; ++row) {
    for (u32 column = 0; column < 4; ++column)
      EXPECT_NEAR(actual[row][column], expected[row][column], 2e-4f) << name << row << column;
  }
}

TEST(AffineBlend, GoesTheWayOfTheObject) {
  const Matrix3x4 skewed{{{1, 0.5f, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
  struct Case {
    const char* name;
    Matrix3x4 previous, current;
    bool valid;
    Matrix3x4 half;
  };
  // From 170 to -170 degrees is a turn of 20 through 180, not one of 340 back through 0. A turn of
  // 80 passes and one of 91 doesn't; a move of 1500 passes and one of 1500.1 doesn't.
  const Case cases[] = {
      {"moves", Made(0, 10), Made(0, 30), true, Made(0, 20)},
      {"turns past the half circle", Made(170), Made(-170), true, Made(180)},
      {"turns around another axis than the largest", Made(150), Made(210), true, Made(180)},
      {"grows while it turns", Made(0, 0, {1, 2, 3}), Made(80, 0, {3, 2, 1}), true,
       Made(40, 0, {2, 2, 2})},
      {"stays a mirror image", Made(0, 0, {-1, 1, 1}), Made(60, 0, {-1, 1, 1}), true,
       Made(30, 0, {-1, 1, 1})},
      {"turns too far", Made(0), Made(91), false, Made(91)},
      {"jumps", Made(0, 0), Made(0, 1500.1f), false, Made(0, 1500.1f)},
      {"just doesn't jump", Made(0, 0), Made(0, 1500), true, Made(0, 750)},
      {"is skewed", Made(0), skewed, false, skewed},
      {"is skewed, and stands still", skewed, skewed, true, skewed},
      {"is flat", Made(0), Made(0, 0, {1, 1, 0}), false, Made(0, 0, {1, 1, 0})},
  };
  for (const Case& c : cases) {
    Matrix3x4 out;
    EXPECT_EQ(interpolate_transform_midpoint(c.previous, c.current, out), c.valid) << c.name;
    ExpectNear(out, c.half, c.name);
    // A factor of 2 lies beyond the current transform, yet has to give just that one.
    EXPECT_EQ(interpolate_transform(c.previous, c.current, 2, out), c.valid) << c.name;
    ExpectNear(out, c.current, c.name);
  }
  const f32 infinite = std::numeric_limits<f32>::infinity();
  Matrix3x4 out;
  EXPECT_FALSE(interpolate_transform(Made(0), Made(0, infinite), 0.5f, out));
  EXPECT_FALSE(interpolate_indexed_transform(Made(0, infinite), Made(0), 0.5f, out));
  // The indexed variant takes the skew that the other refuses: halfway from 0 to 0.5 is 0.25.
  EXPECT_TRUE(interpolate_indexed_transform(Made(0), skewed, 0.5f, out));
  EXPECT_FLOAT_EQ(out[0][1], 0.25f);
  EXPECT_EQ(transform_match_distance_squared(Made(0), Made(0, infinite)), infinite);
  EXPECT_FLOAT_EQ(transform_match_distance_squared(Made(0, 3), Made(0, 7)), 16);
}

}  // namespace
