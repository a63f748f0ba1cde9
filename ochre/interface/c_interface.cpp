// The C functions that only pass on. Start and stop are in start.cpp; rooms that own a setting
// define its functions themselves.
#include <algorithm>
#include <string>

#include "ochre/copy/efb_ram.h"
#include "ochre/core/config.h"
#include "ochre/core/interpolation_rate.h"
#include "ochre/device/device.h"
#include "ochre/frame/frame.h"
#include "ochre/interpolation/frame_interpolation.h"
#include "ochre/overlay/imgui_overlay.h"
#include "ochre/pass/frame_worker.h"
#include "ochre/pass/recording.h"
#include "ochre/present/frame_capture.h"
#include "ochre/present/present_statistics.h"
#include "ochre/present/presentation.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"
#include "ochre/upscale/texture_upscale.h"
#include "ochre/window/window.h"

using namespace ochre;

// ---- Frames ----

bool ochre_begin_frame() { return gfx::begin_frame(); }
void ochre_end_frame() { gfx::end_frame(); }

void ochre_wait_for_frame_worker() {
  // Only makes sure that an overlay frame is open, sized to the current window. With one already
  // open the call does nothing, so it may be repeated.
  if (!imgui::frame_open()) imgui::new_frame(window::get_window_size());
}

void ochre_set_frame_worker_wait_callback(void (*callback)()) {
  gfx::set_frame_wait_callback(callback);
}
void ochre_set_thread_event_pump(bool pumps) { gfx::set_thread_event_pump(pumps); }
void ochre_set_efb_persistence(bool persistent) { gfx::set_efb_persistence(persistent); }
void ochre_set_present_schedule(u64 base, u64 interval) { present::set_schedule(base, interval); }
// Passed to the graphics side as a plain hint; nothing is kept here.
void ochre_report_producer_paced(bool paced) { gx::report_producer_paced(paced); }

// ---- Command stream ----

void ochre_set_async_decoder(bool enabled) { gx::fifo::set_async_enabled(enabled); }
bool ochre_async_decoder_enabled() { return gx::fifo::async_enabled(); }
void ochre_stream_flush() { gx::fifo::hand_off(); }
void ochre_stream_sync() { gx::fifo::sync(); }
void ochre_stream_shutdown() { gx::fifo::shutdown_async(); }
bool ochre_stream_idle() { return gx::fifo::async_idle(); }
bool ochre_on_decoder_thread() { return gx::fifo::on_decoder_thread(); }
u32 ochre_get_decoder_thread_id() { return gx::fifo::decoder_native_thread_id(); }

void ochre_set_stream_callback(void (*callback)(u32 id, const u8* payload, u32 size)) {
  gx::fifo::set_host_callback(callback);
}

void ochre_stream_host_callback(u32 id, const u8* payload, u32 size) {
  // With no separate decoder there is no queue to wait in, and on the decoder's own thread the
  // stream has already been read up to this point. In both cases the callback runs at once, before
  // this function returns.
  if (!gx::fifo::async_enabled() || gx::fifo::on_decoder_thread()) {
    gx::fifo::invoke_host_callback(id, payload, size);
    return;
  }
  // Otherwise the call travels through the command stream, so that it runs in order with the
  // commands written before it. The sequence of subcommand, id, size and payload is a format
  // shared with the decoder, and commit comes last, when the record is complete.
  gx::fifo::write_subcommand(gx::fifo::kSubHostCallback);
  gx::fifo::write_u32(id);
  gx::fifo::write_u32(size);
  gx::fifo::write_data_bulk(payload, size);
  gx::fifo::commit();
}

// A null destination singles out no copy; the function below passes the address of one.
bool ochre_flush_efb_copies_to_ram() { return gfx::efb_ram::flush(nullptr); }
bool ochre_flush_efb_copy_to_ram(const void* destination) {
  return gfx::efb_ram::flush(destination);
}

// Both hooks are replaced together, so a caller who wants to change one has to pass the other
// again.
void ochre_set_guest_write_hooks(u64 (*generation)(const void*, u64), void (*notify)(void*, u64)) {
  g_guestWriteGenerationHook = generation;
  g_guestWriteNotifyHook = notify;
}

// ---- Window and picture ----

bool ochre_close_request_ignored() { return window::close_request_ignored(); }
u32 ochre_get_display_mode() { return window::get_display_mode(); }
void ochre_set_display_mode(u32 mode) {
  window::set_display_mode(static_cast<OchreDisplayMode>(mode));
}

void ochre_get_present_viewport_fraction(f32* x, f32* y, f32* width, f32* height) {
  f32 rect[4];
  // Without a viewport to report, the targets keep their values, so callers should set defaults
  // beforehand.
  if (!present::present_viewport_fraction(rect)) return;
  // In the same order as the parts of rect. Each target may be null if the caller does not need
  // that part.
  f32* const targets[] = {x, y, width, height};
  for (size_t i = 0; i < 4; ++i) {
    if (targets[i] != nullptr) *targets[i] = rect[i];
  }
}

void ochre_set_frame_interpolation_fps(u32 fps) { gx::set_frame_interpolation_fps(fps); }
u32 ochre_get_frame_interpolation_fps() { return gx::detail::g_frameInterpolationFps; }

void ochre_get_frame_interpolation_diagnostics(OchreFrameInterpolationDiagnostics* diagnostics) {
  // A null target is tolerated and nothing is collected for it.
  if (diagnostics != nullptr) gx::get_frame_interpolation_diagnostics(*diagnostics);
}

// ---- Options ----

void ochre_set_disable_copy_filter(bool disabled) { g_config.disableCopyFilter = disabled; }

void ochre_set_texture_anisotropy(u16 level) {
  // The level is kept in two configurations, the general one and the one of the graphics device.
  // Both have to be set here, or they would disagree.
  g_config.textureAnisotropy = level;
  webgpu::g_graphicsConfig.textureAnisotropy = level;
}

void ochre_set_per_pixel_lighting(bool enabled) { gx::g_perPixelLighting = enabled; }

void ochre_set_texture_upscale(u32 factor, u32 maxSource, f32 sharpen) {
  gfx::texture_upscale::set_config(factor, maxSource, sharpen);
}
// Returned by value, so the caller holds a snapshot that does not change with later work.
OchreTextureUpscaleStats ochre_get_texture_upscale_stats() { return gfx::texture_upscale::stats(); }

// ---- Statistics and diagnostics ----

u32 ochre_get_backend() {
  switch (webgpu::g_backendType) {
    case wgpu::BackendType::D3D11: return OCHRE_BACKEND_D3D11;
    case wgpu::BackendType::D3D12: return OCHRE_BACKEND_D3D12;
    case wgpu::BackendType::Metal: return OCHRE_BACKEND_METAL;
    case wgpu::BackendType::Vulkan: return OCHRE_BACKEND_VULKAN;
    case wgpu::BackendType::OpenGL: return OCHRE_BACKEND_OPENGL;
    case wgpu::BackendType::OpenGLES: return OCHRE_BACKEND_OPENGLES;
    case wgpu::BackendType::WebGPU: return OCHRE_BACKEND_WEBGPU;
    case wgpu::BackendType::Null: return OCHRE_BACKEND_NULL;
    // Backends without a constant in the C interface are reported as AUTO, so here that value
    // means unknown and not a choice.
    default: return OCHRE_BACKEND_AUTO;
  }
}

const char* ochre_get_adapter_name() {
  // The device name is a view that need not end in a zero, so it is copied into a string that
  // outlives the call. The next call assigns the string again, which may make the earlier pointer
  // invalid; callers who keep the name should copy it.
  static std::string name;
  name = std::string_view(webgpu::g_adapterInfo.device);
  return name.c_str();
}

u32 ochre_get_msaa_samples() { return webgpu::g_graphicsConfig.msaaSamples; }
// Points at the live statistics, not at a copy: the numbers change under the caller as frames go
// by, and the memory must not be freed.
const OchreStats* ochre_get_stats() { return &gfx::g_stats; }

void ochre_get_present_timing(OchrePresentTiming* timing) {
  // Here the caller gets a copy that stays as it is, and a null target is ignored.
  if (timing != nullptr) *timing = present::present_timing();
}

u64 ochre_get_present_count() { return present::present_count(); }
u64 ochre_last_present_steady_nanos() { return present::last_present_nanos(); }

u32 ochre_get_render_thread_ids(u32* ids, u32 capacity) {
  u32 count = 0;
  for (const u32 id : {gfx::frame_worker_thread_id(), present::presenter_thread_id()}) {
    // A thread that is not running has the id 0 and is left out. With no frame worker and a
    // presenter of id 77, ids[0] is 77 and the result is 1, so the position does not tell which
    // thread it is. At most capacity entries are written; with a capacity of 0 the array is not
    // touched.
    if (id != 0 && count < capacity) ids[count++] = id;
  }
  return count;
}

void ochre_request_frame_capture(u32 frame, const char* path) {
  present::request_frame_capture(frame, path);
}

void* ochre_imgui_add_texture(u32 width, u32 height, const u8* pixels) {
  return imgui::add_texture(width, height, pixels);
}
void ochre_pop_debug_group() { gfx::pop_debug_group(); }
