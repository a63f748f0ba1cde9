// Turns recorded passes into GPU commands. For the core's own files; encoding thread.
#pragma once

#include <vector>

#include "ochre/pass/frame_record.h"

namespace ochre::gfx {

void create_shared_objects();  // see gpu_objects.h; after staging exists
void destroy_shared_objects();
void drop_unused_bind_groups();  // every frame begin

// The 4 ms that a frame may wait for pipelines start anew.
void begin_pipeline_waits();
void encode_passes(const wgpu::CommandEncoder& encoder, std::vector<RenderPass>& passes);

// A single-sample copy of sample 0, which the copy passes can read.
wgpu::TextureView encode_depth_resolve(const wgpu::CommandEncoder& encoder,
                                       const PassTarget& target);
void destroy_depth_resolve();

}  // namespace ochre::gfx
