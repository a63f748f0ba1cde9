#include "ochre/interpolation/uniform_blending.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "ochre/core/never_destroyed.h"
#include "ochre/interpolation/affine_blend.h"
#include "ochre/interpolation/palette_matching.h"
#include "ochre/interpolation/worker_pool.h"

namespace ochre::gx {
namespace {

constexpr size_t kWorthThreads = 64;

// One matrix of a draw: where it goes in the block, and both of its ends.
struct MatrixBlend {
  u32 slot;
  PreparedAffinePair position;
  PreparedAffinePair normal;
};

struct DrawBlend {
  u32 previousEntry = kNoEntry;  // kNoEntry: the draw stays as it is
  u32 first = 0;                 // in `matrices`
  u32 count = 0;
  bool prepared = false;
};

// Keeps its storage from frame to frame.
struct Blends {
  std::vector<DrawBlend> draws;  // by current entry
  std::vector<MatrixBlend> matrices;
  bool differs = false;
};

bool Moves(const PreparedAffinePair& pair) { return pair.valid && !pair.identical; }

void PrepareIndexed(Blends& blends, DrawBlend& draw, const FrameTransformEntry& entry,
                    const ResolvedMatrices& resolved) {
  for (u32 slot = 0; slot < kMatrixSlots; ++slot) {
    if ((entry.mask >> slot & 1) == 0) continue;
    const auto [position, normal] = resolved.slots[slot];
    if (position == nullptr) return;
    const MatrixBlend blend{slot, prepare_indexed_pair(*position, entry.indexed->position[slot]),
                            prepare_indexed_pair(*normal, entry.indexed->normal[slot])};
    // One matrix alone left behind would tear the draw apart.
    if (!blend.position.valid || !blend.normal.valid) return;
    blends.matrices.push_back(blend);
    ++draw.count;
  }
  draw.previousEntry = resolved.previousEntry;
}

void WriteAt(std::span<u8> block, u32 offset, const auto& value) {
  std::memcpy(block.subspan(offset, sizeof(value)).data(), &value, sizeof(value));
}

Matrix4x4 BlendProjection(const Matrix4x4& previous, const Matrix4x4& current, f32 t) {
  Matrix4x4 out = current;
  for (u32 row = 0; row < 4; ++row) {
    for (u32 column = 0; column < 4; ++column) {
      const f32 from = previous[row][column], to = current[row][column];
      if (std::isfinite(from) && std::isfinite(to)) out[row][column] = from + (to - from) * t;
    }
  }
  return out;
}

void Write(const PendingUniformInterpolation& pending, const Blends& blends,
           const FrameTransforms& current, const FrameTransforms& previous) {
  const InterpolatedUniformLayout& layout = pending.layout;
  std::ranges::copy(layout.block, pending.copy.begin());
  const DrawBlend& draw = blends.draws[pending.entry];
  if (draw.previousEntry == kNoEntry) return;
  WriteAt(pending.copy, layout.projection,
          BlendProjection(previous.entries[draw.previousEntry].projection,
                          current.entries[pending.entry].projection, pending.way));
  for (u32 i = 0; i < draw.count; ++i) {
    const MatrixBlend& blend = blends.matrices[draw.first + i];
    Matrix3x4 matrix;
    evaluate_affine_pair(blend.position, pending.way, matrix);
    WriteAt(pending.copy, layout.positions + blend.slot * sizeof(Matrix3x4), matrix);
    evaluate_affine_pair(blend.normal, pending.way, matrix);
    WriteAt(pending.copy, layout.normals + blend.slot * sizeof(Matrix3x4), matrix);
  }
}

void Prepare(Blends& blends, const std::vector<PendingUniformInterpolation>& pending,
             const FrameTransforms& current, const FrameTransforms& previous,
             const std::vector<u32>& partners) {
  const std::vector<ResolvedMatrices>& palettes = resolve_palettes(current, previous, partners);
  blends.draws.assign(current.entries.size(), {});
  blends.matrices.clear();
  blends.differs = false;
  for (const PendingUniformInterpolation& copy : pending) {
    DrawBlend& draw = blends.draws[copy.entry];
    if (draw.prepared) continue;
    draw.prepared = true;
    draw.first = static_cast<u32>(blends.matrices.size());
    const FrameTransformEntry& entry = current.entries[copy.entry];
    if (entry.indexed != nullptr) {
      if (!palettes.empty()) PrepareIndexed(blends, draw, entry, palettes[copy.entry]);
    } else if (partners[copy.entry] != kNoEntry) {
      draw.previousEntry = partners[copy.entry];
      const FrameTransformEntry& before = previous.entries[draw.previousEntry];
      blends.matrices.push_back({copy.layout.slot,
                                 prepare_affine_pair(before.position, entry.position),
                                 prepare_affine_pair(before.normal, entry.normal)});
      draw.count = 1;
    }
    if (draw.previousEntry == kNoEntry) continue;
    blends.differs =
        blends.differs || previous.entries[draw.previousEntry].projection != entry.projection ||
        std::any_of(
            blends.matrices.begin() + draw.first, blends.matrices.end(),
            [](const MatrixBlend& blend) { return Moves(blend.position) || Moves(blend.normal); });
  }
}

}  // namespace

bool write_interpolated_uniforms(const std::vector<PendingUniformInterpolation>& pending,
                                 const FrameTransforms& current, const FrameTransforms& previous,
                                 const std::vector<u32>& partners) {
  static NeverDestroyed<Blends> s_blends;
  Blends& blends = s_blends.value;
  Prepare(blends, pending, current, previous, partners);
  if (!blends.differs) return false;
  const auto write = [&](u64 i) { Write(pending[i], blends, current, previous); };
  if (pending.size() < kWorthThreads) {
    for (size_t i = 0; i < pending.size(); ++i) write(i);
  } else {
    InterpolationWorkerPool::instance().run(pending.size(), write);
  }
  return true;
}

}  // namespace ochre::gx
