/*
 * Cuts a frame in two: recorded passes are taken, their staging data uploaded, their commands
 * encoded and submitted, and then a new staging batch, pipeline frame and pass are opened. This
 * happens on the calling thread, once the frame worker has been waited for. Requests for staging
 * space come here only when the open batch lacks room.
 */
#include "ochre/pass/batch.h"

#include "ochre/core/gpu_mutex.h"
#include "ochre/device/device.h"
#include "ochre/interpolation/frame_interpolation.h"
#include "ochre/pass/encoding.h"
#include "ochre/pass/frame_worker.h"
#include "ochre/pipeline/bind_pipeline.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/staging/staging_set.h"

namespace ochre::gfx {

void upload_batch(const StagingSet& staging) {
  staging.Upload();
  begin_pipeline_waits();
}

void split_staging_batch() {
  submit_open_batch([](const wgpu::CommandEncoder&) {});
}

void submit_open_batch(const std::function<void(const wgpu::CommandEncoder&)>& more) {
  wait_worker_idle(false);
  {
    const RendererLock lock(renderer_gpu_mutex());
    if (!pass_open()) return;
    webgpu::fail_if_device_lost();
    end_pipeline_frame();
    gx::mark_frame_interpolation_replay_unsafe();
    std::vector<RenderPass> passes = take_passes();
    const wgpu::CommandEncoder encoder = webgpu::g_device.CreateCommandEncoder();
    upload_batch(open_staging());
    encode_passes(encoder, passes);
    more(encoder);
    submit_staging_commands(encoder.Finish());
  }
  webgpu::g_instance.ProcessEvents();
  const RendererLock lock(renderer_gpu_mutex());
  begin_staging_batch();
  begin_pipeline_frame();
  reopen_pass();
}

void ensure_staging_space(const StagingRequest& request) {
  const auto fits = [&request] {
    const RendererLock lock(renderer_gpu_mutex());
    return staging_has_space(request);
  };
  if (fits()) return;
  // A split needs the mutex released, so a thread that already holds it goes straight to the
  // second test and the exception.
  if (RendererMutex::DepthOfThisThread() == 0) split_staging_batch();
  if (!fits())
    throw StagingCapacityError("GPU operation still exceeds staging capacity after submission");
}

}  // namespace ochre::gfx
