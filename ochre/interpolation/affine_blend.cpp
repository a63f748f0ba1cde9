/*
 * Finds a matrix between two matrices. The prepare functions do the work that does not depend on
 * t: they decide whether a pair can be blended and, for the affine kind, split both matrices into
 * scale, rotation and translation. evaluate_affine_pair then blends these parts and composes them
 * again, or blends the raw elements of a linear pair. The interpolate functions chain both steps
 * and clamp t, which evaluate_affine_pair leaves to its caller.
 */
#include "ochre/interpolation/affine_blend.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numeric>
#include <optional>

namespace ochre::gx {
namespace {

using Vec3 = std::array<f32, 3>;
using Rotation = std::array<Vec3, 3>;  // columns
using Parts = PreparedAffinePair::Parts;

// The least length, of a matrix column or a blended quaternion, that is still used as a divisor.
constexpr f32 kSmallest = 1e-5f;
// Largest dot product between two unit columns, which lets them be almost 3 degrees off a right
// angle.
constexpr f32 kMostSkew = 0.05f;
constexpr f32 kMostDeterminantError = 0.1f;
constexpr f32 kRightAngle = 0.70710677f;  // dot of two quaternions 90 degrees apart

f32 Dot(const Vec3& a, const Vec3& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

f32 Determinant(const Rotation& r) {
  return r[0][0] * (r[1][1] * r[2][2] - r[1][2] * r[2][1]) -
         r[1][0] * (r[0][1] * r[2][2] - r[0][2] * r[2][1]) +
         r[2][0] * (r[0][1] * r[1][2] - r[0][2] * r[1][1]);
}

bool AllFinite(const Matrix3x4& matrix) {
  // Infinity and NaN times zero give NaN, which compares unequal to 0. Finite elements whose row
  // sum overflows are turned down as well.
  f32 sum = 0;  // times zero: what is not finite stays so
  for (const Vec4& row : matrix) sum += (row[0] + row[1] + row[2] + row[3]) * 0;
  return sum == 0;
}

// By the largest of its components, which keeps the division exact enough.
std::array<f32, 4> QuaternionOf(const Rotation& columns) {
  const auto at = [&](u32 row, u32 column) { return columns[column][row]; };
  const f32 trace = at(0, 0) + at(1, 1) + at(2, 2);
  // The root is twice w here and above 1, so the division is harmless.
  if (trace > 0) {
    const f32 root = std::sqrt(trace + 1), s = 0.5f / root;
    return {(at(2, 1) - at(1, 2)) * s, (at(0, 2) - at(2, 0)) * s, (at(1, 0) - at(0, 1)) * s,
            root / 2};
  }
  // With a trace of 0 or less, the largest of x, y and z is at least one half, so this root is not
  // near zero either. A half turn about x has the diagonal 1, -1, -1: i is 0, the root is 2 and
  // the quaternion becomes (1, 0, 0, 0).
  u32 i = at(1, 1) > at(0, 0) ? 1 : 0;
  if (at(2, 2) > at(i, i)) i = 2;
  const u32 j = (i + 1) % 3, k = (i + 2) % 3;
  const f32 root = std::sqrt(1 + at(i, i) - at(j, j) - at(k, k)), s = 0.5f / root;
  std::array<f32, 4> q{};
  q[i] = root / 2;
  q[j] = (at(j, i) + at(i, j)) * s;
  q[k] = (at(k, i) + at(i, k)) * s;
  q[3] = (at(k, j) - at(j, k)) * s;
  return q;
}

std::optional<Parts> Decompose(const Matrix3x4& matrix) {
  if (!AllFinite(matrix)) return std::nullopt;
  Parts parts;
  Rotation columns;
  for (u32 i = 0; i < 3; ++i) {
    parts.translation[i] = matrix[i][3];
    columns[i] = {matrix[0][i], matrix[1][i], matrix[2][i]};
    const f32 length = std::sqrt(Dot(columns[i], columns[i]));
    // The negated comparison also catches NaN. The length can be infinite although the elements
    // are finite, since their squares may overflow.
    if (!(length >= kSmallest) || !std::isfinite(length)) return std::nullopt;
    parts.scale[i] = length;
    for (f32& value : columns[i]) value /= length;
  }
  const f32 skew =
      std::max({std::abs(Dot(columns[0], columns[1])), std::abs(Dot(columns[0], columns[2])),
                std::abs(Dot(columns[1], columns[2]))});
  // Unit columns at right angles give 1, or -1 for a mirror image, which no quaternion can
  // express.
  const f32 determinant = Determinant(columns);
  if (!(skew <= kMostSkew) || !(std::abs(std::abs(determinant) - 1) <= kMostDeterminantError))
    return std::nullopt;
  if (determinant < 0) {  // a mirror image turns like its original
    // Negating both the scale and the column keeps their product, so the matrix is unchanged while
    // the determinant turns positive. For the diagonal -2, 1, 1 the scale becomes -2, 1, 1 and the
    // rotation the identity.
    parts.scale[0] = -parts.scale[0];
    for (f32& value : columns[0]) value = -value;
  }
  parts.rotation = QuaternionOf(columns);
  return parts;
}

// Undoes Decompose: each rotated axis is multiplied by its own scale. The quaternion must have
// unit length, or the result is scaled and distorted.
Matrix3x4 Compose(const Parts& parts) {
  const auto [x, y, z, w] = parts.rotation;
  const f32 rotation[3][3] = {{1 - 2 * (y * y + z * z), 2 * (x * y - z * w), 2 * (x * z + y * w)},
                              {2 * (x * y + z * w), 1 - 2 * (x * x + z * z), 2 * (y * z - x * w)},
                              {2 * (x * z - y * w), 2 * (y * z + x * w), 1 - 2 * (x * x + y * y)}};
  Matrix3x4 matrix;
  for (u32 row = 0; row < 3; ++row) {
    for (u32 column = 0; column < 3; ++column)
      matrix[row][column] = rotation[row][column] * parts.scale[column];
    matrix[row][3] = parts.translation[row];
  }
  return matrix;
}

template <size_t Count>
std::array<f32, Count> Blend(const std::array<f32, Count>& a, const std::array<f32, Count>& b,
                             f32 t) {
  std::array<f32, Count> out;
  for (size_t i = 0; i < Count; ++i) out[i] = a[i] + (b[i] - a[i]) * t;
  return out;
}

f32 Dot(const std::array<f32, 4>& a, const std::array<f32, 4>& b) {
  return std::inner_product(a.begin(), a.end(), b.begin(), 0.0f);
}

// Both matrices, and what follows when they are the same bytes.
PreparedAffinePair PairOf(const Matrix3x4& previous, const Matrix3x4& current) {
  PreparedAffinePair pair{.previous = previous, .current = current};
  // Compares bytes, not values: matrices with the same NaN count as identical and therefore valid,
  // while 0 and -0 differ and take the longer way.
  pair.identical = std::memcmp(&previous, &current, sizeof(Matrix3x4)) == 0;
  pair.valid = pair.identical;
  return pair;
}

}  // namespace

f32 translation_distance_squared(const Matrix3x4& a, const Matrix3x4& b) {
  f32 sum = 0;
  for (u32 row = 0; row < 3; ++row) {
    const f32 step = a[row][3] - b[row][3];
    sum += step * step;
  }
  return sum;
}

f32 transform_match_distance_squared(const Matrix3x4& a, const Matrix3x4& b) {
  // Squares of f32 differences cannot overflow f64, so one range check at the end is enough.
  f64 sum = 0;
  for (u32 row = 0; row < 3; ++row) {
    for (u32 column = 0; column < 4; ++column) {
      const f64 difference = f64{a[row][column]} - b[row][column];
      sum += difference * difference;
    }
  }
  // What is not finite makes the sum so.
  return sum <= std::numeric_limits<f32>::max() ? static_cast<f32>(sum)
                                                : std::numeric_limits<f32>::infinity();
}

PreparedAffinePair prepare_affine_pair(const Matrix3x4& previous, const Matrix3x4& current) {
  PreparedAffinePair pair = PairOf(previous, current);
  if (pair.identical) return pair;
  // Written as a negation so that a NaN distance leaves the pair invalid.
  if (!(translation_distance_squared(previous, current) <= kLargestStepSquared)) return pair;
  const std::optional<Parts> from = Decompose(previous), to = Decompose(current);
  if (!from || !to) return pair;
  pair.from = *from;
  pair.to = *to;
  f32 turn = Dot(from->rotation, to->rotation);
  // A quaternion and its negative describe one rotation; without the flip the blend would pass
  // through the longer arc.
  if (turn < 0) {  // the same rotation, the short way round
    for (f32& value : pair.to.rotation) value = -value;
    turn = -turn;
  }
  // The dot is the cosine of half the turn: 60 degrees give 0.87 and pass, 120 degrees give 0.5
  // and do not.
  pair.valid = turn >= kRightAngle;
  return pair;
}

PreparedAffinePair prepare_indexed_pair(const Matrix3x4& previous, const Matrix3x4& current) {
  PreparedAffinePair pair = PairOf(previous, current);
  pair.linear = true;
  pair.valid =
      pair.identical || (AllFinite(previous) && AllFinite(current) &&
                         translation_distance_squared(previous, current) <= kLargestStepSquared);
  return pair;
}

bool evaluate_affine_pair(const PreparedAffinePair& pair, f32 t, Matrix3x4& out) {
  // Set first, so that each return of false leaves the current matrix in place.
  out = pair.current;
  if (!pair.valid || pair.identical) return pair.valid;
  if (pair.linear) {
    for (u32 row = 0; row < 3; ++row) out[row] = Blend(pair.previous[row], pair.current[row], t);
    return true;
  }
  Parts parts{.scale = Blend(pair.from.scale, pair.to.scale, t),
              .translation = Blend(pair.from.translation, pair.to.translation, t),
              .rotation = Blend(pair.from.rotation, pair.to.rotation, t)};
  // A straight blend cuts across the arc and comes out too short: halfway through a 90 degree turn
  // the length is about 0.92. Compose needs it to be 1 again.
  const f32 length = std::sqrt(Dot(parts.rotation, parts.rotation));
  if (!(length >= kSmallest) || !std::isfinite(length)) return false;
  for (f32& value : parts.rotation) value /= length;
  out = Compose(parts);
  return true;
}

bool interpolate_transform(const Matrix3x4& previous, const Matrix3x4& current, f32 t,
                           Matrix3x4& out) {
  return evaluate_affine_pair(prepare_affine_pair(previous, current), std::clamp(t, 0.0f, 1.0f),
                              out);
}

bool interpolate_transform_midpoint(const Matrix3x4& previous, const Matrix3x4& current,
                                    Matrix3x4& out) {
  return interpolate_transform(previous, current, 0.5f, out);
}

bool interpolate_indexed_transform(const Matrix3x4& previous, const Matrix3x4& current, f32 t,
                                   Matrix3x4& out) {
  return evaluate_affine_pair(prepare_indexed_pair(previous, current), std::clamp(t, 0.0f, 1.0f),
                              out);
}

}  // namespace ochre::gx
