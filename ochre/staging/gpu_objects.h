// GPU objects that all draws share: the layouts and groups of the staging buffers, and caches of
// bind groups and samplers. The GPU mutex guards the caches.
//
// Shaders see: group 0 = staging buffers as read-only storage (binding 0 vertices, 1 arrays),
// vertex stage only; group 1 = one uniform block of gx::kMaxUniformSize bytes, both stages.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include "platform/types.h"

namespace ochre::gfx {

void create_shared_objects();  // after staging exists
void destroy_shared_objects();
void drop_unused_bind_groups();  // every frame begin

extern wgpu::BindGroupLayout g_staticBindGroupLayout;
extern wgpu::BindGroupLayout g_uniformBindGroupLayout;
extern wgpu::BindGroup g_staticBindGroup;

// Ids of equal descriptors are equal. An entry unused for 60 frames, or for 2 when the resolution
// changes, is dropped, since it keeps its textures alive.
u64 bind_group_ref(const wgpu::BindGroupDescriptor& descriptor);
wgpu::BindGroup find_bind_group(u64 id);  // null: dropped
wgpu::Sampler sampler_ref(const wgpu::SamplerDescriptor& descriptor);

// Makes the staged uniform block at this offset group 1. Encoding thread.
void bind_uniform(const wgpu::RenderPassEncoder& pass, u32 offset);

}  // namespace ochre::gfx
