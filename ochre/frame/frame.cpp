/*
 * Runs the renderer's frames from start to shutdown. begin_frame() follows the window, brings in
 * new targets and opens the first pass; end_frame() waits for the frame worker, drains the command
 * stream and seals the recorded passes and staging data into a SealedFrame. That object is then
 * encoded outside the GPU mutex, by the worker if one runs, so the next frame can be recorded
 * meanwhile. abort_frame() throws the recording away instead. FrameState links the steps: frames
 * open only between initialize() and shutdown(), and its marks from the previous frame serve the
 * next.
 */
#include "ochre/frame/frame.h"

#include <algorithm>
#include <atomic>

#include "ochre/copy/display_copy.h"
#include "ochre/copy/efb_ram.h"
#include "ochre/core/config.h"
#include "ochre/core/draw_dump.h"
#include "ochre/core/gpu_mutex.h"
#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/device/device.h"
#include "ochre/frame/sealed_frame.h"
#include "ochre/interpolation/frame_interpolation.h"
#include "ochre/pass/depth_peek.h"
#include "ochre/pass/encoding.h"
#include "ochre/pass/frame_worker.h"
#include "ochre/pass/recording.h"
#include "ochre/pass/replay.h"
#include "ochre/pass/viewport_mapping.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/pipeline/pipeline_database.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/pipeline/preparation.h"
#include "ochre/present/frame_capture.h"
#include "ochre/present/presentation.h"
#include "ochre/replacement/texture_replacement.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/sampling/copy_texture_cache.h"
#include "ochre/sampling/palette_conversion.h"
#include "ochre/sampling/texture_bind.h"
#include "ochre/sampling/texture_resolve.h"
#include "ochre/staging/gpu_objects.h"
#include "ochre/staging/staging_set.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/pipeline_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/texture/cmpr_decode.h"
#include "ochre/upscale/texture_upscale.h"
#include "ochre/window/window.h"
#include "platform/precise_sleep.h"

namespace ochre::gfx {

namespace {

constexpr Module Log{"ochre::gfx"};

// Under the GPU mutex, unless atomic.
struct FrameState {
  bool initialized = false;
  // Atomic because end_frame() looks at it before it takes the mutex.
  std::atomic<bool> open{false};
  u32 number = 0;
  wgpu::Texture drawnTo;  // the EFB texture that holds a finished frame
  u64 uploadedBytes = 0;  // texture bytes at the end of the frame before
  u64 sealedNanos = 0;    // when that was
};
FrameState g_frame;

std::atomic<bool> g_efbPersistent{false};
thread_local bool t_pumpsWindowEvents = true;

// Guest code that runs while a frame waits to end may end the frame itself.
thread_local bool t_ending = false;

// Repairs the surface and follows the window's size. When an image is being presented, the next
// frame does it.
void FollowWindow() {
  if (!t_pumpsWindowEvents) return;
  // begin_frame() calls this with the GPU mutex held, so it tries the lock rather than wait for a
  // presentation to finish.
  const std::unique_lock surface(g_surfaceMutex, std::try_to_lock);
  if (!surface) return;
  if (g_surfaceReconfigurePending || g_surfaceRecreatePending) {
    webgpu::refresh_surface(g_surfaceRecreatePending);
    g_surfaceReconfigurePending = false;
    g_surfaceRecreatePending = false;
  }
  // Pumped first, so that a resize still in the queue can show up in take_new_size() right below.
  if (window::native_resize_pending()) window::pump_events();
  if (const auto size = window::take_new_size()) {
    const window::SurfaceLock surfaceLock;
    webgpu::resize_swapchain(size->fbWidth, size->fbHeight, size->nativeFbWidth,
                             size->nativeFbHeight, false);
  }
}

// Maps the game's viewport and scissor to the present targets. These may have a new size, so a
// changed result marks the GX state dirty, though the game itself set nothing.
void OpenFirstPass() {
  const gx::RenderState state = gx::map_logical_render_state();
  gx::GXState& gx = gx::g_gxState;
  if (state.viewport != gx.renderViewport || state.scissor != gx.renderScissor) gx::mark_dirty();
  gx.renderViewport = state.viewport;
  gx.renderScissor = state.scissor;
  // The old picture is kept only if the frame buffer is still the same texture. After a resize the
  // new one holds no picture yet and must be cleared. drawnTo holds a reference, so its address
  // can't be reused by another texture and the comparison stays valid.
  const bool keep = g_efbPersistent && g_frame.drawnTo.Get() == webgpu::g_frameBuffer.texture.Get();
  open_frame_pass(!keep, state.viewport, state.scissor);
}

void PublishStatistics(const StagingSet& staging) {
  g_stats.drawCount = g_drawCallCount;
  g_stats.mergedDrawCount = g_mergedDrawCallCount;
  g_stats.vertexBytes = static_cast<u32>(staging.vertex.size());
  g_stats.indexBytes = static_cast<u32>(staging.index.size());
  const u64 uploaded = g_textureUploadBytesTotal;
  // The total only grows, so the difference belongs to this frame: 5,000,000 before and 5,600,000
  // now give 600,000. The mark moves on below, so call this once per frame.
  g_stats.textureBytes = static_cast<u32>(uploaded - g_frame.uploadedBytes);
  g_frame.uploadedBytes = uploaded;
}

void AddImagesBetween(SealedFrame& frame) {
  // Comes first, as the count and the replays are read from its result.
  gx::finalize_frame_interpolation();
  frame.between = gx::interpolated_frame_count();
  frame.replays = gx::frame_interpolation_replays();
  // One more than the images between, because the frame's own image needs a time too.
  for (u32 image = 0; image <= frame.between; ++image)
    frame.targetNanos.push_back(present::target_nanos(image, frame.between));
  constexpr u64 kSlowestFrame = 40'000'000;  // slower ones are a hitch
  // Sets the pace from the time between two seals. With one image between and 33,333,333 ns the
  // spacing is 16,666,666 ns. On the first frame sealedNanos is 0, and the cap also keeps that
  // huge period out.
  const u64 period = std::min(frame.startNanos - g_frame.sealedNanos, kSlowestFrame);
  if (frame.between != 0) frame.spacingNanos = period / (frame.between + 1);
  g_frame.sealedNanos = frame.startNanos;
}

// The passes after it only clear, for the next frame: most games do so when they show a picture.
RenderPass* LastPassWithDraws(std::vector<RenderPass>& passes) {
  const auto draws = [](const RenderPass& pass) {
    return !pass.target.offscreen && std::ranges::any_of(pass.commands, [](const Command& command) {
      return std::holds_alternative<gx::DrawData>(command);
    });
  };
  const auto found = std::find_if(passes.rbegin(), passes.rend(), draws);
  return found == passes.rend() ? nullptr : &*found;
}

// Moves everything recorded into one object that no longer depends on the open frame. The caller
// holds the GPU mutex.
SealedFrame Seal() {
  SealedFrame frame;
  // Taken before the other work, so the time spent sealing doesn't shift the pace.
  frame.startNanos = static_cast<u64>(platform::SteadyNanos());
  webgpu::fail_if_device_lost();
  if (is_offscreen()) Log.fatal("end_frame called while offscreen rendering is active");
  efb_ram::seal_async_downloads();
  efb_ram::cancel();
  frame.number = g_frame.number;
  frame.image = present::request_image();
  frame.image.overlay = imgui::render_frame_data();
  if (const auto dump = draw_dump::finish_frame(frame.number))
    present::request_frame_capture(frame.number, (*dump + ".bmp").c_str());
  // Reads the staging sizes, so it has to come before take_staging() below.
  PublishStatistics(open_staging());
  end_pipeline_frame();
  AddImagesBetween(frame);
  frame.passes = take_passes();
  if (RenderPass* drawn = LastPassWithDraws(frame.passes))
    drawn->depthMapping = depth_peek::capture_frame_mapping();
  frame.staging = take_staging();
  g_frame.drawnTo = webgpu::g_frameBuffer.texture;
  g_frame.open = false;
  return frame;
}

}  // namespace

void set_efb_persistence(bool persistent) { g_efbPersistent = persistent; }
void set_thread_event_pump(bool pumps) { t_pumpsWindowEvents = pumps; }

// "initialized" is set at the very end, so begin_frame() refuses to open a frame until all parts
// exist.
void initialize() {
  create_staging();
  create_shared_objects();
  gx::initialize();
  tex_copy_conv::initialize();
  tex_palette_conv::initialize();
  tex_cmpr_decode::initialize();
  texture_replacement::initialize();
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
    // Cleared first and under the mutex: from here on begin_frame() returns false, and a second
    // shutdown() does nothing.
    g_frame.initialized = false;
    g_frame.drawnTo = nullptr;
    forget_pass_targets();
  }
  finish_preparation();
  tex_palette_conv::shutdown();
  tex_cmpr_decode::shutdown();
  texture_replacement::shutdown();
  depth_peek::shutdown();
  texture_upscale::shutdown();
  efb_ram::shutdown();
  tex_copy_conv::shutdown();
  gx::shutdown();
  gx::clear_display_copy_cache();
  gx::clear_copy_texture_cache();
  gfx::g_boundTextures = {};
  // Stopped in the reverse order of their start, and before the shared objects go.
  stop_pipeline_database();
  shutdown_pipeline_cache();
  gx::fifo::forget_pipeline_states();
  destroy_depth_resolve();
  forget_kept_targets();
  // Created first in initialize(), hence destroyed last.
  destroy_shared_objects();
  destroy_staging();
}

// Returns false only before initialize() or after shutdown(). If a frame is already open, it stays
// as it is and the answer is true.
bool begin_frame() {
  const RendererLock lock(renderer_gpu_mutex());
  if (!g_frame.initialized) return false;
  if (g_frame.open) return true;
  webgpu::fail_if_device_lost();
  // This and the next call may replace the frame buffer, so both must precede OpenFirstPass().
  FollowWindow();
  webgpu::use_finished_targets();
  begin_frame_number(++g_frame.number);
  webgpu::clear_present_source_override();
  drop_unused_bind_groups();
  gx::enforce_copy_texture_budget();
  gx::begin_frame_interpolation();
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
  // Resets the mark on every way out, including the early return below.
  struct Ended {
    ~Ended() { t_ending = false; }
  } const ended;
  wait_worker_idle(RendererMutex::DepthOfThisThread() == 0 && !gx::fifo::on_decoder_thread());
  // Checked again, because the frame may have been ended during the wait.
  if (!g_frame.open) return;
  // What is still in the stream belongs to this frame and must be recorded before Seal() takes the
  // passes.
  gx::fifo::drain();
  std::unique_lock lock(renderer_gpu_mutex());
  SealedFrame frame = Seal();
  lock.unlock();
  if (frame_worker_running()) {
    // Shared ownership keeps the frame alive until the job is done and lets the callable be
    // copied.
    const auto shared = std::make_shared<SealedFrame>(std::move(frame));
    hand_to_frame_worker([shared] { encode_sealed_frame(*shared, true); });
  } else {
    encode_sealed_frame(frame, false);
  }
}

// Without an open frame it merely waits for the worker.
void abort_frame() {
  wait_worker_idle(false);
  const RendererLock lock(renderer_gpu_mutex());
  if (!g_frame.open) return;
  // The result is dropped on purpose: these passes are never encoded.
  take_passes();
  // Some wait for GPU work of these passes, which nobody does now.
  gx::clear_texture_caches();
  end_pipeline_frame();
  gx::drop_pending_frame_interpolation_uniforms();
  efb_ram::cancel();
  efb_ram::abort_async();
  // Starts the staging data afresh, since what was written so far served the dropped passes.
  begin_staging_batch();
  g_frame.open = false;
}

void after_submit() {
  depth_peek::after_submit();
  efb_ram::after_submit();
  tex_cmpr_decode::complete_verifications();
  // Runs callbacks that are due on the calling thread, which is why no core lock may be held here.
  webgpu::g_instance.ProcessEvents();
}

}  // namespace ochre::gfx
