// Names render pipelines at once and delivers them when they are compiled.
//
// Recording a draw needs only the id, a hash of the configuration's bytes. Worker threads compile:
// first what the current frame draws, then what waits in the background. The encoder asks for the
// pipeline by id and waits, or leaves the draw out.
//
// Any thread, unless a line says otherwise. Pipelines are created without a lock held.
#pragma once

#include <webgpu/webgpu_cpp.h>

#include <chrono>
#include <functional>
#include <optional>

#include "platform/types.h"

namespace ochre::gfx {

// Also the seed of the id, so that the families never collide.
enum class ShaderType : u8 { Clear = 0, GX = 1 };

using CreatePipeline = std::function<wgpu::RenderPipeline()>;

// For gx::PipelineConfig and clear::PipelineConfig. Equal configurations must be equal byte for
// byte. `create` runs now or later, or never when somebody else made the pipeline.
template <class Config>
u64 find_pipeline(ShaderType type, const Config& config, CreatePipeline create);

// Queues a pipeline that an earlier run needed; `firstFrame` is the frame in which it did. When all
// are queued, start_pipeline_prewarm begins the clock whose end is logged.
template <class Config>
u64 prewarm_pipeline(ShaderType type, const Config& config, CreatePipeline create, u32 firstFrame);
void start_pipeline_prewarm();

// Between the two, new game pipelines go before all others, and clear pipelines are compiled at
// once.
void begin_pipeline_frame();
void end_pipeline_frame();  // without workers: compiles a few

// Each returns false when there is no pipeline to give.
bool try_pipeline(u64 id, wgpu::RenderPipeline& pipeline);
bool wait_pipeline(u64 id, wgpu::RenderPipeline& pipeline);  // fatal instead of false
bool wait_pipeline_for_persistent_pass(u64 id, wgpu::RenderPipeline& pipeline);
bool wait_pipeline_until(u64 id, wgpu::RenderPipeline& pipeline,
                         std::chrono::steady_clock::time_point deadline);

// The player's choice: rather a missing draw than a pause.
void set_skip_unready_pipelines(bool skip);
bool skip_unready_pipelines();
u32 queued_pipeline_count();
// Pipelines of earlier runs are still being compiled.
bool pipeline_prewarm_active();

void initialize_pipeline_cache();  // after the device and the shared layouts exist
void shutdown_pipeline_cache();    // after the last encoding

}  // namespace ochre::gfx
