// Where the draws of one frame stood: their matrices, and keys to find them again one frame later.
#pragma once

#include <memory>
#include <vector>

#include "ochre/interpolation/draw_groups.h"
#include "ochre/state/transform_records.h"

namespace ochre::gx {

inline constexpr u32 kMatrixSlots = 10;
inline constexpr f32 kNoStep = -1;  // of the camera: unknown

// Of a draw whose vertices choose among several matrices. Only slots of the draw's mask count.
struct IndexedMatrices {
  std::array<Matrix3x4, kMatrixSlots> position{};
  std::array<Matrix3x4, kMatrixSlots> normal{};
  std::array<u64, kMatrixSlots> hash{};  // of both
};

struct FrameTransformEntry {
  Matrix4x4 projection{};
  u64 viewportHash = 0;
  Matrix3x4 position{};  // zero when `indexed` is set
  Matrix3x4 normal{};
  std::unique_ptr<IndexedMatrices> indexed;
  u16 mask = 0;             // slots that the vertices use
  u64 projecting = 0;       // as in the layout of its block
  u32 firstProjecting = 0;  // those matrices, in `FrameTransforms::projecting`
  // Where it will stand one frame later if it goes on like this; set when the frame is finished.
  bool hasPrediction = false;
  Matrix3x4 predicted{};
  f32 cameraStep = kNoStep;  // since the frame before, as this draw sees it; set with them

  // What a draw of the next frame is compared with.
  const Matrix3x4& Reference() const { return hasPrediction ? predicted : position; }
};

struct FrameTransforms {
  std::vector<FrameTransformEntry> entries;  // in the order they were recorded
  std::vector<Matrix3x4> projecting;         // of all entries
  DrawGroups exact;                          // the same vertices in the same state
  DrawGroups stable;                         // the same state, whatever the vertices

  void Clear();
};

// Zero-filled or used before.
std::unique_ptr<IndexedMatrices> take_indexed_matrices();

}  // namespace ochre::gx
