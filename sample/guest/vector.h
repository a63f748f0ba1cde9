// Points, directions and the matrices that place them, as intermediate values of guest code.
#pragma once

#include <cmath>

#include "platform/types.h"

struct Vec {
  f32 x = 0, y = 0, z = 0;
};
constexpr Vec operator+(Vec a, Vec b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr Vec operator-(Vec a, Vec b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr Vec operator*(Vec a, f32 s) { return {a.x * s, a.y * s, a.z * s}; }
constexpr f32 Dot(Vec a, Vec b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr Vec Cross(Vec a, Vec b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline f32 Length(Vec a) { return std::sqrt(Dot(a, a)); }
inline Vec Unit(Vec a) {
  const f32 length = Length(a);
  return length > 0 ? a * (1 / length) : Vec{};
}
constexpr f32 Blend(f32 a, f32 b, f32 t) { return a + (b - a) * t; }
constexpr Vec Blend(Vec a, Vec b, f32 t) { return a + (b - a) * t; }

// Three rows of a direction and an offset, as the graphics processor takes them.
struct Matrix {
  f32 rows[3][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};
};

constexpr Vec Transform(const Matrix& m, Vec v) {
  return {m.rows[0][0] * v.x + m.rows[0][1] * v.y + m.rows[0][2] * v.z + m.rows[0][3],
          m.rows[1][0] * v.x + m.rows[1][1] * v.y + m.rows[1][2] * v.z + m.rows[1][3],
          m.rows[2][0] * v.x + m.rows[2][1] * v.y + m.rows[2][2] * v.z + m.rows[2][3]};
}

// First b, then a.
constexpr Matrix operator*(const Matrix& a, const Matrix& b) {
  Matrix result;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 4; ++column) {
      f32 sum = column == 3 ? a.rows[row][3] : 0;
      for (int i = 0; i < 3; ++i) sum += a.rows[row][i] * b.rows[i][column];
      result.rows[row][column] = sum;
    }
  }
  return result;
}

constexpr Matrix Moved(Vec by) { return {{{1, 0, 0, by.x}, {0, 1, 0, by.y}, {0, 0, 1, by.z}}}; }
constexpr Matrix Scaled(Vec by) { return {{{by.x, 0, 0, 0}, {0, by.y, 0, 0}, {0, 0, by.z, 0}}}; }

// Turned around an axis of length 1.
inline Matrix Turned(Vec axis, f32 angle) {
  const f32 c = std::cos(angle), s = std::sin(angle), k = 1 - c;
  return {{{c + axis.x * axis.x * k, axis.x * axis.y * k - axis.z * s,
            axis.x * axis.z * k + axis.y * s, 0},
           {axis.y * axis.x * k + axis.z * s, c + axis.y * axis.y * k,
            axis.y * axis.z * k - axis.x * s, 0},
           {axis.z * axis.x * k - axis.y * s, axis.z * axis.y * k + axis.x * s,
            c + axis.z * axis.z * k, 0}}};
}

// The view from an eye towards a point, with y upwards. The viewer looks along -z.
inline Matrix View(Vec eye, Vec towards) {
  const Vec back = Unit(eye - towards);
  const Vec right = Unit(Cross({0, 1, 0}, back));
  const Vec up = Cross(back, right);
  return {{{right.x, right.y, right.z, -Dot(right, eye)},
           {up.x, up.y, up.z, -Dot(up, eye)},
           {back.x, back.y, back.z, -Dot(back, eye)}}};
}
