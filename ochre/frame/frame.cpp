#include "ochre/frame/frame.h"

#include <atomic>

#include "ochre/copy/efb_ram.h"
#include "ochre/core/config.h"
#include "ochre/core/gpu_mutex.h"
#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "ochre/pass/encoding.h"
#include "ochre/pass/frame_worker.h"
#include "ochre/pass/viewport_mapping.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/pipeline/pipeline_database.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/pipeline/preparation.h"
#include "ochre/present/frame_capture.h"
#include "ochre/present/present_statistics.h"
#include "ochre/staging/staging_set.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/pipeline_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/texture/copy_conversion.h"
#include "ochre/texture/copy_texture_cache.h"
#include "ochre/texture/palette_conversion.h"
#include "ochre/window/window.h"
#include "platform/precise_sleep.h"

namespace ochre::gfx {

namespace {

constexpr Module Log{"ochre::gfx"};

// Under the GPU mutex, unless atomic.
struct FrameState {
  bool initialized = false;
  std::atomic<bool> open{false};
  std::atomic<u32> number{0};
  wgpu::Texture drawnTo;  // the EFB texture that holds a finished frame
  u64 uploadedBytes = 0;  // texture bytes at the end of the frame before
};
FrameState g_frame;

std::atomic<bool> g_efbPersistent{false};
thread_local bool t_pumpsWindowEvents = true;

// Guest code that runs while a frame waits to end may end the frame itself.
thread_local bool t_ending = false;

// The upload ranges of the batch that is gone. 9-20: positions to texture coordinates.
void ForgetStagedArrays() {
  for (u32 attribute = GX_VA_POS; attribute <= GX_VA_TEX7; ++attribute)
    gx::g_gxState.arrays[attribute].staged = {};
}

void UploadAndEncode(const StagingSet& staging, const wgpu::CommandEncoder& encoder,
                     std::vector<RenderPass>& passes) {
  staging.Upload();
  begin_pipeline_waits();
  encode_passes(encoder, passes);
}

// Repairs the surface and follows the window's size. When an image is being presented, the next
// frame does it.
void FollowWindow() {
  if (!t_pumpsWindowEvents) return;
  const std::unique_lock surface(g_surfaceMutex, std::try_to_lock);
  if (!surface) return;
  if (g_surfaceReconfigurePending || g_surfaceRecreatePending) {
    webgpu::refresh_surface(g_surfaceRecreatePending);
    g_surfaceReconfigurePending = false;
    g_surfaceRecreatePending = false;
  }
  if (window::native_resize_pending()) window::pump_events();
  window::sync_frame_buffer_size();
}

void OpenFirstPass() {
  const gx::RenderState state = gx::map_logical_render_state();
  gx::GXState& gx = gx::g_gxState;
  if (state.viewport != gx.renderViewport || state.scissor != gx.renderScissor) gx::mark_dirty();
  gx.renderViewport = state.viewport;
  gx.renderScissor = state.scissor;
  const bool keep = g_efbPersistent && g_frame.drawnTo.Get() == webgpu::g_frameBuffer.texture.Get();
  open_frame_pass(!keep, state.viewport, state.scissor);
}

void PublishStatistics(const StagingSet& staging) {
  g_stats.drawCount = g_drawCallCount;
  g_stats.mergedDrawCount = g_mergedDrawCallCount;
  g_stats.vertexBytes = static_cast<u32>(staging.vertex.size());
  g_stats.indexBytes = static_cast<u32>(staging.index.size());
  const u64 uploaded = g_textureUploadBytesTotal;
  g_stats.textureBytes = static_cast<u32>(uploaded - g_frame.uploadedBytes);
  g_frame.uploadedBytes = uploaded;
}

SealedFrame Seal() {
  SealedFrame frame;
  frame.startNanos = static_cast<u64>(platform::SteadyNanos());
  webgpu::fail_if_device_lost();
  if (is_offscreen()) Log.fatal("end_frame called while offscreen rendering is active");
  efb_ram::seal_async_downloads();
  efb_ram::cancel();
  frame.number = g_frame.number;
  frame.targetNanos = present::target_nanos();
  frame.image = present::request_image();
  frame.image.overlay = imgui::render_frame_data();
  PublishStatistics(open_staging());
  end_pipeline_frame();
  ForgetStagedArrays();
  frame.passes = take_passes();
  frame.staging = take_staging();
  g_frame.drawnTo = webgpu::g_frameBuffer.texture;
  g_frame.open = false;
  return frame;
}

}  // namespace

void set_efb_persistence(bool persistent) { g_efbPersistent = persistent; }
void set_thread_event_pump(bool pumps) { t_pumpsWindowEvents = pumps; }
u32 current_frame() { return g_frame.number; }
bool frame_open() { return g_frame.open; }

void initialize() {
  create_staging();
  create_shared_objects();
  gx::initialize();
  tex_copy_conv::initialize();
  tex_palette_conv::initialize();
  // Last: its workers need the layouts.
  initialize_pipeline_cache();
  start_preparation();
  start_pipeline_database();
  const RendererLock lock(renderer_gpu_mutex());
  g_frame.initialized = true;
}

void shutdown() {
  {
    const RendererLock lock(renderer_gpu_mutex());
    if (!g_frame.initialized) return;
    g_frame.initialized = false;
    g_frame.drawnTo = nullptr;
    forget_pass_targets();
  }
  finish_preparation();
  tex_palette_conv::shutdown();
  efb_ram::shutdown();
  tex_copy_conv::shutdown();
  gx::shutdown();
  shutdown_pipeline_cache();
  stop_pipeline_database();
  gx::fifo::forget_pipeline_states();
  destroy_depth_resolve();
  destroy_shared_objects();
  destroy_staging();
}

bool begin_frame() {
  const RendererLock lock(renderer_gpu_mutex());
  if (!g_frame.initialized) return false;
  if (g_frame.open) return true;
  webgpu::fail_if_device_lost();
  FollowWindow();
  ++g_frame.number;
  webgpu::clear_present_source_override();
  drop_unused_bind_groups();
  gx::enforce_copy_texture_budget();
  begin_pipeline_frame();
  g_drawCallCount = 0;
  g_mergedDrawCallCount = 0;
  OpenFirstPass();
  g_frame.open = true;
  return true;
}

void end_frame() {
  if (t_ending || !g_frame.open) return;
  t_ending = true;
  struct Ended {
    ~Ended() { t_ending = false; }
  } const ended;
  wait_worker_idle(RendererMutex::DepthOfThisThread() == 0 && !gx::fifo::on_decoder_thread());
  if (!g_frame.open) return;
  gx::fifo::drain();
  std::unique_lock lock(renderer_gpu_mutex());
  SealedFrame frame = Seal();
  lock.unlock();
  if (frame_worker_running()) {
    hand_to_frame_worker(std::move(frame));
  } else {
    encode_sealed_frame(std::move(frame), false);
  }
}

void encode_sealed_frame(SealedFrame frame, bool threaded) {
  webgpu::fail_if_device_lost();
  const wgpu::CommandEncoder encoder = webgpu::g_device.CreateCommandEncoder();
  UploadAndEncode(*frame.staging, encoder, frame.passes);
  efb_ram::encode_async_downloads(encoder);
  const auto capture = present::encode_frame_capture(encoder, frame.image.source, frame.number);
  present::PresentationJob job;
  job.image = present::compose(encoder, frame.image);
  job.frame = frame.number;
  job.targetNanos = frame.targetNanos;
  submit_staging_commands(encoder.Finish());
  frame.passes.clear();
  return_staging(std::move(frame.staging));

  after_submit();
  if (capture) present::complete_frame_capture(*capture);
  present::add_encode_cost(static_cast<u64>(platform::SteadyNanos()) - frame.startNanos);
  if (job.image == nullptr) return;
  std::vector<present::PresentationJob> jobs;
  jobs.push_back(std::move(job));
  present::publish_presentations(std::move(jobs), threaded);
}

void split_staging_batch() {
  wait_worker_idle(false);
  {
    const RendererLock lock(renderer_gpu_mutex());
    if (!g_frame.open) return;
    webgpu::fail_if_device_lost();
    end_pipeline_frame();
    std::vector<RenderPass> passes = take_passes();
    const wgpu::CommandEncoder encoder = webgpu::g_device.CreateCommandEncoder();
    UploadAndEncode(open_staging(), encoder, passes);
    submit_staging_commands(encoder.Finish());
  }
  after_submit();
  const RendererLock lock(renderer_gpu_mutex());
  begin_staging_batch();
  ForgetStagedArrays();
  begin_pipeline_frame();
  reopen_pass();
}

void ensure_staging_space(const StagingRequest& request) {
  const auto fits = [&request] {
    const RendererLock lock(renderer_gpu_mutex());
    return staging_has_space(request);
  };
  if (fits()) return;
  if (RendererMutex::DepthOfThisThread() == 0) split_staging_batch();
  if (!fits())
    throw StagingCapacityError("GPU operation still exceeds staging capacity after submission");
}

void abort_frame() {
  wait_worker_idle(false);
  const RendererLock lock(renderer_gpu_mutex());
  if (!g_frame.open) return;
  take_passes();
  leave_offscreen();
  end_pipeline_frame();
  efb_ram::cancel();
  efb_ram::abort_async();
  begin_staging_batch();
  ForgetStagedArrays();
  g_frame.open = false;
}

void after_submit() {
  efb_ram::after_submit();
  webgpu::g_instance.ProcessEvents();
}

}  // namespace ochre::gfx

namespace ochre {

void submit_staging_commands(const wgpu::CommandBuffer& commands) {
  const std::lock_guard lock(g_queueSubmitMutex);
  webgpu::g_queue.Submit(1, &commands);
}

u64 wait_for_frame_worker_sealed() { return 0; }

}  // namespace ochre
