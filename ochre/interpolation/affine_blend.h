// Matrices between two matrices. Pure; any thread.
#pragma once

#include <array>

#include "ochre/state/transform_records.h"

namespace ochre::gx {

// Further apart, two matrices belong to different places: the object was moved, not rolled.
inline constexpr f32 kLargestStepSquared = 2'250'000;  // 1500 units

f32 translation_distance_squared(const Matrix3x4& a, const Matrix3x4& b);
// How unlike two matrices are, over all elements; infinite when one is not finite.
f32 transform_match_distance_squared(const Matrix3x4& a, const Matrix3x4& b);

// Two matrices taken apart once, to be blended several times.
struct PreparedAffinePair {
  struct Parts {
    std::array<f32, 3> scale{};
    std::array<f32, 3> translation{};
    std::array<f32, 4> rotation{0, 0, 0, 1};  // quaternion x, y, z, w
  };
  Matrix3x4 previous{};
  Matrix3x4 current{};
  Parts from;
  Parts to;
  bool linear = false;     // element by element, without the parts
  bool identical = false;  // nothing moved
  bool valid = false;      // else only `current` makes sense
};

// Rotation, scale and translation each on their way. Not valid: skewed, or too far apart.
PreparedAffinePair prepare_affine_pair(const Matrix3x4& previous, const Matrix3x4& current);
// Vertices between several matrices must not come apart, so these blend element by element.
PreparedAffinePair prepare_indexed_pair(const Matrix3x4& previous, const Matrix3x4& current);
// `t` from 0 (previous) to 1. False: `out` is the current matrix, since there is no way between.
bool evaluate_affine_pair(const PreparedAffinePair& pair, f32 t, Matrix3x4& out);

// The same in one step.
bool interpolate_transform(const Matrix3x4& previous, const Matrix3x4& current, f32 t,
                           Matrix3x4& out);
bool interpolate_transform_midpoint(const Matrix3x4& previous, const Matrix3x4& current,
                                    Matrix3x4& out);
bool interpolate_indexed_transform(const Matrix3x4& previous, const Matrix3x4& current, f32 t,
                                   Matrix3x4& out);

}  // namespace ochre::gx
