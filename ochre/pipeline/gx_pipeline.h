// Turns recorded game state into GPU objects and draws.
//
// Pipelines are created on compile workers, everything else runs on the thread that records or
// encodes. Vertices are no vertex buffers: shaders read them from group 0 (see gpu_objects.h).
#pragma once

#include <optional>

#include "ochre/pipeline/draw_data.h"

namespace ochre::gx {

struct PipelineConfig;

// Bound to group 2 where a pass starts: every map is an empty texture.
extern wgpu::BindGroup g_emptyTextureBindGroup;

void initialize();  // after the layouts of gpu_objects.h exist
void shutdown();

// Any thread. Two keys with the same shader share its module, also when they compile at once.
wgpu::RenderPipeline create_pipeline(const PipelineConfig& config);
void clear_shader_module_cache();

// For the textures that g_gxState holds now; null: the shader samples nothing. Recording thread,
// with the GPU mutex.
wgpu::BindGroup build_bind_groups(const ShaderInfo& info);

// Encodes one draw; leaves it out when its pipeline is not ready and may be skipped. `required`
// draws are waited for. `uniform` stands in for the draw's own block.
void render(const DrawData& draw, const wgpu::RenderPassEncoder& pass, DrawEncodeState& state,
            bool required, std::optional<gfx::Range> uniform = std::nullopt);

}  // namespace ochre::gx
