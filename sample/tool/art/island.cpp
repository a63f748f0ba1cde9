// The island: a field of heights, its vertex arrays, the display list that draws it and the places
// of what stands on it.
#include <algorithm>
#include <numbers>

#include "guest/island_field.h"
#include "tool/art/art.h"
#include "tool/art/image.h"

namespace {

using namespace IslandField;

constexpr u8 kDrawTriangles = 0x90 | 2;  // with vertex format 2

f32 Along(u32 index) { return static_cast<f32>(index) * kStep - kReach; }

// Gentle hills that sink below the water before the field ends.
f32 Height(f32 x, f32 z) {
  const f32 radius = std::hypot(x, z);
  const f32 shore = 11.2f + 1.6f * (Clouds(std::atan2(z, x) * 2 + 8, 0.5f, 64, 71, 2) - 0.5f) * 2;
  const f32 hills = 0.25f + 0.95f * Clouds(x * 0.22f + 16, z * 0.22f + 16, 64, 73, 3);
  const f32 middle = SmoothStep(1.5f, 5, radius);  // a flat place to start on
  return Mix(Mix(0.45f, hills, middle), -1.1f, SmoothStep(shore - 2.2f, shore + 1.2f, radius));
}

s16 Fixed(f32 value) { return static_cast<s16>(std::lround(value * kUnit)); }

// A display list of the field's triangles, chosen by how many of their corners are above the water.
template <typename Chosen>
std::vector<u8> TrianglesOf(Chosen chosen) {
  std::vector<u16> corners;
  const auto add = [&](std::initializer_list<u32> points) {
    const auto isDry = [](u32 point) {
      return Height(Along(point % kSide), Along(point / kSide)) > 0;
    };
    if (chosen(static_cast<int>(std::ranges::count_if(points, isDry))))
      corners.insert(corners.end(), points.begin(), points.end());
  };
  for (u32 row = 0; row + 1 < kSide; ++row) {
    for (u32 column = 0; column + 1 < kSide; ++column) {
      const u32 corner = row * kSide + column;
      add({corner, corner + 1, corner + kSide});
      add({corner + 1, corner + kSide + 1, corner + kSide});
    }
  }
  BigEndianBytes list;
  list.Put(kDrawTriangles);
  list.Put(static_cast<u16>(corners.size()));
  for (const u16 corner : corners) {
    for (int attribute = 0; attribute < 3; ++attribute) list.Put(corner);
  }
  list.AlignTo(32);  // with commands that do nothing
  return list.Bytes();
}

}  // namespace

void AddIsland(AssetPack& pack) {
  BigEndianBytes positions, normals, coordinates;
  for (u32 row = 0; row < kSide; ++row) {
    for (u32 column = 0; column < kSide; ++column) {
      const f32 x = Along(column), z = Along(row);
      positions.Put(Fixed(x));
      positions.Put(Fixed(Height(x, z)));
      positions.Put(Fixed(z));
      const f32 slopeX = (Height(x + 0.4f, z) - Height(x - 0.4f, z)) / 0.8f;
      const f32 slopeZ = (Height(x, z + 0.4f) - Height(x, z - 0.4f)) / 0.8f;
      const f32 length = std::sqrt(slopeX * slopeX + 1 + slopeZ * slopeZ);
      for (const f32 part : {-slopeX, 1.0f, -slopeZ})
        normals.Put(static_cast<s8>(std::lround(part / length * 64)));
      coordinates.Put(Fixed(x / 5));
      coordinates.Put(Fixed(z / 5));
    }
  }
  pack.Add("IslandPositions", positions.Bytes());
  pack.Add("IslandNormals", normals.Bytes());
  pack.Add("IslandCoordinates", coordinates.Bytes());

  // What lies under water as a whole is never seen, and the mirror image must have nothing below
  // it.
  pack.Add("IslandList", TrianglesOf([](int dryCorners) { return dryCorners > 0; }));
  pack.Add("MirrorList", TrianglesOf([](int dryCorners) { return dryCorners == 3; }));

  // Eight pillars in a ring, then the sixteen fireflies' homes: x and z.
  BigEndianBytes places;
  for (u32 i = 0; i < 24; ++i) {
    const f32 turn = i < 8 ? (static_cast<f32>(i) + 0.5f) / 8 : static_cast<f32>(i) * 0.381966f;
    const f32 radius = i < 8 ? 12.9f : 2.5f + 6.2f * std::sqrt(static_cast<f32>(i - 7) / 16);
    places.Put(Fixed(radius * std::cos(2 * std::numbers::pi_v<f32> * turn)));
    places.Put(Fixed(radius * std::sin(2 * std::numbers::pi_v<f32> * turn)));
  }
  pack.Add("Places", places.Bytes());
}
