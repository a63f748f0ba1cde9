/*
 * Builds the pipelines of the game's draws and owns the layout they share. initialize has to run
 * before the first create_pipeline, which depends on that layout and on g_blendsTwoColors.
 * create_pipeline derives the shader key from the pipeline key, fetches the module, joins it with
 * the fixed-function state in build_pipeline and reports how long each half took.
 */
#include "ochre/pipeline/gx_pipeline.h"

#include <chrono>

#include "ochre/device/device.h"
#include "ochre/pipeline/blend_state.h"
#include "ochre/pipeline/compile_statistics.h"
#include "ochre/pipeline/shader_modules.h"
#include "ochre/pipeline/texture_group.h"
#include "ochre/staging/gpu_objects.h"
#include "ochre/state/gx_state.h"

namespace ochre::gx {
namespace {

wgpu::PipelineLayout sPipelineLayout;

wgpu::PipelineLayout CreatePipelineLayout() {
  // The position is the group number: 0 static, 1 uniform, 2 textures. The draw encoder binds its
  // textures to group 2 accordingly.
  const wgpu::BindGroupLayout layouts[] = {gfx::g_staticBindGroupLayout,
                                           gfx::g_uniformBindGroupLayout, TextureGroupLayout()};
  wgpu::PipelineLayoutDescriptor descriptor;
  descriptor.label = "GX Pipeline Layout";
  descriptor.bindGroupLayoutCount = std::size(layouts);
  descriptor.bindGroupLayouts = layouts;
  return webgpu::g_device.CreatePipelineLayout(&descriptor);
}

wgpu::ColorWriteMask WriteMask(const PipelineConfig& config) {
  using Mask = wgpu::ColorWriteMask;
  return (config.colorUpdate ? Mask::Red | Mask::Green | Mask::Blue : Mask::None) |
         (config.alphaUpdate ? Mask::Alpha : Mask::None);
}

wgpu::RenderPipeline build_pipeline(const PipelineConfig& config, const wgpu::ShaderModule& module,
                                    const char* label) {
  wgpu::DepthStencilState depth;
  depth.format = webgpu::g_graphicsConfig.depthFormat;
  // The console leaves the depth alone where it doesn't compare.
  depth.depthWriteEnabled = config.depthCompare && config.depthUpdate;
  depth.depthCompare = ToDepthCompare(config);

  const wgpu::BlendState blend = ToBlendState(config);
  wgpu::ColorTargetState target;
  target.format = webgpu::g_graphicsConfig.surfaceConfiguration.format;
  // Descriptors hold bare pointers, so blend, target, fragment and depth must all live until
  // CreateRenderPipeline returns.
  target.blend = &blend;
  target.writeMask = WriteMask(config);

  wgpu::FragmentState fragment;
  fragment.module = module;
  fragment.entryPoint = "fs_main";
  fragment.targetCount = 1;
  fragment.targets = &target;

  wgpu::RenderPipelineDescriptor descriptor;
  descriptor.label = label;
  descriptor.layout = sPipelineLayout;
  descriptor.vertex.module = module;
  descriptor.vertex.entryPoint = "vs_main";
  descriptor.primitive.topology = wgpu::PrimitiveTopology::TriangleList;
  descriptor.primitive.frontFace = wgpu::FrontFace::CW;
  descriptor.primitive.cullMode = ToCullMode(config.cullMode);
  descriptor.depthStencil = &depth;
  // WebGPU requires the same sample count as in the pass that uses the pipeline.
  descriptor.multisample.count = config.msaaSamples;
  descriptor.fragment = &fragment;
  return webgpu::g_device.CreateRenderPipeline(&descriptor);
}

}  // namespace

void initialize() {
  // Without this feature the device rejects Src1 factors, so NeedsSecondColor has to know before
  // any pipeline is made.
  g_blendsTwoColors = webgpu::g_device.HasFeature(wgpu::FeatureName::DualSourceBlending);
  // Comes before CreatePipelineLayout, which asks for the layout of the texture group.
  CreateTextureGroupObjects();
  sPipelineLayout = CreatePipelineLayout();
}

void shutdown() {
  DestroyTextureGroupObjects();
  clear_shader_module_cache();
  sPipelineLayout = nullptr;
  g_gxState.tluts = {};
  GXTexObj_ unbound{};
  // An unbound slot is not a zeroed one: it is told by these two fields, and each slot gets a
  // copy.
  unbound.image0 = ~0u;
  unbound.format = kFormatFromImage0;
  g_gxState.loadedTexObjs.fill(unbound);
}

wgpu::RenderPipeline create_pipeline(const PipelineConfig& config) {
  using Clock = std::chrono::steady_clock;
  const auto micros = [](Clock::duration time) {
    return static_cast<u64>(std::chrono::duration_cast<std::chrono::microseconds>(time).count());
  };
  const Clock::time_point start = Clock::now();
  // A copy, because the flag belongs to the shader's key only. The pipeline's key stays as it was
  // given, and the variants with and without a second colour are looked up as different shaders.
  ShaderConfig shader = config.shaderConfig;
  if (NeedsSecondColor(config)) shader.flags |= kShaderSecondColor;
  const SharedModule shared = find_shader_module(shader);
  const Clock::time_point built = Clock::now();
  wgpu::RenderPipeline pipeline = build_pipeline(config, shared.module, "GX Pipeline");
  // The module time includes the lookup, so it is not zero for a module that already existed;
  // shared.created tells the two cases apart.
  ReportCompile(config, {micros(built - start), micros(Clock::now() - built), shared.created});
  return pipeline;
}

}  // namespace ochre::gx
