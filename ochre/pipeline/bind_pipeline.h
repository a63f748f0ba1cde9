// Binds registered pipelines while a frame is encoded. Encoding thread.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "platform/types.h"

namespace ochre::gfx {

// The 4 ms that a frame may wait for pipelines start anew.
void begin_pipeline_waits();

// Binds the pipeline, unless `bound` says that it is. False: it is
// not ready and the player prefers a missing draw to a wait; draws of persistent passes are always
// waited for.
bool bind_pipeline(u64 id, const wgpu::RenderPassEncoder& pass, u64& bound, bool persistent);

}  // namespace ochre::gfx
