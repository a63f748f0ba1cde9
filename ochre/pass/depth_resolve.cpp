// Depth cannot be resolved by a render pass, and the copy passes read one sample: a full-target
// triangle writes sample 0 into a depth texture of its own.
#include "ochre/device/device.h"
#include "ochre/pass/encoding.h"

namespace ochre::gfx {
namespace {

// The three corners reach beyond the clip square, so one triangle covers it without a seam or a
// vertex buffer. Depth is loaded at the pixel's own coordinates, so source and target must have
// the same size.
constexpr const char* kShader = R"(
@group(0) @binding(0) var source: texture_depth_multisampled_2d;

var<private> positions: array<vec2<f32>, 3> = array(vec2(-1.0, 1.0), vec2(-1.0, -3.0), vec2(3.0, 1.0));

@vertex
fn vs_main(@builtin(vertex_index) index: u32) -> @builtin(position) vec4<f32> {
  return vec4(positions[index], 0.0, 1.0);
}

@fragment
fn fs_main(@builtin(position) position: vec4<f32>) -> @builtin(frag_depth) f32 {
  return textureLoad(source, vec2<i32>(position.xy), 0);
}
)";

// Encoding thread.
struct DepthResolve {
  wgpu::RenderPipeline pipeline;
  // One texture serves all resolves. A second call at the same size writes over the first result,
  // so commands that read it must be encoded before the next resolve.
  webgpu::TextureWithSampler target;
};
DepthResolve g_resolve;

wgpu::RenderPipeline CreatePipeline() {
  wgpu::ShaderSourceWGSL source;
  source.code = kShader;
  wgpu::ShaderModuleDescriptor moduleDescriptor;
  moduleDescriptor.nextInChain = &source;
  const wgpu::ShaderModule module = webgpu::g_device.CreateShaderModule(&moduleDescriptor);
  wgpu::FragmentState fragment;
  fragment.module = module;
  fragment.entryPoint = "fs_main";
  // No colour targets: the fragment stage writes nothing but frag_depth.
  fragment.targetCount = 0;
  wgpu::DepthStencilState depth;
  depth.format = webgpu::g_graphicsConfig.depthFormat;
  depth.depthWriteEnabled = true;
  // Every value has to be taken over whatever is there already. The test stays part of the
  // pipeline, but always passes.
  depth.depthCompare = wgpu::CompareFunction::Always;
  wgpu::RenderPipelineDescriptor descriptor;
  descriptor.label = "Depth resolve";
  descriptor.vertex.module = module;
  descriptor.vertex.entryPoint = "vs_main";
  descriptor.depthStencil = &depth;
  descriptor.fragment = &fragment;
  return webgpu::g_device.CreateRenderPipeline(&descriptor);
}

}  // namespace

// Records a render pass of its own, so no other pass may be open on the encoder. The view it
// returns has one sample and can be bound by shaders that expect texture_depth_2d.
wgpu::TextureView encode_depth_resolve(const wgpu::CommandEncoder& encoder,
                                       const PassTarget& target) {
  if (!g_resolve.pipeline) g_resolve.pipeline = CreatePipeline();
  // An empty target has size 0 x 0, so the first call creates the texture here too.
  if (Size{g_resolve.target.size.width, g_resolve.target.size.height} != target.size) {
    g_resolve.target = webgpu::create_depth_texture(target.size, 1);
  }
  wgpu::BindGroupEntry entry;
  entry.binding = 0;
  entry.textureView = target.depthView;
  wgpu::BindGroupDescriptor groupDescriptor;
  groupDescriptor.layout = g_resolve.pipeline.GetBindGroupLayout(0);
  groupDescriptor.entryCount = 1;
  groupDescriptor.entries = &entry;
  // Made anew each time, since the depth view may belong to a different target from one call to
  // the next.
  const wgpu::BindGroup group = webgpu::g_device.CreateBindGroup(&groupDescriptor);

  wgpu::RenderPassDepthStencilAttachment depth;
  depth.view = g_resolve.target.view;
  depth.depthLoadOp = wgpu::LoadOp::Clear;
  depth.depthStoreOp = wgpu::StoreOp::Store;
  // The triangle covers every pixel, so this value does not survive; clearing merely spares
  // loading the old contents.
  depth.depthClearValue = 0;
  wgpu::RenderPassDescriptor descriptor;
  descriptor.label = "Depth resolve pass";
  descriptor.colorAttachmentCount = 0;
  descriptor.depthStencilAttachment = &depth;
  const wgpu::RenderPassEncoder pass = encoder.BeginRenderPass(&descriptor);
  pass.SetPipeline(g_resolve.pipeline);
  pass.SetBindGroup(0, group);
  pass.Draw(3);
  pass.End();
  return g_resolve.target.view;
}

// Leaves the pipeline empty and the size zero, so a later resolve builds both again.
void destroy_depth_resolve() { g_resolve = {}; }

}  // namespace ochre::gfx
