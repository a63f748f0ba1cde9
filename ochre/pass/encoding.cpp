/*
 * Turns recorded passes, in their order, into WebGPU commands without submitting them. For each
 * pass come the preparations, the render pass with its draws, the closing copy and perhaps a depth
 * snapshot; later steps read what earlier ones wrote. Recorded commands are variants that
 * CommandEncoding dispatches, carrying draw state from one to the next within a pass. With a
 * sample given, draws use that sample's interpolated uniforms where they have them.
 */
#include "ochre/pass/encoding.h"

#include <algorithm>
#include <cmath>

#include "ochre/device/device.h"
#include "ochre/pipeline/gx_pipeline.h"
#include "ochre/sampling/copy_conversion.h"
#include "ochre/staging/gpu_objects.h"
#include "ochre/texture/copy_formats.h"

namespace ochre::gfx {
namespace {

// The guest chooses these values, and without validation a bad one reaches the driver.
void EncodeViewport(const webgpu::Viewport& viewport, const wgpu::RenderPassEncoder& pass) {
  auto [left, top, width, height, znear, zfar] = viewport;
  for (const f32 value : {left, top, width, height, znear, zfar}) {
    // A refused viewport leaves the one set before it in force.
    if (!std::isfinite(value)) return;
  }
  // WebGPU takes no negative extents, so the same area is described from its other edge: left 640
  // and width -640 become left 0 and width 640.
  if (width < 0) {
    left += width;
    width = -width;
  }
  if (height < 0) {
    top += height;
    height = -height;
  }
  const f32 largest = static_cast<f32>(webgpu::g_graphicsConfig.maxTextureSize);
  if (width > largest || height > largest || std::abs(left) > largest || std::abs(top) > largest)
    return;
  // The depth buffer is reversed: what is near is 1.
  const f32 nearest = std::clamp(1 - std::max(znear, zfar), 0.0f, 1.0f);
  // Taking the larger and the smaller of the two keeps the range ascending, as WebGPU requires,
  // even if they come swapped: 0.2 and 0.9 give 0.1 to 0.8.
  const f32 farthest = std::clamp(1 - std::min(znear, zfar), 0.0f, 1.0f);
  pass.SetViewport(left, top, width, height, nearest, farthest);
}

// Cuts the rectangle to the target, which WebGPU requires. The sums are 64-bit so that x + width
// cannot overflow, and the far edge is clamped from the near one so that no extent is negative.
// With x -10 and width 50 this leaves 0 to 40; a rectangle wholly outside becomes empty.
void EncodeScissor(const ClipRect& rect, const wgpu::RenderPassEncoder& pass, Size size) {
  const s64 x0 = std::clamp<s64>(rect.x, 0, size.width);
  const s64 y0 = std::clamp<s64>(rect.y, 0, size.height);
  const s64 x1 = std::clamp<s64>(s64{rect.x} + rect.width, x0, size.width);
  const s64 y1 = std::clamp<s64>(s64{rect.y} + rect.height, y0, size.height);
  pass.SetScissorRect(static_cast<u32>(x0), static_cast<u32>(y0), static_cast<u32>(x1 - x0),
                      static_cast<u32>(y1 - y0));
}

struct CommandEncoding {
  const RenderPass& recorded;
  const wgpu::RenderPassEncoder& pass;
  std::optional<u32> sample;
  // Starts empty for each render pass, because WebGPU carries no pipeline or bindings over from
  // the pass before.
  gx::DrawEncodeState state;

  void operator()(const webgpu::Viewport& viewport) { EncodeViewport(viewport, pass); }
  void operator()(const ClipRect& rect) { EncodeScissor(rect, pass, recorded.target.size); }
  void operator()(const gx::DrawData& draw) {
    gx::render(draw, pass, state, recorded.persistent, UniformBetween(draw));
  }
  void operator()(const clear::DrawData& draw) {
    clear::render(draw, pass, recorded.target.size, state.pipeline);
  }

  // Nothing is returned without a sample, or when the draw has no range for that sample.
  std::optional<Range> UniformBetween(const gx::DrawData& draw) const {
    if (!sample || draw.uniform.interpolated[*sample].size == 0) return std::nullopt;
    return draw.uniform.interpolated[*sample];
  }
};

bool IsDepthCopy(const RenderPass& pass) { return pass.copy && is_depth_format(pass.copy->format); }

void EncodeDraws(const wgpu::CommandEncoder& encoder, const RenderPass& recorded, bool resolve,
                 std::optional<u32> sample) {
  const PassTarget& target = recorded.target;
  wgpu::RenderPassColorAttachment color;
  color.view = target.colorView;
  // Resolving costs work, so it is done only when the caller needs the single-sample picture. A
  // target with one sample has nothing to resolve.
  if (resolve && target.samples > 1) color.resolveTarget = target.resolvedView;
  color.loadOp = recorded.clear ? wgpu::LoadOp::Clear : wgpu::LoadOp::Load;
  // Kept even when resolving, since a later pass on the same target may load it.
  color.storeOp = wgpu::StoreOp::Store;
  color.clearValue = {0, 0, 0, 0};
  wgpu::RenderPassDepthStencilAttachment depth;
  depth.view = target.depthView;
  depth.depthLoadOp = color.loadOp;
  depth.depthStoreOp = wgpu::StoreOp::Store;
  // In the reversed depth buffer 0 is the farthest value.
  depth.depthClearValue = 0;
  wgpu::RenderPassDescriptor descriptor;
  descriptor.label = target.offscreen ? "Offscreen pass" : "EFB pass";
  descriptor.colorAttachmentCount = 1;
  descriptor.colorAttachments = &color;
  descriptor.depthStencilAttachment = &depth;

  const wgpu::RenderPassEncoder pass = encoder.BeginRenderPass(&descriptor);
  pass.SetBindGroup(0, g_staticBindGroup);
  pass.SetBindGroup(2, gx::g_emptyTextureBindGroup);
  CommandEncoding encoding{recorded, pass, sample, {}};
  for (const Command& command : recorded.commands) std::visit(encoding, command);
  pass.End();
}

void EncodeCopy(const wgpu::CommandEncoder& encoder, const PassTarget& source,
                const ClosingCopy& copy) {
  // Copies texels as they are, without scaling or conversion, so it starts from the resolved
  // texture: WebGPU does not copy between different sample counts.
  if (copy.kind == ClosingCopy::Kind::kDirect) {
    wgpu::TexelCopyTextureInfo from;
    from.texture = source.resolvedTexture;
    from.origin = {static_cast<u32>(copy.rect.x), static_cast<u32>(copy.rect.y), 0};
    wgpu::TexelCopyTextureInfo to;
    to.texture = copy.target->texture;
    const wgpu::Extent3D size{static_cast<u32>(copy.rect.width), static_cast<u32>(copy.rect.height),
                              1};
    encoder.CopyTextureToTexture(&from, &to, &size);
    return;
  }
  tex_copy_conv::ConvRequest request;
  request.format = static_cast<GXTexFmt>(copy.format);
  request.uniform = copy.uniform;
  request.target = copy.target;
  request.linear = copy.linear;
  request.opaque = copy.opaque;
  // Colour comes from the resolved view, so EncodeDraws must have resolved it. Depth with several
  // samples gets a resolve pass of its own here; with one sample it is read directly.
  request.source = !is_depth_format(copy.format) ? source.resolvedView
                   : source.samples > 1          ? encode_depth_resolve(encoder, source)
                                                 : source.depthView;
  if (copy.kind == ClosingCopy::Kind::kConvert) {
    tex_copy_conv::run(encoder, request);
  } else {
    tex_copy_conv::blit(encoder, request);
  }
}

// A pass without draws still matters when it clears, or when it resolves for a copy.
bool HasWork(const RenderPass& pass) {
  if (pass.clear || pass.copy || !pass.preparations.empty()) return true;
  // Viewports and scissors alone change no pixel, so a pass holding nothing else can be left out.
  return std::any_of(pass.commands.begin(), pass.commands.end(), [](const Command& command) {
    return std::holds_alternative<gx::DrawData>(command) ||
           std::holds_alternative<clear::DrawData>(command);
  });
}

}  // namespace

void encode_passes(const wgpu::CommandEncoder& encoder, std::vector<RenderPass>& passes,
                   std::optional<u32> sample) {
  for (RenderPass& pass : passes) {
    const bool last = &pass == &passes.back();
    // The last pass is kept even without work when it is multisampled, because its resolve brings
    // the picture into the single-sample texture.
    if (!HasWork(pass) && !(last && pass.target.samples > 1)) continue;
    // Preparations get the encoder itself, so they run before the render pass begins, while no
    // other pass is open.
    for (const auto& work : pass.preparations) work(encoder);
    // A pass that closes with a depth copy needs no colour resolve, unless it is the last.
    EncodeDraws(encoder, pass, last || (pass.copy && !IsDepthCopy(pass)), sample);
    if (pass.copy) EncodeCopy(encoder, pass.target, *pass.copy);
    // Encodings for an interpolated sample take no snapshot, so they do not use up a request.
    if (pass.depthMapping && !sample)
      depth_peek::encode_frame_snapshot(encoder, pass.target, *pass.depthMapping);
  }
}

}  // namespace ochre::gfx
