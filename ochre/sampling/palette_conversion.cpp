/*
 * Records GPU passes that replace each index in a texture with its colour from a palette row. Each
 * way of storing an index has its own pipeline, built by initialize from a table of shader
 * fragments. A request picks its pipeline by variant number, so initialize must come before run,
 * and shutdown releases the pipelines. The bindings are made anew for each pass from the views in
 * the request.
 */
#include "ochre/sampling/palette_conversion.h"

#include <array>

#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "ochre/texture/conversion_pass.h"

namespace ochre::gfx::tex_palette_conv {
namespace {

constexpr Module Log{"ochre::gfx::tex_palette_conv"};

// The layout is kept beside the pipeline because every pass needs it again to bind its textures.
struct PipelineInfo {
  ConversionPipeline pipeline;
  wgpu::BindGroupLayout bindGroupLayout;
};

struct VariantShader {
  const char* label;
  const char* texel;  // WGSL type of a source channel
  const char* index;  // WGSL expression over the red channel
  wgpu::TextureSampleType sampleType;
};
constexpr std::array<VariantShader, 3> kVariants{{
    {"TexPaletteConv Direct", "i32", "red", wgpu::TextureSampleType::Sint},
    {"TexPaletteConv FromFloat8", "f32", "i32(red * 255.0)",
     wgpu::TextureSampleType::UnfilterableFloat},
    {"TexPaletteConv FromFloat4", "f32", "i32(red * 15.0)",
     wgpu::TextureSampleType::UnfilterableFloat},
}};

// Constant between initialize and shutdown.
std::array<PipelineInfo, kVariants.size()> g_pipelines;

PipelineInfo create_pipeline(const VariantShader& variant) {
  // Doubled braces come out as single ones; the three open places take the vertex stage, the texel
  // type and the index expression, in that order. With source and target both 640 wide, pixel 10
  // has u = 10.5 / 640, which scales back to 10.5 and floors to texel 10.
  const std::string source = fmt::format(R"({}
@group(0) @binding(0) var indices: texture_2d<{}>;
@group(0) @binding(1) var palette: texture_2d<f32>;

@fragment
fn fs_main(in: VertexOutput) -> @location(0) vec4f {{
  let texel = vec2i(floor(in.uv * vec2f(textureDimensions(indices))));
  let red = textureLoad(indices, texel, 0).r;
  return textureLoad(palette, vec2i({}, 0), 0);
}}
)",
                                         full_target_vertex_stage(), variant.texel, variant.index);

  std::array<wgpu::BindGroupLayoutEntry, 2> entries;
  for (u32 i = 0; i < entries.size(); ++i) {
    // Binding 0 is the index texture and 1 the palette, as the shader declares and run binds them.
    entries[i].binding = i;
    entries[i].visibility = wgpu::ShaderStage::Fragment;
    entries[i].texture.viewDimension = wgpu::TextureViewDimension::e2D;
  }
  // Has to agree with the texel type in the shader, Sint with i32 and a float type with f32, or
  // the pipeline fails validation.
  entries[0].texture.sampleType = variant.sampleType;
  entries[1].texture.sampleType = wgpu::TextureSampleType::Float;
  // A named local, since the descriptor only points to the text and it must live until the layout
  // is created.
  const std::string label = fmt::format("{} Bind Group Layout", variant.label);
  const wgpu::BindGroupLayoutDescriptor descriptor{
      .label = std::string_view(label), .entryCount = entries.size(), .entries = entries.data()};
  const wgpu::BindGroupLayout layout = webgpu::g_device.CreateBindGroupLayout(&descriptor);
  return {
      create_conversion_pipeline(variant.label, source, layout, wgpu::TextureFormat::RGBA8Unorm),
      layout};
}

}  // namespace

void initialize() {
  for (u32 i = 0; i < kVariants.size(); ++i) g_pipelines[i] = create_pipeline(kVariants[i]);
}

void prepare() {
  // Blocks until each pipeline is ready, so that the first pass does not have to wait.
  for (const PipelineInfo& info : g_pipelines) info.pipeline.wait();
}

void shutdown() { g_pipelines = {}; }

void run(const wgpu::CommandEncoder& encoder, const ConvRequest& request) {
  // The request carries a plain number rather than the enum, so it is checked before it indexes
  // the array.
  if (request.variant >= g_pipelines.size()) {
    Log.fatal("invalid palette conv variant {}", request.variant);
  }
  const PipelineInfo& info = g_pipelines[request.variant];
  const std::array<wgpu::BindGroupEntry, 2> bindings{{
      {.binding = 0, .textureView = request.source->view},
      {.binding = 1, .textureView = request.palette->view},
  }};
  encode_conversion(encoder, "TexPaletteConv Pass", info.pipeline, info.bindGroupLayout, bindings,
                    request.target->attachmentView);
}

}  // namespace ochre::gfx::tex_palette_conv
