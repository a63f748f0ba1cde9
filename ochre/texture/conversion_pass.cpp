/*
 * Builds and records render passes that write a whole target from a fragment shader. The caller
 * joins the text of full_target_vertex_stage with its own fragment stage and passes it to
 * create_conversion_pipeline, which puts off compiling. encode_conversion then binds the inputs as
 * group 0 and draws one triangle, waiting for the pipeline if necessary.
 */
#include "ochre/texture/conversion_pass.h"

#include <fmt/format.h>

#include <utility>

#include "ochre/device/device.h"

namespace ochre::gfx {
namespace {

// Both stages come from one module, so the source must define vs_main and fs_main. The only bind
// group layout becomes group 0, which encode_conversion fills.
wgpu::RenderPipeline Compile(std::string_view label, std::string_view source,
                             const wgpu::BindGroupLayout& layout, wgpu::TextureFormat output) {
  wgpu::ShaderSourceWGSL wgsl;
  wgsl.code = source;
  const wgpu::ShaderModuleDescriptor moduleDescriptor{.nextInChain = &wgsl, .label = label};
  const wgpu::ShaderModule module = webgpu::g_device.CreateShaderModule(&moduleDescriptor);
  const wgpu::PipelineLayoutDescriptor layoutDescriptor{.bindGroupLayoutCount = 1,
                                                        .bindGroupLayouts = &layout};
  const wgpu::ColorTargetState target{.format = output, .writeMask = wgpu::ColorWriteMask::All};
  const wgpu::FragmentState fragment{
      .module = module, .entryPoint = "fs_main", .targetCount = 1, .targets = &target};
  const wgpu::RenderPipelineDescriptor descriptor{
      .label = label,
      .layout = webgpu::g_device.CreatePipelineLayout(&layoutDescriptor),
      .vertex = {.module = module, .entryPoint = "vs_main"},
      .primitive = {.topology = wgpu::PrimitiveTopology::TriangleList},
      .fragment = &fragment,
  };
  return webgpu::g_device.CreateRenderPipeline(&descriptor);
}

}  // namespace

// The triangle reaches twice the target's width and height, and clipping leaves exactly the
// target. The corner at position (1, -1) thus gets uv (1, 1), halfway along the long side. Doubled
// braces come out of fmt as single ones; the lone pair receives the coordinate expression.
std::string full_target_vertex_stage(std::string_view coordinate) {
  return fmt::format(R"(
struct VertexOutput {{
  @builtin(position) position: vec4f,
  @location(0) uv: vec2f,
}};

@vertex
fn vs_main(@builtin(vertex_index) index: u32) -> VertexOutput {{
  var positions = array(vec2f(-1, 1), vec2f(-1, -3), vec2f(3, 1));
  var coordinates = array(vec2f(0, 0), vec2f(0, 2), vec2f(2, 0));
  let uv = coordinates[index];
  return VertexOutput(vec4f(positions[index], 0, 1), {});
}}
)",
                     coordinate);
}

ConversionPipeline create_conversion_pipeline(std::string label, std::string source,
                                              wgpu::BindGroupLayout layout,
                                              wgpu::TextureFormat output) {
  // The closure owns its strings, as Compile may run long after the caller's have gone.
  return std::async(
             std::launch::deferred,
             [label = std::move(label), source = std::move(source), layout = std::move(layout),
              output] { return Compile(label, source, layout, output); })
      .share();
}

void encode_conversion(const wgpu::CommandEncoder& encoder, std::string_view label,
                       const ConversionPipeline& pipeline, const wgpu::BindGroupLayout& layout,
                       std::span<const wgpu::BindGroupEntry> bindings,
                       const wgpu::TextureView& target) {
  const wgpu::BindGroupDescriptor groupDescriptor{
      .label = label, .layout = layout, .entryCount = bindings.size(), .entries = bindings.data()};
  const wgpu::BindGroup group = webgpu::g_device.CreateBindGroup(&groupDescriptor);
  const wgpu::RenderPassColorAttachment attachment{.view = target,
                                                   .loadOp = wgpu::LoadOp::Clear,
                                                   .storeOp = wgpu::StoreOp::Store,
                                                   .clearValue = {0, 0, 0, 0}};
  const wgpu::RenderPassDescriptor descriptor{
      .label = label, .colorAttachmentCount = 1, .colorAttachments = &attachment};
  const wgpu::RenderPassEncoder pass = encoder.BeginRenderPass(&descriptor);
  // The first use compiles on this thread, unless someone has waited for the pipeline earlier.
  pass.SetPipeline(pipeline.get());
  pass.SetBindGroup(0, group);
  // The vertex stage derives its three positions from the vertex index, so no buffer is bound.
  pass.Draw(3);
  pass.End();
}

}  // namespace ochre::gfx
