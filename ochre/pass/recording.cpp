/*
 * Builds a frame as a list of render passes, of which the last is the open one. Draws and state
 * changes append commands to it; copies and offscreen switches close it and open the next, which
 * starts by repeating the current viewport and scissor. An empty list means that no pass is open,
 * and commands are then dropped. The target, viewport and scissor are also kept beside the list,
 * so that reopen_pass can go on after take_passes has moved the list out.
 */
#include "ochre/pass/recording.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "ochre/core/config.h"
#include "ochre/core/draw_dump.h"
#include "ochre/core/gpu_mutex.h"
#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/device/device.h"
#include "ochre/pass/batch.h"
#include "ochre/pass/frame_record.h"
#include "ochre/pipeline/pipeline_registry.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/staging/staging.h"
#include "ochre/texture/copy_formats.h"

namespace ochre::gfx {

u32 g_drawCallCount = 0;
u32 g_mergedDrawCallCount = 0;

namespace {

constexpr Module Log{"ochre::gfx"};

// Under the GPU mutex. The last pass is the open one.
struct Recording {
  std::vector<RenderPass> passes;
  PassTarget target;  // of the last pass, also after its batch was taken
  // This and the scissor are the values recorded last: repeats are measured against them, and a
  // new pass starts with them.
  webgpu::Viewport viewport;
  ClipRect scissor;
};
Recording g_recording;

PassTarget FrameBufferTarget() {
  const webgpu::TextureWithSampler& color = webgpu::g_frameBuffer;
  const webgpu::TextureWithSampler& resolved = webgpu::present_source();
  PassTarget target;
  target.colorTexture = color.texture;
  target.colorView = color.view;
  target.resolvedTexture = resolved.texture;
  target.resolvedView = resolved.view;
  target.depthTexture = webgpu::g_depthBuffer.texture;
  target.depthView = webgpu::g_depthBuffer.view;
  target.size = {color.size.width, color.size.height};
  target.samples = webgpu::g_graphicsConfig.msaaSamples;
  return target;
}

// With one sample there is nothing to resolve, so the colour texture also stands in as the
// resolved one.
PassTarget OffscreenTarget(Size size) {
  const webgpu::TextureWithSampler color =
      webgpu::create_render_texture(size.width, size.height, false);
  const webgpu::TextureWithSampler depth = webgpu::create_depth_texture(size, 1);
  PassTarget target;
  target.colorTexture = color.texture;
  target.colorView = color.view;
  target.resolvedTexture = color.texture;
  target.resolvedView = color.view;
  target.depthTexture = depth.texture;
  target.depthView = depth.view;
  target.size = {color.size.width, color.size.height};
  target.offscreen = true;
  return target;
}

// Gives the open pass the texture preparations gathered for it. This has to happen before another
// pass is appended, or they would land in the wrong one.
void ClosePass() {
  if (pass_open()) g_recording.passes.back().preparations = take_pass_preparations();
}

// The returned reference holds until the next pass is opened, since the vector may move its
// elements. For the same reason `target` must not refer into the list: it is read after
// emplace_back.
RenderPass& OpenPass(const PassTarget& target, bool clear) {
  ClosePass();
  RenderPass& pass = g_recording.passes.emplace_back();
  pass.target = target;
  pass.clear = clear;
  g_recording.target = target;
  set_open_target({target.size, target.samples, target.offscreen});
  return pass;
}

// Every pass starts with both, because encoding starts from the whole target.
void RecordState(RenderPass& pass) {
  pass.commands.emplace_back(g_recording.viewport);
  pass.commands.emplace_back(g_recording.scissor);
}

RenderPass* CurrentPass(const char* command) {
  if (pass_open()) return &g_recording.passes.back();
  // Games change the viewport between frames all the time: a few lines tell enough.
  static u32 s_reports = 0;
  // One counter serves all commands: after 16 reports in total, further drops are silent.
  if (s_reports < 16) {
    ++s_reports;
    Log.report(OCHRE_LOG_DEBUG, "Dropping command {}", command);
  }
  return nullptr;
}

// ---- Copies ----

bool IsNeutral(const std::optional<std::array<u32, 3>>& taps) {
  return !taps || *taps == std::array<u32, 3>{0, 64, 0};
}

bool IsWhole(f32 value) { return value == std::floor(value); }

// A direct copy moves texels unchanged, so everything has to match: a whole-pixel rectangle inside
// the target, equal size and format, no filter and no forced alpha. A 640x480 source at 0,0 going
// into a 640x480 texture of the surface's format is direct; the same source going into 320x240, or
// starting at x = 0.5, becomes a blit. Formats that need conversion are sorted out first, whatever
// their size.
ClosingCopy::Kind KindOf(const ResolveRequest& request, const std::array<f32, 4>& source,
                         const PassTarget& target) {
  if (needs_conversion(request.format)) return ClosingCopy::Kind::kConvert;
  const auto [x, y, width, height] = source;
  const bool whole = IsWhole(x) && IsWhole(y) && IsWhole(width) && IsWhole(height);
  const bool inside = x >= 0 && y >= 0 && x + width <= static_cast<f32>(target.size.width) &&
                      y + height <= static_cast<f32>(target.size.height);
  const bool sameSize = width == static_cast<f32>(request.target->width) &&
                        height == static_cast<f32>(request.target->height);
  const bool sameFormat =
      request.target->format == webgpu::g_graphicsConfig.surfaceConfiguration.format;
  const bool plain = !request.half && !request.opaque && IsNeutral(request.taps);
  return whole && inside && sameSize && sameFormat && plain ? ClosingCopy::Kind::kDirect
                                                            : ClosingCopy::Kind::kBlit;
}

// Expresses the source rectangle as fractions of the whole target. On a 640x480 target the source
// 160,120,320,240 gives the offset 0.25,0.25 and the scale 0.5,0.5.
tex_copy_conv::UVTransform TransformOf(const ResolveRequest& request,
                                       const std::array<f32, 4>& source, Size size) {
  const f32 width = static_cast<f32>(size.width);
  const f32 height = static_cast<f32>(size.height);
  tex_copy_conv::UVTransform transform;
  transform.offset = {source[0] / width, source[1] / height};
  transform.scale = {source[2] / width, source[3] / height};
  // With a neutral filter copyFilter keeps its default; the 1 in the fourth place is written only
  // along with real taps.
  if (!IsNeutral(request.taps)) {
    const auto& taps = *request.taps;
    transform.copyFilter = {static_cast<f32>(taps[0]), static_cast<f32>(taps[1]),
                            static_cast<f32>(taps[2]), 1};
  }
  // The outermost rows are met in their middle, so that nothing beyond them is blended in.
  transform.flags = {request.opaque ? 1.0f : 0.0f, std::max(request.rowStride, 1.0f),
                     request.clampTop ? (source[1] + 0.5f) / height : 0.0f,
                     request.clampBottom ? (source[1] + source[3] - 0.5f) / height : 1.0f};
  return transform;
}

ClosingCopy CopyOf(const ResolveRequest& request, const PassTarget& target) {
  const std::array<f32, 4> rect{static_cast<f32>(request.rect.x), static_cast<f32>(request.rect.y),
                                static_cast<f32>(request.rect.width),
                                static_cast<f32>(request.rect.height)};
  const std::array<f32, 4> source = request.source.value_or(rect);
  ClosingCopy copy;
  copy.kind = KindOf(request, source, target);
  copy.target = request.target;
  copy.format = request.format;
  copy.opaque = request.opaque;
  // The casts cut off fractions, which loses nothing where the rectangle counts: KindOf lets only
  // whole values become direct copies.
  copy.rect = {static_cast<s32>(source[0]), static_cast<s32>(source[1]),
               static_cast<s32>(source[2]), static_cast<s32>(source[3])};
  // A direct copy needs no shader and therefore takes no uniform space.
  if (copy.kind == ClosingCopy::Kind::kDirect) return copy;
  const bool sameSize = source[2] == static_cast<f32>(request.target->width) &&
                        source[3] == static_cast<f32>(request.target->height);
  // Depth is not filtered even when the size changes, since a mean of two depths may lie on
  // neither surface.
  copy.linear = (request.half || !sameSize) && !is_depth_format(request.format);
  const tex_copy_conv::UVTransform transform = TransformOf(request, source, target.size);
  copy.uniform = push_uniform(reinterpret_cast<const u8*>(&transform), sizeof(transform));
  return copy;
}

// The clear is recorded as a draw because clearing when a pass begins would wipe the whole
// attachment, while this one is limited to a rectangle and to the chosen parts: colour, alpha,
// depth.
clear::DrawData ClearOf(const ResolveRequest& request, const PassTarget& target) {
  clear::PipelineConfig config;
  config.msaaSamples = target.samples;
  config.colorUpdate = request.clearColor;
  config.alphaUpdate = request.clearAlpha;
  config.depthUpdate = request.clearDepth;
  clear::DrawData draw;
  draw.pipeline =
      find_pipeline(ShaderType::Clear, config, [config] { return clear::create_pipeline(config); });
  draw.clearColor = {request.color[0], request.color[1], request.color[2], request.color[3]};
  draw.clearDepth = request.depth;
  draw.useClipRect = true;
  draw.clipRect = request.rect;
  // Four floats, of which only the first carries a value: the depth, held within 0 to 1.
  const f32 uniform[4] = {std::clamp(request.depth, 0.0f, 1.0f), 0, 0, 0};
  draw.uniformRange = push_uniform(reinterpret_cast<const u8*>(uniform), sizeof(uniform));
  return draw;
}

std::string CopyLine(const ResolveRequest& request, const ClosingCopy& copy) {
  // Indexed by the value of ClosingCopy::Kind, so the names must stay in the order of that enum.
  constexpr const char* kKinds[] = {"direct", "blit", "convert"};
  return fmt::format(
      "copy {} pass={} rect={},{},{},{} to={}x{}@{} format={} kind={} half={:d} "
      "clear={:d}/{:d}/{:d}\n",
      draw_dump::take_copy_number(), open_pass_number(), request.rect.x, request.rect.y,
      request.rect.width, request.rect.height, request.target->width, request.target->height,
      fmt::ptr(request.target.get()), u32{request.format}, kKinds[static_cast<u32>(copy.kind)],
      request.half, request.clearColor, request.clearAlpha, request.clearDepth);
}

}  // namespace

// ---- The open frame ----

bool pass_open() { return !g_recording.passes.empty(); }

// Both values are stored before the pass is opened, because RecordState takes them from the
// recording and not from arguments.
void open_frame_pass(bool clear, const webgpu::Viewport& viewport, const ClipRect& scissor) {
  g_recording.viewport = viewport;
  g_recording.scissor = scissor;
  RecordState(OpenPass(FrameBufferTarget(), clear));
}

// Passes a copy, since OpenPass assigns its argument to g_recording.target. Nothing is cleared, so
// the new pass continues what the submitted batch drew.
void reopen_pass() { RecordState(OpenPass(PassTarget(g_recording.target), false)); }

// Leaves an empty list, so pass_open is false until a pass is opened again. The target, viewport
// and scissor stay behind for reopen_pass.
std::vector<RenderPass> take_passes() {
  ClosePass();
  clear_open_target();
  return std::exchange(g_recording.passes, {});
}

// Lets go of the textures that the recording itself refers to. Afterwards reopen_pass has no
// target to continue until open_frame_pass has set one.
void forget_pass_targets() { g_recording.target = PassTarget(); }

// ---- Commands ----

template <>
gx::DrawData* get_last_draw_command<gx::DrawData>() {
  if (!pass_open()) return nullptr;
  std::vector<Command>& commands = g_recording.passes.back().commands;
  // Null when the last command is a viewport, a scissor or a clear, so a draw is not merged across
  // a change of state. The pointer holds only until the next command is appended, which may move
  // the vector's elements.
  return commands.empty() ? nullptr : std::get_if<gx::DrawData>(&commands.back());
}

u32 open_pass_number() {
  // Three passes give 2; none gives 0, because the maximum keeps the unsigned subtraction from
  // wrapping.
  return static_cast<u32>(std::max<size_t>(g_recording.passes.size(), 1) - 1);
}

void push_draw_command(gx::DrawData draw) {
  RenderPass* pass = CurrentPass("Draw");
  if (pass == nullptr) return;
  pass->commands.emplace_back(std::move(draw));
  ++g_drawCallCount;
}

void set_viewport(const webgpu::Viewport& viewport) {
  RenderPass* pass = CurrentPass("SetViewport");
  // A repeat can be left out because each pass starts with the current values. It also keeps a
  // draw as the last command, so that the next one can still be merged into it.
  if (pass == nullptr || viewport == g_recording.viewport) return;
  g_recording.viewport = viewport;
  pass->commands.emplace_back(viewport);
}

void set_scissor(const ClipRect& rect) {
  RenderPass* pass = CurrentPass("SetScissor");
  if (pass == nullptr || rect == g_recording.scissor) return;
  g_recording.scissor = rect;
  pass->commands.emplace_back(rect);
}

// ---- Changing passes ----

void begin_offscreen(u32 width, u32 height) {
  const RendererLock lock(renderer_gpu_mutex());
  // WebGPU has no textures of zero width or height, so such a request leaves the current pass
  // open.
  if (CurrentPass("BeginOffscreen") == nullptr || width == 0 || height == 0) return;
  RecordState(OpenPass(OffscreenTarget({width, height}), true));
}

void end_offscreen() {
  const RendererLock lock(renderer_gpu_mutex());
  if (CurrentPass("EndOffscreen") == nullptr || !is_offscreen()) return;
  // Continues the frame buffer without clearing it: what was drawn before begin_offscreen is still
  // there.
  RecordState(OpenPass(FrameBufferTarget(), false));
}

// Attaches the copy to the open pass and continues the same target in a new one. The clear goes
// into the new pass, so the copy still gets the pixels from before it.
void resolve_pass(const ResolveRequest& request) {
  // The copy's and the clear's. Making room may submit the batch, which the lock forbids.
  ensure_staging_space({.uniform = 2 * staging_uniform_bytes(sizeof(tex_copy_conv::UVTransform))});
  const RendererLock lock(renderer_gpu_mutex());
  if (!pass_open()) {
    Log.report(OCHRE_LOG_WARNING, "Dropping resolve pass without an active render pass");
    return;
  }
  if (request.target->width == 0 || request.target->height == 0) {
    Log.report(OCHRE_LOG_WARNING, "Dropping resolve pass with invalid target size {}x{}",
               request.target->width, request.target->height);
    return;
  }
  RenderPass& closed = g_recording.passes.back();
  // Has to be a copy: opening the next pass may move the list, after which `closed` no longer
  // refers to a live element.
  const PassTarget target = closed.target;
  closed.persistent = closed.persistent || request.persistent;
  closed.copy = CopyOf(request, target);

  // Written before the next pass is opened, so that open_pass_number still names the pass being
  // copied.
  if (draw_dump::active()) draw_dump::write(CopyLine(request, *closed.copy));

  RenderPass& next = OpenPass(target, false);
  // Before the viewport and scissor commands, since drawing the clear overwrites both.
  if (request.clearColor || request.clearAlpha || request.clearDepth)
    next.commands.emplace_back(ClearOf(request, target));
  RecordState(next);
}

void push_debug_group(std::string_view) {}
void pop_debug_group() {}
void insert_debug_marker(std::string_view) {}

}  // namespace ochre::gfx
