/*
 * Gives the command decoder a renderer that draws nothing: most functions append their arguments
 * to g_renderer or return fixed values. A draw leaves its vertices and indices in growing vectors,
 * and the ranges handed back point into these, so that a test can find the data again through the
 * recorded draw. A split empties them together with the draws, as the ranges would no longer fit.
 * All of it is global, so ResetRenderer has to run before each test, and whatever a test sets has
 * to be set after it.
 */
#include "tests/ochre/stream/fake_renderer.h"

#include <algorithm>

#include "ochre/api/register_shadow.h"
#include "ochre/core/gpu_mutex.h"
#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/core/video_mode.h"
#include "ochre/pass/batch.h"
#include "ochre/pass/recording.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/sampling/copy_texture_cache.h"
#include "ochre/sampling/texture_bind.h"
#include "ochre/sampling/texture_resolve.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/pipeline_config.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/draw_recorder.h"
#include "ochre/stream/stream_writer.h"
#include "ochre/window/window.h"

namespace test {

FakeRenderer g_renderer;

bool FakeRenderer::Logged(std::string_view part) const {
  return std::any_of(log.begin(), log.end(),
                     [&](const std::string& line) { return line.find(part) != line.npos; });
}

// Ranges count bytes and the vector holds 16-bit indices, hence the halving. The draw has to
// belong to the open batch, since a split removes its indices.
std::vector<u16> FakeRenderer::IndicesOf(const ochre::gx::DrawData& draw) const {
  const auto first = indices.begin() + draw.idxRange.offset / 2;
  return {first, first + draw.indexCount};
}

void ResetRenderer() {
  // This also drops the capacity and the split callback that a test has set.
  g_renderer = {};
  ochre::gx::g_gxState = {};
  ochre::gx::g_shadow = {};
  ochre::gx::fifo::init();
  // The staging epoch is 1 again after a reset, so it cannot tell the decoder that earlier uploads
  // are gone.
  ochre::gx::fifo::forget_staged_arrays();
  ochre::gx::fifo::set_host_callback(nullptr);
}

// Uses process and not process_all: it stops in front of a draw that does not fit, where
// process_all would split the batch.
u32 Decode(std::span<const u8> bytes) {
  return ochre::gx::fifo::process(bytes.data(), u32(bytes.size()), true);
}

}  // namespace test

using test::g_renderer;

namespace ochre {

bool log_enabled(OchreLogLevel) { return true; }
void Module::Send(OchreLogLevel, std::string_view text) const { g_renderer.log.emplace_back(text); }
// Throwing keeps the promise that this call does not return, and leaves the test able to catch it.
void Module::Stop(std::string_view text) const { throw test::FatalError{std::string(text)}; }

void RendererMutex::lock() { mutex_.lock(); }
void RendererMutex::unlock() { mutex_.unlock(); }
RendererMutex& renderer_gpu_mutex() {
  static RendererMutex mutex;
  return mutex;
}
gfx::Size vi::configured_fb_size() { return g_renderer.frameBuffer; }

}  // namespace ochre

namespace ochre::gfx {

u32 g_mergedDrawCallCount = 0;

// Null after a split, so that nothing merges into a draw of the closed batch. The pointer goes
// into the vector and the next push may invalidate it.
template <>
gx::DrawData* get_last_draw_command<gx::DrawData>() {
  return g_renderer.draws.empty() ? nullptr : &g_renderer.draws.back();
}
void push_draw_command(gx::DrawData draw) {
  // Keeps just the newest draw, so that long measurements do not grow the list while merging still
  // finds its predecessor.
  if (!g_renderer.keepsDraws) g_renderer.draws.clear();
  g_renderer.draws.push_back(std::move(draw));
}
u32 open_pass_number() { return 0; }
// The array is never deleted, so the reference stays valid even while other statics are destroyed
// at exit.
std::array<TextureBind, gx::kTexMapCount>& g_boundTextures =
    *new std::array<TextureBind, gx::kTexMapCount>;
void set_viewport(const webgpu::Viewport& viewport) { g_renderer.viewports.push_back(viewport); }
void set_scissor(const ClipRect& rect) { g_renderer.scissors.push_back(rect); }
void push_debug_group(std::string_view name) {
  g_renderer.log.push_back("group " + std::string(name));
}
void pop_debug_group() {}
void insert_debug_marker(std::string_view name) {
  g_renderer.log.push_back("marker " + std::string(name));
}
u32 get_sample_count() { return 1; }
u32 current_frame() { return 1; }
bool is_offscreen() { return g_renderer.offscreen; }
// Both sizes come from renderTarget; the game's own size is frameBuffer, through
// configured_fb_size.
Size get_frame_buffer_size() { return g_renderer.renderTarget; }
Size get_render_target_size() { return g_renderer.renderTarget; }
void begin_offscreen(u32, u32) { g_renderer.offscreen = true; }
void end_offscreen() { g_renderer.offscreen = false; }

Range push_verts(const u8* bytes, u64 size) {
  const u32 offset = u32(g_renderer.vertices.size());
  g_renderer.vertices.insert(g_renderer.vertices.end(), bytes, bytes + size);
  return {offset, u32(size)};
}
Range push_indices(const u8* bytes, u64 size) {
  // In bytes, two for each index, which IndicesOf reverses.
  const u32 offset = u32(g_renderer.indices.size() * 2);
  const u16* indices = reinterpret_cast<const u16*>(bytes);
  g_renderer.indices.insert(g_renderer.indices.end(), indices, indices + size / 2);
  return {offset, u32(size)};
}
// Only counts the bytes. Offsets are multiples of 256 starting at 256, so each push can be told
// apart.
Range push_storage(const u8*, u64 size) {
  g_renderer.storageBytes += size;
  return {256 * ++g_renderer.storagePushes, u32(size)};
}
// Starts at 1 and grows with each split, which shows callers that earlier ranges have ended.
u64 staging_epoch() { return g_renderer.splits + 1; }
u64 staging_uniform_bytes(u64 size) { return size; }
u64 staging_storage_bytes(u64 size) { return size; }
// Only vertices are limited; a request that fills the batch exactly still fits.
bool staging_has_space(const StagingRequest& request) {
  return g_renderer.vertices.size() + request.vertex <= g_renderer.vertexCapacity;
}
void split_staging_batch() {
  ++g_renderer.splits;
  g_renderer.vertices.clear();
  g_renderer.indices.clear();
  g_renderer.draws.clear();
  // Called last, so that the callback already sees the empty batch and the new epoch.
  if (g_renderer.onSplit) g_renderer.onSplit();
}

template <>
u64 find_pipeline(ShaderType, const gx::PipelineConfig&, CreatePipeline) {
  // Each request gets a new number, even for an equal configuration, so the number also counts the
  // requests.
  return ++g_renderer.pipelineRequests;
}

}  // namespace ochre::gfx

namespace ochre::gx {

wgpu::RenderPipeline create_pipeline(const PipelineConfig&) { return nullptr; }
wgpu::BindGroup build_bind_groups(const ShaderInfo&) { return {}; }
UniformBuildResult build_uniform(const ShaderInfo&, u32, const BindGroupRanges&,
                                 const std::optional<InterpolatedDraw>&) {
  return {};
}
bool frame_interpolation_records() { return false; }
u32 interpolation_blocks_per_draw() { return 0; }
void extend_interpolation_draw(u16) {}
void resolve_sampled_textures(const ShaderInfo&) {}
void invalidate_static_texture_cache() { ++g_renderer.textureInvalidations; }
void evict_copy_texture(const void* destination) {
  g_renderer.evictedCopies.push_back(destination);
}

}  // namespace ochre::gx

namespace ochre::window {

void set_frame_buffer_aspect_fit(bool) {}
void set_force_aspect_16_9(bool) {}
void set_present_surface_fill(bool) {}
OchreWindowSize get_window_size() { return {}; }

}  // namespace ochre::window

void ochre_request_frame_capture(u32, const char*) {}
