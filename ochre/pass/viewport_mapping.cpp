/*
 * Turns the viewport and scissor that the game sets, in logical frame buffer pixels, into those of
 * the render target. The logical setters store their value in g_gxState and then map both
 * together, because the part of the scissor that is chosen also shifts the viewport. The results
 * go through the render setters into the state and on to the recording. With the pass-through
 * policy the values are handed on unchanged.
 */
#include "ochre/pass/viewport_mapping.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "ochre/core/render_target.h"
#include "ochre/core/video_mode.h"
#include "ochre/pass/recording.h"
#include "ochre/state/gx_state.h"

namespace ochre::gx {
namespace {

using gfx::ClipRect;
using gfx::Size;
using webgpu::Viewport;

// Part of the frame buffer that a scissor covers after wrapping around; `base` is how far the
// picture moves for it.
struct ScissorRange {
  s64 base = 0;
  s64 start = 0;
  s64 end = 0;
};

struct ScissorRanges {
  // Room for one range per wrap from -4 to 4, so the count cannot outgrow the array.
  std::array<ScissorRange, 9> ranges;
  u32 count = 0;
  const ScissorRange* begin() const { return ranges.data(); }
  const ScissorRange* end() const { return ranges.data() + count; }
};

// `low` and `high` are inclusive. 64 bits: a stream may hold any numbers.
ScissorRanges ComputeScissorRanges(s64 low, s64 high, s64 offset, s64 size) {
  ScissorRanges result;
  // Tries the scissor at steps of 1024 pixels and keeps what falls inside the frame buffer. With
  // low 0, high 1023, offset 600 and size 640, wrap 0 covers 0 to 424 and wrap -1, with base -424,
  // covers 424 to 640; the others come out empty and are skipped.
  for (s64 wrap = -4; wrap <= 4; ++wrap) {
    const s64 base = offset + wrap * 1024;
    const s64 start = std::clamp<s64>(low - base, 0, size);
    const s64 end = std::clamp<s64>(high - base + 1, 0, size);
    if (start < end) result.ranges[result.count++] = {base, start, end};
  }
  return result;
}

f32 Overlap(const ScissorRange& range, f32 edge, f32 extent) {
  // Adding the base brings the range back into the viewport's coordinates. The extent may be
  // negative: an edge of 480 with an extent of -480 covers 0 to 480.
  const f32 low = std::max(f32(range.base + range.start), std::min(edge, edge + extent));
  const f32 high = std::min(f32(range.base + range.end), std::max(edge, edge + extent));
  return std::max(high - low, 0.0f);
}

struct ChosenScissor {
  ClipRect rect{1000, 1000, 1, 1};  // outside every game's frame buffer: nothing is drawn
  s64 baseX = 0;
  s64 baseY = 0;
};

// Of several ranges the one that shows most of the viewport counts, then the largest.
ChosenScissor ChooseScissor(Size logical) {
  const ClipRect& scissor = g_gxState.logicalScissor;
  const Viewport& viewport = g_gxState.logicalViewport;
  ChosenScissor chosen;
  // An empty scissor keeps the default rectangle, so nothing is drawn.
  if (scissor.width < 1 || scissor.height < 1) return chosen;

  const ScissorRanges rangesX = ComputeScissorRanges(scissor.x, s64{scissor.x} + scissor.width - 1,
                                                     g_gxState.scissorOffsetX, logical.width);
  const ScissorRanges rangesY = ComputeScissorRanges(scissor.y, s64{scissor.y} + scissor.height - 1,
                                                     g_gxState.scissorOffsetY, logical.height);
  f64 bestOverlap = -1;
  s64 bestArea = -1;
  for (const ScissorRange& x : rangesX) {
    for (const ScissorRange& y : rangesY) {
      // Cut to whole pixels, so that overlaps of 300.2 and 300.9 count as a tie, which the area
      // then decides.
      const f64 overlap = std::trunc(Overlap(x, viewport.left, viewport.width) *
                                     Overlap(y, viewport.top, viewport.height));
      const s64 area = (x.end - x.start) * (y.end - y.start);
      // The negative start value of bestArea lets the first pair in whatever its overlap is.
      if (bestArea >= 0 && !(overlap > bestOverlap || (overlap == bestOverlap && area > bestArea)))
        continue;
      bestOverlap = overlap;
      bestArea = area;
      chosen = {
          {s32(x.start), s32(y.start), s32(x.end - x.start), s32(y.end - y.start)}, x.base, y.base};
    }
  }
  return chosen;
}

// The sizes between which values are scaled, if they are.
struct Scaling {
  Size logical = logical_fb_size();
  Size render = gfx::get_render_target_size();

  // A size of zero switches scaling off, which also keeps the divisions by the logical size away
  // from zero.
  bool Active() const {
    return g_gxState.viewportPolicy != kViewportPassThrough && logical.width != 0 &&
           logical.height != 0 && render.width != 0 && render.height != 0;
  }
};

// Stream values can leave the range of an integer.
s64 ToInteger(f32 value) { return std::isnan(value) ? 0 : s64(std::clamp(value, -1e9f, 1e9f)); }

struct Span {
  s32 start;
  s32 length;
};

// Rounds outwards, so that no partly covered pixel is lost. From 640 to 960 pixels, start 1 and
// length 1 become 1.5 to 3, hence start 1 and length 2.
Span ScaleSpan(s32 start, s32 length, u32 logical, u32 render) {
  const f32 low = std::floor(f32(render) * f32(start) / f32(logical));
  const f32 high = std::ceil(f32(render) * f32(s64{start} + length) / f32(logical));
  const s64 from = std::clamp<s64>(ToInteger(low), 0, render);
  const s64 to = std::min<s64>(ToInteger(high), render);
  // A span wholly outside the target ends up with length 0, not a negative one.
  return {s32(from), s32(std::max<s64>(to - from, 0))};
}

// Values that are not numbers count as equal: they can never be applied.
bool Differs(const Viewport& a, const Viewport& b) {
  const auto differs = [](f32 x, f32 y) { return x < y || x > y; };
  return differs(a.left, b.left) || differs(a.top, b.top) || differs(a.width, b.width) ||
         differs(a.height, b.height) || differs(a.znear, b.znear) || differs(a.zfar, b.zfar);
}

void ApplyLogicalState() {
  const RenderState state = map_logical_render_state();
  set_render_viewport(state.viewport);
  set_render_scissor(state.scissor);
}

}  // namespace

Size logical_fb_size() {
  // Offscreen the logical and the render size are the same, so scaling changes nothing there.
  return gfx::is_offscreen() ? gfx::get_render_target_size() : vi::configured_fb_size();
}

Viewport map_logical_viewport(const Viewport& viewport) {
  const Scaling scaling;
  if (!scaling.Active()) return viewport;
  const f32 scaleX = f32(scaling.render.width) / f32(scaling.logical.width);
  const f32 scaleY = f32(scaling.render.height) / f32(scaling.logical.height);
  // Starts from a copy because znear and zfar are not scaled.
  Viewport mapped = viewport;
  mapped.left *= scaleX;
  mapped.width *= scaleX;
  mapped.top *= scaleY;
  mapped.height *= scaleY;
  return mapped;
}

ClipRect map_logical_scissor(const ClipRect& rect) {
  const Scaling scaling;
  if (!scaling.Active()) return rect;
  const Span x = ScaleSpan(rect.x, rect.width, scaling.logical.width, scaling.render.width);
  const Span y = ScaleSpan(rect.y, rect.height, scaling.logical.height, scaling.render.height);
  return {x.start, y.start, x.length, y.length};
}

RenderState map_logical_render_state() {
  if (g_gxState.viewportPolicy == kViewportPassThrough) {
    return {g_gxState.logicalViewport, g_gxState.logicalScissor};
  }
  const ChosenScissor chosen = ChooseScissor(logical_fb_size());
  Viewport viewport = g_gxState.logicalViewport;
  // The chosen rectangle already counts from the base, so the viewport has to move by the same
  // amount: with base 342, a left edge of 342 becomes 0. This comes before scaling, as the base is
  // in logical pixels.
  viewport.left -= f32(chosen.baseX);
  viewport.top -= f32(chosen.baseY);
  return {map_logical_viewport(viewport), map_logical_scissor(chosen.rect)};
}

void set_logical_viewport(const Viewport& viewport) {
  // Marked here as well, because set_render_viewport returns early if the mapped viewport stays
  // the same.
  if (Differs(viewport, g_gxState.logicalViewport)) mark_dirty();
  g_gxState.logicalViewport = viewport;
  ApplyLogicalState();
}

void set_logical_scissor(const ClipRect& rect) {
  g_gxState.logicalScissor = rect;
  ApplyLogicalState();
}

void set_render_viewport(const Viewport& viewport) {
  if (!Differs(viewport, g_gxState.renderViewport)) return;
  g_gxState.renderViewport = viewport;
  mark_dirty();
  gfx::set_viewport(viewport);
}

void set_render_scissor(const ClipRect& rect) {
  g_gxState.renderScissor = rect;
  // Handed on without a comparison; gfx::set_scissor itself leaves out a repeat.
  gfx::set_scissor(rect);
}

}  // namespace ochre::gx
