#include "ochre/pipeline/bind_pipeline.h"

#include <chrono>

#include "ochre/pipeline/pipeline_registry.h"

namespace ochre::gfx {
namespace {

constexpr std::chrono::milliseconds kPipelineWaitPerFrame{4};
thread_local std::chrono::steady_clock::time_point t_pipelineDeadline{};

}  // namespace

void begin_pipeline_waits() { t_pipelineDeadline = {}; }

bool bind_pipeline(u64 id, const wgpu::RenderPassEncoder& pass, u64& bound, bool persistent) {
  if (id == bound) return true;
  wgpu::RenderPipeline pipeline;
  if (!skip_unready_pipelines()) {
    if (!wait_pipeline(id, pipeline)) return false;
  } else if (persistent) {
    if (!wait_pipeline_for_persistent_pass(id, pipeline)) return false;
  } else {
    // All draws of a frame share the wait, so that many new pipelines cost no more than one.
    if (t_pipelineDeadline == std::chrono::steady_clock::time_point{}) {
      t_pipelineDeadline = std::chrono::steady_clock::now() + kPipelineWaitPerFrame;
    }
    if (!wait_pipeline_until(id, pipeline, t_pipelineDeadline)) return false;
  }
  pass.SetPipeline(pipeline);
  bound = id;
  return true;
}

}  // namespace ochre::gfx
