/*
 * Fills the uniform blocks of in-between pictures by blending each draw's matrices from the
 * previous frame toward the current one. Prepare runs first, on the calling thread, and gives each
 * draw one DrawBlend and a run of MatrixBlend entries, once per draw however many blocks ask for
 * it. Write then fills one block: it copies the real block and lays the projection and the
 * matrices, evaluated at that block's `way`, over it. Since Write only reads what Prepare made, a
 * large batch can be spread over the worker pool.
 */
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
  u32 offset;
  PreparedAffinePair pair;
};

// Its matrices are the `count` entries from `first`. `prepared` is set even when the draw can't be
// blended, so that a second block of the same draw doesn't try again.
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
  // True once a blended draw has a projection or a valid matrix pair whose two ends differ.
  bool differs = false;
};

// What projects a draw into a texture is mostly skewed, so it has no parts to blend. Left as it is,
// a reflection would be that of the later view, beside its object.
void AddProjecting(Blends& blends, const PendingUniformInterpolation& copy,
                   const FrameTransforms& current, const FrameTransforms& previous, u32 partner) {
  const FrameTransformEntry& entry = current.entries[copy.entry];
  const FrameTransformEntry& before = previous.entries[partner];
  // `number` walks both runs in step, so they must hold the same matrices. Where they don't,
  // nothing is added and the block keeps those of this frame.
  if (before.projecting != entry.projecting) return;
  u32 number = 0;
  copy.layout.VisitProjecting([&](u32 offset) {
    blends.matrices.push_back(
        {offset, prepare_indexed_pair(previous.projecting[before.firstProjecting + number],
                                      current.projecting[entry.firstProjecting + number])});
    ++number;
  });
}

// False: one of its matrices has no way between, and left behind it would tear the draw apart.
bool AddIndexed(Blends& blends, const InterpolatedUniformLayout& layout,
                const FrameTransformEntry& entry, const ResolvedMatrices& resolved) {
  for (u32 slot = 0; slot < kMatrixSlots; ++slot) {
    if ((entry.mask >> slot & 1) == 0) continue;
    const auto [position, normal] = resolved.slots[slot];
    // On failure the pairs of earlier slots stay behind in `matrices`, but no draw refers to them:
    // Prepare leaves `count` at 0, and the next draw starts after them.
    if (position == nullptr) return false;
    const u32 offset = slot * sizeof(Matrix3x4);
    const MatrixBlend blend[] = {
        {layout.positions + offset, prepare_indexed_pair(*position, entry.indexed->position[slot])},
        {layout.normals + offset, prepare_indexed_pair(*normal, entry.indexed->normal[slot])}};
    if (!blend[0].pair.valid || !blend[1].pair.valid) return false;
    blends.matrices.insert(blends.matrices.end(), std::begin(blend), std::end(blend));
  }
  return true;
}

void WriteAt(std::span<u8> block, u32 offset, const auto& value) {
  std::memcpy(block.subspan(offset, sizeof(value)).data(), &value, sizeof(value));
}

Matrix4x4 BlendProjection(const Matrix4x4& previous, const Matrix4x4& current, f32 t) {
  // Starts from the current matrix, so an element that is infinite or NaN at either end keeps this
  // frame's value. Otherwise 2 to 6 at t = 0.25 gives 3.
  Matrix4x4 out = current;
  for (u32 row = 0; row < 4; ++row) {
    for (u32 column = 0; column < 4; ++column) {
      const f32 from = previous[row][column], to = current[row][column];
      if (std::isfinite(from) && std::isfinite(to)) out[row][column] = from + (to - from) * t;
    }
  }
  return out;
}

// May run on several threads at once, so it must change nothing but its own `pending.copy`, which
// has to hold the whole real block.
void Write(const PendingUniformInterpolation& pending, const Blends& blends,
           const FrameTransforms& current, const FrameTransforms& previous) {
  std::ranges::copy(pending.layout.block, pending.copy.begin());
  const DrawBlend& draw = blends.draws[pending.entry];
  if (draw.previousEntry == kNoEntry) return;
  WriteAt(pending.copy, pending.layout.projection,
          BlendProjection(previous.entries[draw.previousEntry].projection,
                          current.entries[pending.entry].projection, pending.way));
  // In order, so where two blends share an offset the later one stays. Prepare relies on this.
  for (u32 i = 0; i < draw.count; ++i) {
    const MatrixBlend& blend = blends.matrices[draw.first + i];
    Matrix3x4 matrix;
    evaluate_affine_pair(blend.pair, pending.way, matrix);
    WriteAt(pending.copy, blend.offset, matrix);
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
    // Several blocks can share one entry and differ in `way`. The matrix offsets come from the
    // first of them, so all blocks of an entry must agree in their layout.
    if (draw.prepared) continue;
    draw.prepared = true;
    draw.first = static_cast<u32>(blends.matrices.size());
    const FrameTransformEntry& entry = current.entries[copy.entry];
    const u32 partner = partners[copy.entry];
    if (entry.indexed != nullptr) {
      if (palettes.empty() || !AddIndexed(blends, copy.layout, entry, palettes[copy.entry]))
        continue;
      // From here on the draw counts as blended. Its projection starts from the palette's entry,
      // its projecting matrices from `partner`; without a partner those stay as they are.
      draw.previousEntry = palettes[copy.entry].previousEntry;
      if (partner != kNoEntry) AddProjecting(blends, copy, current, previous, partner);
    } else if (partner != kNoEntry) {
      draw.previousEntry = partner;
      const FrameTransformEntry& before = previous.entries[partner];
      const u32 offset = copy.layout.slot * sizeof(Matrix3x4);
      const PreparedAffinePair position = prepare_affine_pair(before.position, entry.position);
      // Before the position, which may be among them and has parts.
      if (position.valid) AddProjecting(blends, copy, current, previous, partner);
      blends.matrices.push_back({copy.layout.positions + offset, position});
      blends.matrices.push_back(
          {copy.layout.normals + offset, prepare_affine_pair(before.normal, entry.normal)});
    }
    draw.count = static_cast<u32>(blends.matrices.size()) - draw.first;
    if (draw.previousEntry == kNoEntry) continue;
    // This draw's run is still the last one in `matrices`, so a search to the end looks at this
    // draw alone.
    blends.differs =
        blends.differs || previous.entries[draw.previousEntry].projection != entry.projection ||
        std::any_of(
            blends.matrices.begin() + draw.first, blends.matrices.end(),
            [](const MatrixBlend& blend) { return blend.pair.valid && !blend.pair.identical; });
  }
}

}  // namespace

bool write_interpolated_uniforms(const std::vector<PendingUniformInterpolation>& pending,
                                 const FrameTransforms& current, const FrameTransforms& previous,
                                 const std::vector<u32>& partners) {
  // Each call refills this storage, so two calls must not overlap.
  static NeverDestroyed<Blends> s_blends;
  Blends& blends = s_blends.value;
  Prepare(blends, pending, current, previous, partners);
  // No block is written in this case, not even as a plain copy.
  if (!blends.differs) return false;
  const auto write = [&](u64 i) { Write(pending[i], blends, current, previous); };
  // 63 blocks are written by the caller alone, 64 go to the pool.
  if (pending.size() < kWorthThreads) {
    for (size_t i = 0; i < pending.size(); ++i) write(i);
  } else {
    InterpolationWorkerPool::instance().run(pending.size(), write);
  }
  return true;
}

}  // namespace ochre::gx
