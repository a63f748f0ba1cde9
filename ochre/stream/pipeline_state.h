// What a draw needs to know of its pipeline, remembered between draws.
#pragma once

#include "gx/gx_enums.h"
#include "ochre/state/shader_info.h"

namespace ochre::gx::fifo {

struct PipelineState {
  u64 pipeline = 0;          // id in the pipeline registry
  u64 fallbackPipeline = 0;  // lit per vertex; 0: none
  s32 dstAlpha = -1;         // of the pipeline: -1 off
  ShaderInfo info;
};

// For the current state. Valid until the next call. Decoding thread, with the GPU mutex.
const PipelineState& resolve_pipeline_state(GXPrimitive primitive, GXVtxFmt format);

// The renderer stopped, and with it every pipeline that was named here.
void forget_pipeline_states();

}  // namespace ochre::gx::fifo
