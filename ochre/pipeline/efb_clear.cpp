/*
 * Clears by drawing one triangle over the whole target, so that write masks and the scissor apply.
 * create_pipeline fixes the masks and the sample count; render supplies colour, depth and
 * rectangle, so one pipeline serves all their values. Afterwards the pass keeps the viewport,
 * scissor, blend constant and uniform binding of the clear, and later draws that depend on them
 * must set their own.
 */
#include "ochre/pipeline/efb_clear.h"

#include <fmt/format.h>

#include <algorithm>

#include "ochre/device/device.h"
#include "ochre/pipeline/bind_pipeline.h"
#include "ochre/staging/gpu_objects.h"

namespace ochre::gfx::clear {
namespace {

// The colour comes from the blend constant, the depth from the uniform.
constexpr const char* kShader = R"(
struct ClearUniform {
  depth: f32,
};
@group(1) @binding(0) var<uniform> clear: ClearUniform;

struct FragmentOutput {
  @location(0) color: vec4<f32>,
  @builtin(frag_depth) depth: f32,
};

var<private> positions: array<vec2<f32>, 3> = array(vec2(-1.0, 1.0), vec2(-1.0, -3.0), vec2(3.0, 1.0));

@vertex
fn vs_main(@builtin(vertex_index) index: u32) -> @builtin(position) vec4<f32> {
  return vec4(positions[index], 0.0, 1.0);
}

@fragment
fn fs_main() -> FragmentOutput {
  return FragmentOutput(vec4(1.0), clear.depth);
}
)";

}  // namespace

wgpu::RenderPipeline create_pipeline(const PipelineConfig& config) {
  const wgpu::Device& device = webgpu::g_device;
  wgpu::ShaderSourceWGSL source;
  source.code = kShader;
  wgpu::ShaderModuleDescriptor moduleDescriptor;
  moduleDescriptor.nextInChain = &source;
  moduleDescriptor.label = "EFB Clear Module";
  const wgpu::ShaderModule module = device.CreateShaderModule(&moduleDescriptor);

  // The shader reads nothing from group 0, but its layout has to stand here to keep the uniform at
  // group 1, as the WGSL declares.
  const wgpu::BindGroupLayout groups[] = {g_staticBindGroupLayout, g_uniformBindGroupLayout};
  wgpu::PipelineLayoutDescriptor layout;
  layout.label = "EFB Clear Pipeline Layout";
  layout.bindGroupLayoutCount = 2;
  layout.bindGroupLayouts = groups;

  wgpu::BlendState blend;
  // The shader outputs 1 in every channel, so 1 * constant + target * 0 is just the clear colour.
  for (wgpu::BlendComponent* component : {&blend.color, &blend.alpha}) {
    component->operation = wgpu::BlendOperation::Add;
    component->srcFactor = wgpu::BlendFactor::Constant;
    component->dstFactor = wgpu::BlendFactor::Zero;
  }
  wgpu::ColorTargetState target;
  target.format = webgpu::g_graphicsConfig.surfaceConfiguration.format;
  target.blend = &blend;
  // With neither update the mask stays None, and a clear of depth alone leaves the colours as they
  // are.
  target.writeMask = wgpu::ColorWriteMask::None;
  if (config.colorUpdate) {
    target.writeMask =
        wgpu::ColorWriteMask::Red | wgpu::ColorWriteMask::Green | wgpu::ColorWriteMask::Blue;
  }
  if (config.alphaUpdate) target.writeMask = target.writeMask | wgpu::ColorWriteMask::Alpha;
  wgpu::FragmentState fragment;
  fragment.module = module;
  fragment.entryPoint = "fs_main";
  fragment.targetCount = 1;
  fragment.targets = &target;

  wgpu::DepthStencilState depth;
  depth.format = webgpu::g_graphicsConfig.depthFormat;
  depth.depthWriteEnabled = config.depthUpdate;
  // The old depth must not reject the new one. Whether it is stored is up to depthWriteEnabled
  // alone.
  depth.depthCompare = wgpu::CompareFunction::Always;

  const std::string label = fmt::format("EFB Clear Pipeline (color {}, alpha {}, depth {})",
                                        config.colorUpdate, config.alphaUpdate, config.depthUpdate);
  wgpu::RenderPipelineDescriptor descriptor;
  descriptor.label = label.c_str();
  descriptor.layout = device.CreatePipelineLayout(&layout);
  descriptor.vertex.module = module;
  descriptor.vertex.entryPoint = "vs_main";
  descriptor.depthStencil = &depth;
  descriptor.multisample.count = config.msaaSamples;
  descriptor.fragment = &fragment;
  return device.CreateRenderPipeline(&descriptor);
}

void render(const DrawData& draw, const wgpu::RenderPassEncoder& pass, Size target, u64& bound) {
  // Passing true makes a clear wait for its pipeline instead of being skipped for lack of time.
  if (!bind_pipeline(draw.pipeline, pass, bound, true)) return;
  bind_uniform(pass, draw.uniformRange.offset);
  pass.SetBlendConstant(&draw.clearColor);
  // The corners (-1, 1), (-1, -3) and (3, 1) enclose the whole clip square, so the triangle fills
  // this viewport and only the scissor limits it.
  pass.SetViewport(0, 0, static_cast<f32>(target.width), static_cast<f32>(target.height), 0, 1);
  s64 x0 = 0, y0 = 0, x1 = target.width, y1 = target.height;
  if (draw.useClipRect) {
    const ClipRect& rect = draw.clipRect;
    // WebGPU rejects a scissor that reaches beyond the target, and the sum is taken in 64 bits so
    // that it can't overflow. In a target 640 wide, x 600 and width 100 give x1 = 640, which
    // leaves 40 columns.
    x1 = std::clamp<s64>(s64{rect.x} + rect.width, 0, target.width);
    y1 = std::clamp<s64>(s64{rect.y} + rect.height, 0, target.height);
    x0 = std::clamp<s64>(rect.x, 0, target.width);
    y0 = std::clamp<s64>(rect.y, 0, target.height);
    // A rectangle beside the target collapses: x 700 and width 50 clamp to 640 at both ends.
    if (x1 <= x0 || y1 <= y0) return;
  }
  pass.SetScissorRect(static_cast<u32>(x0), static_cast<u32>(y0), static_cast<u32>(x1 - x0),
                      static_cast<u32>(y1 - y0));
  pass.Draw(3);
}

}  // namespace ochre::gfx::clear
