/*
 * Records each draw's matrices while a frame is built and, when it ends, fills the uniform blocks
 * for the pictures in between. Recording appends an entry to `current`, enters its keys in the
 * draw groups and reserves blocks that are listed in `pending`. Finalizing pairs the draws with
 * those of `previous`, predicts, tests for a scene cut, writes the pending blocks and swaps the
 * two frames. These steps share s_frame and need the order begin, record or extend, finalize;
 * s_last publishes their figures through atomics for the diagnostics.
 */
#include "ochre/interpolation/frame_interpolation.h"

#include <algorithm>
#include <cstring>

#include <xxhash.h>

#include "ochre.h"
#include "ochre/core/interpolation_rate.h"
#include "ochre/core/never_destroyed.h"
#include "ochre/interpolation/affine_blend.h"
#include "ochre/interpolation/draw_matching.h"
#include "ochre/interpolation/sample_pacing.h"
#include "ochre/interpolation/scene_cut.h"
#include "ochre/interpolation/uniform_blending.h"
#include "ochre/staging/staging.h"
#include "ochre/state/gx_state.h"

namespace ochre::gx {
namespace {

// Under the GPU mutex.
struct Interpolation {
  FrameTransforms current;
  FrameTransforms previous;
  std::vector<PendingUniformInterpolation> pending;
  InterpolatedUniformLayout lastLayout;  // of the last recorded draw
  u32 rate = 0;                          // of the frame that is recorded, as the next two
  u32 samples = 0;
  u32 matchable = 0;  // draws whose key was there one frame earlier
  bool replaySafe = true;
  bool previousHasIndexedMatrices = false;
  u32 finishedSamples = 0;  // of the finished frame, as the next
  bool finishedDiffers = false;
};
NeverDestroyed<Interpolation> s_storage;
Interpolation& s_frame = s_storage.value;

// Of the last finished frame; any thread reads them.
struct LastFrame {
  std::atomic<u32> candidates{0};
  std::atomic<u32> matchable{0};
  std::atomic<u32> matches{0};
  std::atomic<u32> eligible{0};
  std::atomic<u32> replaySafe{1};
  std::atomic<u32> samples{0};  // already while the frame is recorded
};
LastFrame s_last;

// Hashes the raw bytes, so values count as equal only bit for bit: 0.0 and -0.0 differ, and
// padding within T would be hashed too.
template <class T>
u64 HashOf(const T& value, u64 seed = 0) {
  return XXH3_64bits_withSeed(&value, sizeof(value), seed);
}

// Copies the bytes out, so `offset` needs no alignment for T. The block must reach at least to
// offset + sizeof(T).
template <class T>
T ReadAt(std::span<const u8> block, u32 offset) {
  T value;
  std::memcpy(&value, block.subspan(offset, sizeof(T)).data(), sizeof(T));
  return value;
}

Matrix3x4 MatrixAt(const InterpolatedUniformLayout& layout, u32 matrices, u32 slot) {
  return ReadAt<Matrix3x4>(layout.block, matrices + slot * sizeof(Matrix3x4));
}

void AddMatrices(FrameTransformEntry& entry, u16 mask, const InterpolatedUniformLayout& layout) {
  IndexedMatrices& matrices = *entry.indexed;
  for (u32 slot = 0; slot < kMatrixSlots; ++slot) {
    if ((mask & ~entry.mask) >> slot & 1) {
      matrices.position[slot] = MatrixAt(layout, layout.positions, slot);
      matrices.normal[slot] = MatrixAt(layout, layout.normals, slot);
      // The hash covers both matrices; resolve_palettes takes slots with equal hashes for the same
      // matrix.
      matrices.hash[slot] = HashOf(matrices.position[slot], HashOf(matrices.normal[slot]));
    }
  }
  entry.mask |= mask;
}

bool HasIndexedMatrices(const FrameTransforms& frame) {
  return std::ranges::any_of(frame.entries,
                             [](const auto& entry) { return entry.indexed != nullptr; });
}

// Objects that move steadily are found where they are about to be.
void Predict(const std::vector<u32>& partners) {
  for (u32 i = 0; i < partners.size(); ++i) {
    if (partners[i] == kNoEntry) continue;
    const FrameTransformEntry& before = s_frame.previous.entries[partners[i]];
    FrameTransformEntry& now = s_frame.current.entries[i];
    // `position` stays zero in indexed entries, so there is nothing to extrapolate from.
    if (before.indexed != nullptr || now.indexed != nullptr) continue;
    // Set before the test below, because the scene cut test needs the camera's step of draws that
    // moved too far for a prediction, too.
    now.cameraStep = camera_step(before.position, now.position);
    // Written as a negated <= so that a distance that is NaN is turned away as well.
    if (!(translation_distance_squared(before.position, now.position) <= kLargestStepSquared))
      continue;
    // The last step is added once more: a translation of 10, then 12, predicts 14.
    for (u32 row = 0; row < 3; ++row) {
      for (u32 column = 0; column < 4; ++column)
        now.predicted[row][column] = 2 * now.position[row][column] - before.position[row][column];
    }
    now.hasPrediction = true;
  }
}

void Count(const std::vector<u32>& partners) {
  const u32 candidates = static_cast<u32>(partners.size());
  const u32 matches = candidates - static_cast<u32>(std::ranges::count(partners, kNoEntry));
  s_last.candidates = candidates;
  s_last.matchable = s_frame.matchable;
  s_last.matches = matches;
  s_last.eligible = s_frame.rate != 0;
  s_last.replaySafe = s_frame.replaySafe;
  if (s_frame.rate == 0) return;
  InterpolationCounters& counters = g_interpolationCounters;
  ++counters.framesSealed;
  // Fewer than 55 of 100 matchable draws were paired: 54 count as low, 55 don't. With nothing
  // matchable it is 0 < 0, so an empty frame isn't counted.
  if (matches * 100 < s_frame.matchable * 55) ++counters.framesLowMatch;
  if (!s_frame.replaySafe) ++counters.framesReplayUnsafe;
}

// Predict comes before is_scene_cut, which reads the camera steps it sets. The && chain writes the
// blocks last, and only if some are pending and the scene went on. Without them the sample count
// still stands, but frame_interpolation_replays() is false.
void Match() {
  const std::vector<u32>& partners = match_draws(s_frame.current, s_frame.previous);
  Count(partners);
  Predict(partners);
  s_frame.finishedSamples = s_frame.samples;
  s_frame.finishedDiffers =
      !s_frame.pending.empty() && !is_scene_cut(s_frame.current, s_frame.previous, partners) &&
      write_interpolated_uniforms(s_frame.pending, s_frame.current, s_frame.previous, partners);
}

}  // namespace

void begin_frame_interpolation() {
  const u32 rate = detail::g_frameInterpolationFps;
  // After a change of rate, no draw is matched with one recorded under the old rate.
  if (rate != s_frame.rate) s_frame.previous.Clear();
  s_frame.rate = rate;
  // Fixed for the whole frame, so that all its draws take the same number of blocks even if the
  // pacing changes the target meanwhile.
  s_frame.samples = interpolation_samples();
  s_last.samples = s_frame.samples;
  s_frame.current.Clear();
  s_frame.pending.clear();
  s_frame.matchable = 0;
  // A late frame never reaches Match, so these values stay and it reports no pictures in between.
  s_frame.finishedSamples = 0;
  s_frame.finishedDiffers = false;
  s_frame.replaySafe = true;
}

bool frame_interpolation_records() { return s_frame.rate != 0; }
u32 interpolation_blocks_per_draw() { return s_frame.replaySafe ? s_frame.samples : 0; }

std::array<gfx::Range, 3> record_interpolation_draw(const FrameInterpolationDrawIdentity& identity,
                                                    u16 matrixMask,
                                                    const InterpolatedUniformLayout& layout) {
  FrameTransforms& current = s_frame.current;
  const u32 number = static_cast<u32>(current.entries.size());
  FrameTransformEntry& entry = current.entries.emplace_back();
  entry.projection = ReadAt<Matrix4x4>(layout.block, layout.projection);
  // Split screens show the same things twice.
  entry.viewportHash = HashOf(g_gxState.logicalViewport);
  if (layout.indexed) {
    entry.indexed = take_indexed_matrices();
    AddMatrices(entry, matrixMask, layout);
  } else {
    entry.position = MatrixAt(layout, layout.positions, layout.slot);
    entry.normal = MatrixAt(layout, layout.normals, layout.slot);
  }
  entry.projecting = layout.projecting;
  // Has to be taken before the matrices are appended, as it is the index of the first of them.
  entry.firstProjecting = static_cast<u32>(current.projecting.size());
  layout.VisitProjecting(
      [&](u32 offset) { current.projecting.push_back(ReadAt<Matrix3x4>(layout.block, offset)); });
  // Kept for extend_interpolation_draw, which reads further slots from the same block.
  s_frame.lastLayout = layout;

  const u64 exact = HashOf(entry.viewportHash, identity.draw);
  const u64 stable =
      HashOf(identity.matrixIndices,
             HashOf(identity.textures, HashOf(entry.viewportHash, identity.pipeline)));
  // The single | makes both Adds run. With || a draw known by its exact key would be missing from
  // the stable group, where the next frame may look for it.
  const bool known = (current.exact.Add(exact, s_frame.previous.exact).counterpart != kNoEntry) |
                     (current.stable.Add(stable, s_frame.previous.stable).counterpart != kNoEntry);
  s_frame.matchable += known;

  std::array<gfx::Range, 3> ranges{};
  // Matrices of an unknown indexed draw may be known from others.
  if (!s_frame.replaySafe || !(known || (layout.indexed && s_frame.previousHasIndexedMatrices)))
    return ranges;
  // At most three rounds, since the sample count is capped at kMostSamples; `ranges` has no room
  // for more.
  for (u32 sample = 0; sample < s_frame.samples; ++sample) {
    const auto [copy, range] = gfx::map_uniform(layout.block.size());
    ranges[sample] = range;
    // The entry is named by its index because `entries` may move as it grows. The weights divide
    // the way evenly: three samples give 0.25, 0.5 and 0.75, a single one 0.5.
    s_frame.pending.push_back(
        {number, layout, copy,
         static_cast<f32>(sample + 1) / static_cast<f32>(s_frame.samples + 1)});
  }
  return ranges;
}

void extend_interpolation_draw(u16 matrixMask) {
  auto& entries = s_frame.current.entries;
  // A draw with a single matrix has no slots to add.
  if (entries.empty() || entries.back().indexed == nullptr) return;
  AddMatrices(entries.back(), matrixMask, s_frame.lastLayout);
}

// Holds until the next begin: draws recorded after this get no blocks either, and with nothing
// pending Match writes none.
void mark_frame_interpolation_replay_unsafe() {
  s_frame.replaySafe = false;
  s_frame.pending.clear();
}

void drop_pending_frame_interpolation_uniforms() { s_frame.pending.clear(); }

void finalize_frame_interpolation() {
  // A late frame skips matching, so its draws get no prediction and the figures in s_last,
  // `samples` aside, stay those of an earlier frame. It still becomes `previous`, and the next
  // frame is matched with it.
  if (take_late_frame()) {
    ++g_interpolationCounters.lateSealDrops;
  } else {
    Match();
  }
  s_frame.pending.clear();
  // Must be read before the swap, while the finished frame is still `current`.
  s_frame.previousHasIndexedMatrices = HasIndexedMatrices(s_frame.current);
  std::swap(s_frame.current, s_frame.previous);
}

u32 interpolated_frame_count() { return s_frame.finishedSamples; }
bool frame_interpolation_replays() { return s_frame.replaySafe && s_frame.finishedDiffers; }

// Each atomic is loaded by itself, so a call while a frame ends may mix figures of two frames.
void get_frame_interpolation_diagnostics(OchreFrameInterpolationDiagnostics& diagnostics) {
  const InterpolationCounters& counters = g_interpolationCounters;
  diagnostics = {
      .targetFps = detail::g_frameInterpolationFps,
      .slotLimit = interpolation_samples(),
      .interpolatedFrames = s_last.samples,
      .candidates = s_last.candidates,
      .matchable = s_last.matchable,
      .matches = s_last.matches,
      .eligible = s_last.eligible,
      .replaySafe = s_last.replaySafe,
      .framesSealed = counters.framesSealed,
      .framesLowMatch = counters.framesLowMatch,
      .framesReplayUnsafe = counters.framesReplayUnsafe,
      .slotReductions = counters.slotReductions,
      .lateSealDrops = counters.lateSealDrops,
  };
}

}  // namespace ochre::gx
