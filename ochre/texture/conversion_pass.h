// What the passes that convert one texture into another have in common: a triangle that covers the
// whole target, and a pipeline without vertex buffers or blending.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <future>
#include <span>
#include <string>
#include <string_view>

namespace ochre::gfx {

// WGSL of the vertex stage "vs_main". The coordinate is (0, 0) at the target's top left corner and
// (1, 1) at the bottom right one; `coordinate` may change it, as an expression over `uv`.
std::string full_target_vertex_stage(std::string_view coordinate = "uv");

// Compiled by its first user, or before that by whoever waits for it.
using ConversionPipeline = std::shared_future<wgpu::RenderPipeline>;

// `source` holds the vertex stage and a fragment stage "fs_main".
ConversionPipeline create_conversion_pipeline(std::string label, std::string source,
                                              wgpu::BindGroupLayout layout,
                                              wgpu::TextureFormat output);

// Records the pass. The target is cleared first, so tiled GPUs need not load it.
void encode_conversion(const wgpu::CommandEncoder& encoder, std::string_view label,
                       const ConversionPipeline& pipeline, const wgpu::BindGroupLayout& layout,
                       std::span<const wgpu::BindGroupEntry> bindings,
                       const wgpu::TextureView& target);

}  // namespace ochre::gfx
