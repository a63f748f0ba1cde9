/*
 * Turns one frame of ImGui triangles into draws inside a render pass that the caller has already
 * begun. Vertices and indices go into buffers kept from frame to frame, and a small uniform
 * carries the change from ImGui's points to clip space. Each draw then gets its own scissor and
 * the bind group of its texture, which is made on first use and kept in the texture. The pipeline
 * compiles on a thread of its own, and whoever needs it first waits for it.
 */
#include "ochre/overlay/webgpu_painter.h"

#include <algorithm>
#include <cstddef>
#include <future>

#include "ochre/device/device.h"

namespace ochre::imgui {
namespace {

constexpr const char* kShader = R"(
struct Transform {
  scale: vec2<f32>,
  offset: vec2<f32>,
};
@group(0) @binding(0) var<uniform> transform: Transform;
@group(0) @binding(1) var linear_sampler: sampler;
@group(0) @binding(2) var picture: texture_2d<f32>;

struct VertexOutput {
  @builtin(position) position: vec4<f32>,
  @location(0) color: vec4<f32>,
  @location(1) uv: vec2<f32>,
};

@vertex
fn vs_main(@location(0) position: vec2<f32>, @location(1) uv: vec2<f32>, @location(2) color: vec4<f32>) -> VertexOutput {
  return VertexOutput(vec4(position * transform.scale + transform.offset, 0.0, 1.0), color, uv);
}

@fragment
fn fs_main(in: VertexOutput) -> @location(0) vec4<f32> {
  return in.color * textureSample(picture, linear_sampler, in.uv);
}
)";

// Must match the shader's Transform: two vec2<f32>, 16 bytes without padding. Change the order in
// both places or in neither.
struct Transform {
  f32 scale[2];
  f32 offset[2];
};

// Runs on the thread that std::async starts. No pipeline layout is set, so WebGPU derives one from
// the shader, and GroupOf has to ask the finished pipeline for the layout of group 0.
wgpu::RenderPipeline CreatePipeline() {
  wgpu::ShaderSourceWGSL source;
  source.code = kShader;
  wgpu::ShaderModuleDescriptor moduleDescriptor;
  moduleDescriptor.nextInChain = &source;
  const wgpu::ShaderModule module = webgpu::g_device.CreateShaderModule(&moduleDescriptor);

  wgpu::VertexAttribute attributes[3];
  attributes[0].format = wgpu::VertexFormat::Float32x2;
  attributes[0].offset = offsetof(ImDrawVert, pos);
  attributes[0].shaderLocation = 0;
  attributes[1].format = wgpu::VertexFormat::Float32x2;
  attributes[1].offset = offsetof(ImDrawVert, uv);
  attributes[1].shaderLocation = 1;
  // ImGui packs a colour into four bytes; Unorm8x4 hands the shader four floats from 0 to 1, so
  // 255 arrives as 1.0.
  attributes[2].format = wgpu::VertexFormat::Unorm8x4;
  attributes[2].offset = offsetof(ImDrawVert, col);
  attributes[2].shaderLocation = 2;
  wgpu::VertexBufferLayout vertices;
  vertices.stepMode = wgpu::VertexStepMode::Vertex;
  vertices.arrayStride = sizeof(ImDrawVert);
  vertices.attributeCount = 3;
  vertices.attributes = attributes;

  // Colours are not premultiplied, hence SrcAlpha for colour. Alpha uses One so that coverage adds
  // up: 0.5 over 0.5 gives 0.5 + 0.5 * 0.5 = 0.75, where SrcAlpha would give 0.5.
  wgpu::BlendState blend;
  blend.color.srcFactor = wgpu::BlendFactor::SrcAlpha;
  blend.color.dstFactor = wgpu::BlendFactor::OneMinusSrcAlpha;
  blend.alpha.srcFactor = wgpu::BlendFactor::One;
  blend.alpha.dstFactor = wgpu::BlendFactor::OneMinusSrcAlpha;
  wgpu::ColorTargetState target;
  // WebGPU demands that this equals the format of the colour attachment in the pass given to
  // Paint.
  target.format = webgpu::g_graphicsConfig.surfaceConfiguration.format;
  target.blend = &blend;
  wgpu::FragmentState fragment;
  fragment.module = module;
  fragment.entryPoint = "fs_main";
  fragment.targetCount = 1;
  fragment.targets = &target;
  wgpu::RenderPipelineDescriptor descriptor;
  descriptor.label = "Overlay pipeline";
  descriptor.vertex.module = module;
  descriptor.vertex.entryPoint = "vs_main";
  descriptor.vertex.bufferCount = 1;
  descriptor.vertex.buffers = &vertices;
  descriptor.fragment = &fragment;
  return webgpu::g_device.CreateRenderPipeline(&descriptor);
}

// CopyDst is added for every caller because the contents arrive through the queue's WriteBuffer,
// which requires it.
wgpu::Buffer CreateBuffer(u64 size, wgpu::BufferUsage usage) {
  wgpu::BufferDescriptor descriptor;
  descriptor.label = "Overlay buffer";
  descriptor.size = size;
  descriptor.usage = usage | wgpu::BufferUsage::CopyDst;
  return webgpu::g_device.CreateBuffer(&descriptor);
}

// Grows in steps, so that a window that opens slowly does not make a buffer a frame.
void Upload(wgpu::Buffer& buffer, const void* bytes, u64 size, wgpu::BufferUsage usage) {
  // Takes half as much again and rounds up to whole 4096-byte blocks: 5000 bytes ask for 7500 and
  // get 8192. The old contents are not carried over, since the whole data is written next.
  if (!buffer || buffer.GetSize() < size)
    buffer = CreateBuffer((size * 3 / 2 + 4095) / 4096 * 4096, usage);
  webgpu::g_queue.WriteBuffer(buffer, 0, bytes, size);
}

wgpu::TextureView CreateTexture(const PaintedTexture& source) {
  const wgpu::Extent3D size{source.width, source.height, 1};
  wgpu::TextureDescriptor descriptor;
  descriptor.label = "imgui texture";
  descriptor.usage = wgpu::TextureUsage::CopyDst | wgpu::TextureUsage::TextureBinding;
  descriptor.size = size;
  descriptor.format = wgpu::TextureFormat::RGBA8Unorm;
  const wgpu::Texture texture = webgpu::g_device.CreateTexture(&descriptor);
  wgpu::TexelCopyTextureInfo target;
  target.texture = texture;
  wgpu::TexelCopyBufferLayout layout;
  // Rows are packed without padding. WriteTexture accepts that, whereas a copy from a buffer would
  // need rows aligned to 256 bytes.
  layout.bytesPerRow = 4 * source.width;
  layout.rowsPerImage = source.height;
  webgpu::g_queue.WriteTexture(&target, source.pixels.data(), source.pixels.size(), &layout, &size);
  wgpu::TextureViewDescriptor view;
  view.label = "imgui texture view";
  // The view keeps its texture alive, so the local handle may go.
  return texture.CreateView(&view);
}

}  // namespace

struct WebGpuPainter::Objects {
  // Compiled while the game starts: nothing is painted before its first picture.
  std::shared_future<wgpu::RenderPipeline> pipeline =
      std::async(std::launch::async, CreatePipeline).share();
  wgpu::Sampler sampler;
  // Written in place and never replaced, because the bind groups kept in the textures refer to
  // this very buffer. The vertex and index buffers are in no group and may be swapped when they
  // grow.
  wgpu::Buffer transform = CreateBuffer(sizeof(Transform), wgpu::BufferUsage::Uniform);
  // Encoding thread.
  wgpu::Buffer vertices;
  wgpu::Buffer indices;

  // The first call for a texture uploads it and builds its group; later calls return the kept one.
  // It also waits for the pipeline if that is still compiling.
  const wgpu::BindGroup& GroupOf(PaintedTexture& texture) const {
    if (texture.group) return texture.group;
    wgpu::BindGroupEntry entries[3];
    entries[0].binding = 0;
    entries[0].buffer = transform;
    entries[1].binding = 1;
    entries[1].sampler = sampler;
    entries[2].binding = 2;
    entries[2].textureView = CreateTexture(texture);
    wgpu::BindGroupDescriptor descriptor;
    descriptor.layout = pipeline.get().GetBindGroupLayout(0);
    descriptor.entryCount = 3;
    descriptor.entries = entries;
    // The texture holds the pixels from here on, and the group set below keeps later calls from
    // reading them again.
    texture.pixels = {};
    return texture.group = webgpu::g_device.CreateBindGroup(&descriptor);
  }
};

WebGpuPainter::WebGpuPainter() : objects_(std::make_unique<Objects>()) {
  wgpu::SamplerDescriptor sampler;
  sampler.minFilter = wgpu::FilterMode::Linear;
  sampler.magFilter = wgpu::FilterMode::Linear;
  objects_->sampler = webgpu::g_device.CreateSampler(&sampler);
}

// Defined here because unique_ptr needs the complete Objects. If the pipeline is still compiling,
// this waits: the last future of a std::async task blocks until the task ends.
WebGpuPainter::~WebGpuPainter() = default;

void WebGpuPainter::Paint(const FrameDrawData& data, const wgpu::RenderPassEncoder& pass,
                          gfx::Size target) {
  // The size check also guards the divisions below.
  if (data.calls.empty() || data.size.x <= 0 || data.size.y <= 0) return;
  Upload(objects_->vertices, data.vertices.data(), data.vertices.size() * sizeof(ImDrawVert),
         wgpu::BufferUsage::Vertex);
  Upload(objects_->indices, data.indices.data(), data.indices.size() * sizeof(ImDrawIdx),
         wgpu::BufferUsage::Index);
  // Maps points to clip space, with y turned over because ImGui counts downwards. For 800 x 600
  // points at origin 0, the scale is (0.0025, -0.0033) and the offset (-1, 1), so the point (400,
  // 300) lands at (0, 0).
  const Transform transform{
      {2 / data.size.x, -2 / data.size.y},
      {-1 - 2 * data.origin.x / data.size.x, 1 + 2 * data.origin.y / data.size.y}};
  webgpu::g_queue.WriteBuffer(objects_->transform, 0, &transform, sizeof(transform));

  const f32 width = static_cast<f32>(target.width);
  const f32 height = static_cast<f32>(target.height);
  const ImVec2 scale(width / data.size.x, height / data.size.y);  // pixels per point
  pass.PushDebugGroup("Ochre: Dear Imgui");
  pass.SetPipeline(objects_->pipeline.get());
  pass.SetViewport(0, 0, width, height, 0, 1);
  pass.SetVertexBuffer(0, objects_->vertices);
  pass.SetIndexBuffer(objects_->indices, sizeof(ImDrawIdx) == 2 ? wgpu::IndexFormat::Uint16
                                                                : wgpu::IndexFormat::Uint32);
  for (const DrawCall& call : data.calls) {
    // Clip rectangles are in ImGui's points. They are moved to the origin, scaled to pixels and
    // clamped, since WebGPU rejects a scissor that reaches outside the attachment.
    const f32 left = std::clamp((call.clip.x - data.origin.x) * scale.x, 0.0f, width);
    const f32 top = std::clamp((call.clip.y - data.origin.y) * scale.y, 0.0f, height);
    const f32 right = std::clamp((call.clip.z - data.origin.x) * scale.x, 0.0f, width);
    const f32 bottom = std::clamp((call.clip.w - data.origin.y) * scale.y, 0.0f, height);
    if (right <= left || bottom <= top) continue;
    const u32 x = static_cast<u32>(left);
    const u32 y = static_cast<u32>(top);
    // Both edges are cut to whole pixels before subtracting: 10.6 to 20.4 gives x 10 and width 10.
    // Rectangles that share an edge thus neither overlap nor leave a gap.
    pass.SetScissorRect(x, y, static_cast<u32>(right) - x, static_cast<u32>(bottom) - y);
    pass.SetBindGroup(0, objects_->GroupOf(*call.texture));
    pass.DrawIndexed(call.indexCount, 1, call.firstIndex, call.baseVertex);
  }
  pass.PopDebugGroup();
}

}  // namespace ochre::imgui
