/*
 * Encodes one recorded draw into a render pass. The pipeline is settled first, so that a draw
 * without one leaves the other bindings untouched. DrawEncodeState then saves repeated texture and
 * index buffer bindings, while the uniform offset is set for each draw.
 */
#include <cstdlib>

#include "ochre/core/gx_trace.h"
#include "ochre/pipeline/bind_pipeline.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/staging/gpu_objects.h"
#include "ochre/staging/staging.h"
#include "ochre/state/key_queries.h"

namespace ochre::gx {
namespace {

// Takes the remembered bindings out of the picture when a draw shows the wrong texture or state.
bool RebindsAlways() {
  static const bool enabled = std::getenv("OXBARROW_DIAGNOSTIC_REBIND_GX") != nullptr;
  return enabled;
}

// Encoding thread.
void TraceDraw(const DrawData& draw, bool bound, bool required) {
  // Plain statics suffice on a single thread. Skipped draws have a limit of their own, so they
  // still show once the 128 general lines are used up.
  static u32 lines = 0, skipped = 0;
  if (lines < 128) {
    ++lines;
    Log.report(OCHRE_LOG_INFO,
               "[kelvane-gx-render-encoded] indices={} instances={} pipeline_bound={} required={} "
               "uniform={}/{}",
               draw.indexCount, draw.instanceCount, bound, required, draw.uniform.range.offset,
               draw.uniform.range.size);
  }
  if (!bound && skipped < 16) {
    ++skipped;
    Log.report(OCHRE_LOG_WARNING, "[kelvane-gx-draw-skipped-pipeline] indices={} required={}",
               draw.indexCount, required);
  }
}

}  // namespace

void render(const DrawData& draw, const wgpu::RenderPassEncoder& pass, DrawEncodeState& state,
            bool required, std::optional<gfx::Range> uniform) {
  if (RebindsAlways()) state = {};
  // A failed bind leaves state.pipeline as it was, so the state stays true to the pass when the
  // fallback is tried or the draw is dropped.
  const bool bound = gfx::bind_pipeline(draw.pipeline, pass, state.pipeline, required) ||
                     (draw.fallbackPipeline != 0 &&
                      gfx::bind_pipeline(draw.fallbackPipeline, pass, state.pipeline, required));
  if (traces_gx()) TraceDraw(draw, bound, required);
  if (!bound) return;

  gfx::bind_uniform(pass, uniform.value_or(draw.uniform.range).offset);
  if (draw.textureBindGroup && draw.textureBindGroup.Get() != state.textureBindGroup.Get()) {
    pass.SetBindGroup(2, draw.textureBindGroup);
    state.textureBindGroup = draw.textureBindGroup;
  }
  // Not remembered in `state`, since an EFB clear in the same pass changes the constant too.
  if (draw.dstAlpha != -1) {
    const wgpu::Color constant{0, 0, 0, draw.dstAlpha / 255.0};
    pass.SetBlendConstant(&constant);
  }
  if (!state.indexBufferBound) {
    pass.SetIndexBuffer(gfx::g_indexBuffer, wgpu::IndexFormat::Uint16);
    state.indexBufferBound = true;
  }
  // The range counts bytes and the call counts 16-bit indices: offset 96 is first index 48.
  pass.DrawIndexed(draw.indexCount, draw.instanceCount, draw.idxRange.offset / 2);
}

}  // namespace ochre::gx
