/*
 * Copies a draw's vertices, indices and arrays to the staging batch and pushes the command that
 * uses them. record_draw first makes sure that everything fits, then either extends the command
 * before (Merge) or builds a new one (RecordUnmerged). Merging depends on stateDirty: state
 * changes set it, and RecordUnmerged clears it once its command is pushed. s_staged spans draws
 * and remembers which arrays the batch already holds.
 */
#include "ochre/stream/draw_recorder.h"

#include <array>
#include <vector>

#include "ochre/core/draw_dump.h"
#include "ochre/core/never_destroyed.h"
#include "ochre/core/producer_profile.h"
#include "ochre/pass/recording.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/sampling/texture_resolve.h"
#include "ochre/staging/staging.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/vertex_size.h"
#include "ochre/stream/draw_identity.h"
#include "ochre/stream/draw_lines.h"
#include "ochre/stream/draw_traces.h"
#include "ochre/stream/index_template.h"
#include "ochre/stream/pipeline_state.h"

namespace ochre::gx::fifo {
namespace {

constexpr u32 kMaxMergedVertices = 0x10000;  // indices have 16 bits

// `vertices` stays the caller's memory.
struct Draw {
  GXPrimitive primitive;
  GXVtxFmt format;
  const u8* vertices;
  u16 count;
  u32 size;  // of the vertices in bytes

  IdentifiedVertices Identified() const { return {primitive, format, {vertices, size}, count}; }
};

// Menus and texts are flat, and stand still between two frames.
bool IsInterpolated() {
  return frame_interpolation_records() && g_gxState.projType == GX_PERSPECTIVE;
}

// Uploads of the batch `epoch`, by attribute; size 0: not uploaded.
struct StagedArrays {
  u64 epoch = 0;
  std::array<gfx::Range, kAttrCount> ranges{};
};
StagedArrays s_staged;

gfx::Range& StagedArray(u32 attr) {
  // The first access in a new batch clears all ranges, since the old ones point into a batch that
  // is no longer open.
  if (s_staged.epoch != gfx::staging_epoch()) s_staged = {gfx::staging_epoch()};
  return s_staged.ranges[attr];
}

bool IsIndexed(u32 attr) {
  return g_gxState.vtxDesc[attr] == GX_INDEX8 || g_gxState.vtxDesc[attr] == GX_INDEX16;
}

// An array without data counts as empty, whatever size was set, so nothing is read through the
// null pointer.
u64 ArraySize(const ArrayState& array) { return array.data == nullptr ? 0 : array.size; }

// The draw before, when this one can continue it.
DrawData* FindMergePartner(const Draw& draw) {
  // A merged draw shares the pipeline, uniforms and textures of its partner, so no state may have
  // changed since. Expanded primitives get their instance count from their own vertices and cannot
  // be continued.
  if (g_gxState.stateDirty || is_expanded(draw.primitive)) return nullptr;
  if (gfx::draw_dump::active()) return nullptr;  // which names each by itself
  DrawData* last = gfx::get_last_draw_command<DrawData>();
  // The sum may reach 0x10000 exactly, as the last vertex then has index 0xFFFF.
  if (last == nullptr || last->expanded || last->instanceCount != 1 ||
      last->vertexCount + draw.count > kMaxMergedVertices) {
    return nullptr;
  }
  return last;
}

// Adds up the whole need before anything is pushed: a draw that ran out of space halfway would
// leave its first parts in the batch and push them again when retried.
bool HasSpace(const Draw& draw, bool merged) {
  gfx::StagingRequest request{
      .vertex = draw.size,
      .index = index_template(draw.primitive, draw.count).size() * sizeof(u16),
  };
  // A merged draw adds vertices and indices only; uniforms and arrays are the partner's.
  if (!merged) {
    const PipelineState& state = resolve_pipeline_state(draw.primitive, draw.format);
    request.uniform = gfx::staging_uniform_bytes(state.info.uniformSize);
    // One block for the draw itself and the rest for interpolation: with two blocks per draw the
    // need is three times as large.
    if (IsInterpolated()) request.uniform *= 1 + interpolation_blocks_per_draw();
    for (u32 attr = GX_VA_POS; attr <= GX_VA_TEX7; ++attr) {
      // Arrays already in this batch cost nothing more. This must match the test in StageArrays,
      // or the request would be too small.
      if (IsIndexed(attr) && StagedArray(attr).size == 0) {
        request.storage += gfx::staging_storage_bytes(ArraySize(g_gxState.arrays[attr]));
      }
    }
  }
  return gfx::staging_has_space(request);
}

gfx::Range PushIndices(std::span<const u16> indices) {
  return gfx::push_indices(reinterpret_cast<const u8*>(indices.data()), indices.size_bytes());
}

// Staging puts the new bytes right behind the partner's, so its ranges simply grow.
void Merge(DrawData& partner, const Draw& draw) {
  // Keeps its memory from one merge to the next.
  static NeverDestroyed<std::vector<u16>> s_storage;
  std::vector<u16>& shifted = s_storage.value;
  const std::span<const u16> indices = index_template(draw.primitive, draw.count);
  shifted.resize(indices.size());
  // FindMergePartner holds the sum to 0x10000 vertices, so a draw with at least one vertex leaves
  // a base that fits 16 bits. Behind a partner with 4 vertices, index 2 becomes 6.
  const u16 base = u16(partner.vertexCount);
  for (size_t i = 0; i < indices.size(); ++i) shifted[i] = u16(indices[i] + base);

  partner.vertRange.size += gfx::push_verts(draw.vertices, draw.size).size;
  partner.idxRange.size += PushIndices(shifted).size;
  partner.vertexCount += draw.count;
  partner.indexCount += u32(indices.size());
  ++gfx::g_mergedDrawCallCount;
  // The added vertices may use other matrices than the partner's, so their mask is passed on; no
  // new identity is made.
  if (IsInterpolated()) extend_interpolation_draw(pn_mtx_mask(draw.Identified()));
}

// Each array goes up once in a batch, until it changes.
BindGroupRanges StageArrays() {
  BindGroupRanges ranges;
  for (u32 attr = GX_VA_POS; attr <= GX_VA_TEX7; ++attr) {
    if (!IsIndexed(attr)) continue;
    // A reference into s_staged, so that the upload below is remembered for the next draws.
    gfx::Range& staged = StagedArray(attr);
    if (staged.size == 0) {
      const ArrayState& array = g_gxState.arrays[attr];
      staged = gfx::push_storage(static_cast<const u8*>(array.data), ArraySize(array));
    }
    // Slot 0 is GX_VA_POS. Attributes that are not indexed keep their default range.
    ranges.arrayRanges[attr - GX_VA_POS] = staged;
  }
  return ranges;
}

u32 InstanceCount(const Draw& draw) {
  // Lines are drawn one instance per segment: 5 vertices make 2 separate lines, where the fifth is
  // left over, or a strip of 4. Points take one instance each, other primitives a single one.
  switch (draw.primitive) {
    case GX_LINES: return draw.count / 2;
    case GX_LINESTRIP: return draw.count - 1;
    case GX_POINTS: return draw.count;
    default: return 1;
  }
}

void Dump(const Draw& draw) {
  gfx::draw_dump::write(
      draw_line({gfx::draw_dump::take_draw_number(), gfx::open_pass_number(), draw.primitive,
                 draw.format, draw.vertices, draw.count, draw.size}));
}

void RecordUnmerged(const Draw& draw) {
  const producer_profile::Scope scope(producer_profile::Stage::Draw);
  // Asked once, so that the draw's line and its texture line are written together or not at all.
  const bool dumped = gfx::draw_dump::active();
  if (dumped) Dump(draw);
  // The offset of this range is needed by the trace and by the uniforms below.
  const gfx::Range vertices = gfx::push_verts(draw.vertices, draw.size);
  trace_recorded_draw(
      {draw.primitive, draw.format, draw.vertices, draw.count, draw.size, vertices.offset});
  const std::span<const u16> indices = index_template(draw.primitive, draw.count);
  const gfx::Range indexRange = PushIndices(indices);
  const BindGroupRanges arrays = StageArrays();

  const PipelineState& state = resolve_pipeline_state(draw.primitive, draw.format);
  // Must come before the texture line and the bind groups, which work with the resolved textures.
  resolve_sampled_textures(state.info);
  if (dumped) gfx::draw_dump::write(draw_textures_line());
  wgpu::BindGroup textures = build_bind_groups(state.info);
  std::optional<InterpolatedDraw> interpolated;
  // Otherwise `interpolated` stays empty, and build_uniform is told so.
  if (IsInterpolated()) {
    interpolated = {identify_draw(draw.Identified(), state.pipeline, state.info),
                    pn_mtx_mask(draw.Identified())};
  }
  // A dstAlpha of -1 in the pipeline state is passed on as it is; otherwise the command takes the
  // current value from g_gxState.
  gfx::push_draw_command(DrawData{
      .pipeline = state.pipeline,
      .fallbackPipeline = state.fallbackPipeline,
      .vertRange = vertices,
      .idxRange = indexRange,
      .uniform = build_uniform(state.info, vertices.offset, arrays, interpolated),
      .vertexCount = draw.count,
      .indexCount = u32(indices.size()),
      .instanceCount = InstanceCount(draw),
      .expanded = is_expanded(draw.primitive),
      .textureBindGroup = std::move(textures),
      .dstAlpha = state.dstAlpha == -1 ? -1 : g_gxState.dstAlpha,
  });
  // From here on the next draw may continue this one, until something marks the state dirty again.
  g_gxState.stateDirty = false;
}

}  // namespace

// The next draw that indexes this array uploads it again; commands recorded before keep the range
// they were given.
void forget_staged_array(u32 attr) { s_staged.ranges[attr] = {}; }
void forget_staged_arrays() { s_staged = {}; }

u32 current_vertex_size(GXVtxFmt format) {
  // The size is worked out again when the format changes or after VertexLayoutChanged, which sets
  // lastVtxFmt to a value that no draw has.
  if (g_gxState.lastVtxFmt != format) {
    g_gxState.lastVtxSize = u16(vertex_size(format));
    g_gxState.lastVtxFmt = format;
    mark_dirty();  // a draw in another format continues none
  }
  return g_gxState.lastVtxSize;
}

bool record_draw(GXPrimitive primitive, GXVtxFmt format, const u8* vertices, u16 count,
                 bool mayMerge) {
  // Everything culled; only lines and points have no faces.
  if (g_gxState.cullMode == GX_CULL_ALL && !is_expanded(primitive)) return true;
  // The size has to be known before a partner is sought: current_vertex_size may mark the state
  // dirty, which rules out a merge across formats.
  const Draw draw{primitive, format, vertices, count, count * current_vertex_size(format)};
  DrawData* partner = mayMerge ? FindMergePartner(draw) : nullptr;
  // Nothing has been pushed at this point, so the caller can repeat the whole draw later.
  if (!HasSpace(draw, partner != nullptr)) return false;
  if (partner != nullptr) {
    Merge(*partner, draw);
  } else {
    RecordUnmerged(draw);
  }
  return true;
}

}  // namespace ochre::gx::fifo
