// The textures that frames are drawn into, and the pipeline that copies one to the window.
#include "ochre/core/log.h"
#include "ochre/core/never_destroyed.h"
#include "ochre/core/render_target.h"
#include "ochre/device/device.h"
#include "ochre/device/made_aside.h"

namespace ochre::webgpu {

// Has msaaSamples samples per pixel. With more than one it can't be bound to the copy shader,
// which reads a plain texture_2d; present_source() then picks the resolved texture.
TextureWithSampler g_frameBuffer;
TextureWithSampler g_frameBufferResolved;
TextureWithSampler g_depthBuffer;
// Bind groups made by create_copy_bind_group() fit g_CopyPipeline because both use this layout.
wgpu::BindGroupLayout g_CopyBindGroupLayout;
wgpu::RenderPipeline g_CopyPipeline;
wgpu::BindGroup g_CopyBindGroup;

namespace {

constexpr Module Log{"ochre::gpu"};

// Draws one triangle that reaches beyond the viewport, so uv runs from 0 to 1 over the visible
// part. "covered" is the number of texels under a pixel on each axis. Up to 1.001 on both, the
// linear sampler does the work. Otherwise texels are summed, weighted by their overlap: a texture
// 1280 wide on 640 pixels gives covered 2 and reach 1, so two texels count in x. sum.w gathers the
// weights, and dividing by it keeps the brightness right where the box is cut at the texture's
// edge.
constexpr const char* kCopyShader = R"(
@group(0) @binding(0) var efb_sampler: sampler;
@group(0) @binding(1) var efb_texture: texture_2d<f32>;

struct VertexOutput {
  @builtin(position) pos: vec4<f32>,
  @location(0) uv: vec2<f32>,
};

var<private> positions: array<vec2<f32>, 3> = array(vec2(-1.0, 1.0), vec2(-1.0, -3.0), vec2(3.0, 1.0));
var<private> coordinates: array<vec2<f32>, 3> = array(vec2(0.0, 0.0), vec2(0.0, 2.0), vec2(2.0, 0.0));

@vertex
fn vs_main(@builtin(vertex_index) index: u32) -> VertexOutput {
  var out: VertexOutput;
  out.pos = vec4(positions[index], 0.0, 1.0);
  out.uv = coordinates[index];
  return out;
}

// A picture larger than its place has smooth edges only when all texels below a pixel count, each by
// how much of it lies there. Slivers left by rounding don't.
@fragment
fn fs_main(in: VertexOutput) -> @location(0) vec4<f32> {
  let size = vec2f(textureDimensions(efb_texture));
  let covered = (abs(dpdx(in.uv)) + abs(dpdy(in.uv))) * size;
  const sliver = 0.001;
  if (all(covered <= vec2f(1.0 + sliver))) {
    return vec4(textureSampleLevel(efb_texture, efb_sampler, in.uv, 0.0).rgb, 1.0);
  }
  let reach = max(covered, vec2f(1.0)) * 0.5;
  let low = clamp(in.uv * size - reach, vec2f(0.0), size);
  let high = clamp(in.uv * size + reach, vec2f(0.0), size);
  var sum = vec4f(0.0);
  for (var y = floor(low.y + sliver); y < high.y - sliver; y += 1.0) {
    for (var x = floor(low.x + sliver); x < high.x - sliver; x += 1.0) {
      let texel = vec2f(x, y);
      let part = min(texel + 1.0, high) - max(texel, low);
      sum += part.x * part.y * vec4f(textureLoad(efb_texture, vec2i(texel), 0).rgb, 1.0);
    }
  }
  return vec4(sum.rgb / sum.w, 1.0);
}
)";

// Another picture to present in place of the frame buffer. It holds references to its bind group
// and texture until it is cleared.
struct PresentSourceOverride {
  bool active = false;
  PresentSource source;
};
PresentSourceOverride g_presentSourceOverride;

// False also when there is no texture yet. It compares the size after CreateTarget's limit, so
// callers should ask with a size that is already limited, as resize_swapchain() does.
bool HasSize(const TextureWithSampler& texture, gfx::Size size) {
  return texture.texture && size == gfx::Size{texture.size.width, texture.size.height};
}

// One set of targets that belong together. The bind group refers to a texture of the same set, so
// they are replaced as a whole.
struct Targets {
  TextureWithSampler color, resolved, depth;
  wgpu::BindGroup copyBindGroup;

  bool HasSize(gfx::Size size) const { return webgpu::HasSize(color, size); }
};

// Under the GPU mutex, as what it replaces.
struct NewTargets {
  // The size asked for last. It may differ from the size in use while a new set is being made.
  gfx::Size wanted;
  std::shared_future<Targets> next;
};
NeverDestroyed<NewTargets> g_newTargets;

wgpu::Sampler CreateLinearSampler(const char* label) {
  wgpu::SamplerDescriptor descriptor;
  descriptor.label = label;
  // Clamped, so that filtering at the border doesn't mix in texels from the opposite edge.
  descriptor.addressModeU = wgpu::AddressMode::ClampToEdge;
  descriptor.addressModeV = wgpu::AddressMode::ClampToEdge;
  descriptor.addressModeW = wgpu::AddressMode::ClampToEdge;
  descriptor.magFilter = wgpu::FilterMode::Linear;
  descriptor.minFilter = wgpu::FilterMode::Linear;
  descriptor.mipmapFilter = wgpu::MipmapFilterMode::Linear;
  descriptor.lodMinClamp = 0;
  descriptor.lodMaxClamp = 1000;
  descriptor.maxAnisotropy = 1;
  return g_device.CreateSampler(&descriptor);
}

struct TargetDescription {
  const char* texture;
  const char* view;
  const char* sampler;
  wgpu::TextureFormat format;
  wgpu::TextureUsage usage;
  u32 samples;
};

// Limits the size before anything is created and stores the limited size in the result. Readers
// must take the size from there, not from what they asked for.
TextureWithSampler CreateTarget(gfx::Size size, const TargetDescription& description) {
  size = limit_texture_size(size, g_graphicsConfig.maxTextureSize);
  TextureWithSampler target;
  target.size = {size.width, size.height, 1};
  target.format = description.format;
  wgpu::TextureDescriptor texture;
  texture.label = description.texture;
  texture.usage = description.usage;
  texture.size = target.size;
  texture.format = description.format;
  texture.sampleCount = description.samples;
  target.texture = g_device.CreateTexture(&texture);
  wgpu::TextureViewDescriptor view;
  view.label = description.view;
  target.view = target.texture.CreateView(&view);
  target.sampler = CreateLinearSampler(description.sampler);
  return target;
}

// Builds a whole set without touching the targets in use, so it can run aside while frames are
// still drawn into the old ones. It needs g_CopyBindGroupLayout, hence create_copy_pipeline() has
// to come first.
Targets MakeTargets(gfx::Size size) {
  Targets targets;
  targets.color = create_render_texture(size.width, size.height, true);
  targets.resolved = create_render_texture(size.width, size.height, false);
  targets.depth = create_depth_texture(size, g_graphicsConfig.msaaSamples);
  // Must be the same choice as in present_source(), or the bind group and the texture reported
  // with it would differ.
  targets.copyBindGroup =
      create_copy_bind_group(g_graphicsConfig.msaaSamples > 1 ? targets.resolved : targets.color);
  return targets;
}

// Replaces all targets in one go and passes on the size that the texture really has.
void Use(const Targets& targets) {
  g_frameBuffer = targets.color;
  g_frameBufferResolved = targets.resolved;
  g_depthBuffer = targets.depth;
  g_CopyBindGroup = targets.copyBindGroup;
  gfx::set_frame_buffer({g_frameBuffer.size.width, g_frameBuffer.size.height},
                        g_graphicsConfig.msaaSamples);
}

}  // namespace

TextureWithSampler create_render_texture(u32 width, u32 height, bool multisampled) {
  const wgpu::TextureFormat format = g_graphicsConfig.surfaceConfiguration.format;
  if (width == 0 || height == 0) {
    Log.fatal("Invalid render texture size! {}x{}, multisampled {}, format {}", width, height,
              multisampled, static_cast<u32>(format));
  }
  return CreateTarget(
      {width, height},
      {"Render texture", "Render texture view", "Render sampler", format,
       wgpu::TextureUsage::CopySrc | wgpu::TextureUsage::CopyDst |
           wgpu::TextureUsage::TextureBinding | wgpu::TextureUsage::RenderAttachment,
       multisampled ? g_graphicsConfig.msaaSamples : 1});
}

TextureWithSampler create_depth_texture(gfx::Size size, u32 samples) {
  return CreateTarget(
      size, {"Depth texture", "Depth texture view", "Depth sampler", g_graphicsConfig.depthFormat,
             wgpu::TextureUsage::CopySrc | wgpu::TextureUsage::CopyDst |
                 wgpu::TextureUsage::RenderAttachment | wgpu::TextureUsage::TextureBinding,
             samples});
}

// With software drawing a new set is made aside and the old one stays in use meanwhile; otherwise,
// and for the very first set, it is made at once.
void follow_render_size(gfx::Size size) {
  // Stored before the branch because use_finished_targets() reads it.
  g_newTargets.value.wanted = size;
  if (g_frameBuffer.texture && draws_in_software()) {
    use_finished_targets();
  } else if (!HasSize(g_frameBuffer, size)) {
    Use(MakeTargets(size));
  }
}

// Also called by begin_frame() before the first pass opens, so a finished set never replaces
// targets in the middle of a frame's recording there.
void use_finished_targets() {
  auto& [wanted, next] = g_newTargets.value;
  if (!g_frameBuffer.texture || HasSize(g_frameBuffer, wanted)) return;
  // The size is copied into the callable, so a later change of "wanted" can't alter a set that is
  // being made. Without a result the old targets stay, and a later call asks again.
  const auto made = take_made_aside(next, wanted, [size = wanted] { return MakeTargets(size); });
  if (made) Use(*made);
}

// Drops the pending set and the override too, as they hold references to textures. The copy
// pipeline and its layout stay.
void release_targets() {
  g_newTargets.value = {};
  clear_present_source_override();
  g_frameBuffer = g_frameBufferResolved = g_depthBuffer = {};
  g_CopyBindGroup = nullptr;
}

// The binding numbers, 0 for the sampler and 1 for the texture, must match those in kCopyShader
// and create_copy_bind_group().
void create_copy_pipeline() {
  wgpu::BindGroupLayoutEntry entries[2];
  entries[0].binding = 0;
  entries[0].visibility = wgpu::ShaderStage::Fragment;
  entries[0].sampler.type = wgpu::SamplerBindingType::Filtering;
  entries[1].binding = 1;
  entries[1].visibility = wgpu::ShaderStage::Fragment;
  entries[1].texture.sampleType = wgpu::TextureSampleType::Float;
  entries[1].texture.viewDimension = wgpu::TextureViewDimension::e2D;
  wgpu::BindGroupLayoutDescriptor groupLayout;
  groupLayout.entryCount = 2;
  groupLayout.entries = entries;
  g_CopyBindGroupLayout = g_device.CreateBindGroupLayout(&groupLayout);

  wgpu::ShaderSourceWGSL source;
  source.code = kCopyShader;
  wgpu::ShaderModuleDescriptor moduleDescriptor;
  moduleDescriptor.nextInChain = &source;
  moduleDescriptor.label = "XFB Copy Module";
  const wgpu::ShaderModule module = g_device.CreateShaderModule(&moduleDescriptor);

  wgpu::PipelineLayoutDescriptor layout;
  layout.bindGroupLayoutCount = 1;
  layout.bindGroupLayouts = &g_CopyBindGroupLayout;
  wgpu::ColorTargetState target;
  // The pipeline is tied to the surface's format, so that must be chosen before this runs.
  target.format = g_graphicsConfig.surfaceConfiguration.format;
  wgpu::FragmentState fragment;
  fragment.module = module;
  fragment.entryPoint = "fs_main";
  fragment.targetCount = 1;
  fragment.targets = &target;
  wgpu::RenderPipelineDescriptor pipeline;
  pipeline.label = "XFB Copy Pipeline";
  pipeline.layout = g_device.CreatePipelineLayout(&layout);
  // No vertex buffers are described: the shader finds its corners by vertex index, so a draw needs
  // just three vertices.
  pipeline.vertex.module = module;
  pipeline.vertex.entryPoint = "vs_main";
  pipeline.fragment = &fragment;
  g_CopyPipeline = g_device.CreateRenderPipeline(&pipeline);
}

wgpu::BindGroup create_copy_bind_group(const wgpu::TextureView& view,
                                       const wgpu::Sampler& sampler) {
  wgpu::BindGroupEntry entries[2];
  entries[0].binding = 0;
  entries[0].sampler = sampler;
  entries[1].binding = 1;
  entries[1].textureView = view;
  wgpu::BindGroupDescriptor descriptor;
  descriptor.layout = g_CopyBindGroupLayout;
  descriptor.entryCount = 2;
  descriptor.entries = entries;
  return g_device.CreateBindGroup(&descriptor);
}

wgpu::BindGroup create_copy_bind_group(const TextureWithSampler& texture) {
  return create_copy_bind_group(texture.view, texture.sampler);
}

const TextureWithSampler& present_source() {
  return g_graphicsConfig.msaaSamples > 1 ? g_frameBufferResolved : g_frameBuffer;
}

// An override without a bind group is passed over, since it couldn't be drawn; the frame's own
// picture is taken instead.
PresentSource current_present_source() {
  if (g_presentSourceOverride.active && g_presentSourceOverride.source.bindGroup)
    return g_presentSourceOverride.source;
  const TextureWithSampler& source = present_source();
  return {g_CopyBindGroup, source.texture, source.size, source.format};
}

// Holds until cleared, which begin_frame() does for each frame it opens, so it has to be set anew
// in every frame that wants it.
void set_present_source_override(wgpu::BindGroup bindGroup, wgpu::Texture texture,
                                 wgpu::Extent3D size, wgpu::TextureFormat format) {
  g_presentSourceOverride = {true, {std::move(bindGroup), std::move(texture), size, format}};
}

void clear_present_source_override() { g_presentSourceOverride = {}; }

}  // namespace ochre::webgpu
