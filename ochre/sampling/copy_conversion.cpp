/*
 * Draws a copy source into a texture in the form that the game asked for. The shaders are put
 * together from a shared uniform, a sampling part for colour or depth, and an output expression
 * from kCopyFormats. initialize builds the pipelines; run then picks one by the game's format,
 * while blit picks by the target's and writes the sampled colour as it is. Both end in Execute,
 * which binds colour and depth sources by different layouts. Outside initialize and shutdown there
 * are no pipelines, and a request is a fatal error.
 */
#include "ochre/sampling/copy_conversion.h"

#include <array>
#include <map>
#include <string>

#include "ochre/core/log.h"
#include "ochre/device/device.h"
#include "ochre/staging/staging.h"
#include "ochre/texture/conversion_pass.h"
#include "ochre/texture/copy_formats.h"
#include "ochre/texture/texture_factory.h"

namespace ochre::gfx::tex_copy_conv {
namespace {

constexpr Module Log{"ochre::gfx::tex_copy_conv"};

// Must match UVTransform in C++, 48 bytes: offset at 0, scale at 8, copy_filter at 16, flags at
// 32. copy_filter holds the weights of the row above, the row itself and the row below, and is off
// while w is 0. In flags, x makes a colour copy opaque, y is the distance between those rows, and
// z and w bound the rows that may be read, as fractions of the height.
constexpr const char* kUniform = R"(
struct UVTransform {
  offset: vec2f,
  scale: vec2f,
  copy_filter: vec4f,
  flags: vec4f,
};
)";

constexpr const char* kTransformedCoordinate = "uv * transform.scale + transform.offset";

// The filter's weights count in 64ths: with 16, 32 and 16, bytes of 100, 200 and 100 give 9600 /
// 64 = 150. Weights that add up to more than 64 brighten, hence the limit at 255. Alpha comes from
// the middle row alone. quantize4 cuts to 4 bits: 0.5 becomes 8/15.
constexpr const char* kColorSampling = R"(
@group(0) @binding(0) var source_sampler: sampler;
@group(0) @binding(1) var source: texture_2d<f32>;
@group(0) @binding(2) var<uniform> transform: UVTransform;

// Luma of the studio range: white is 235.
fn intensity(rgb: vec3f) -> f32 {
  return dot(rgb, vec3f(0.257, 0.504, 0.098)) + 16.0 / 255.0;
}

fn quantize4(value: f32) -> f32 {
  return floor(value * 16.0) / 15.0;
}

fn source_at(uv: vec2f) -> vec4f {
  let row = clamp(uv.y, transform.flags.z, transform.flags.w);
  return textureSampleLevel(source, source_sampler, vec2f(uv.x, row), 0);
}

fn bytes(color: vec4f) -> vec3f {
  return floor(color.rgb * 255.0 + 0.5);
}

fn sample_copy(uv: vec2f) -> vec4f {
  var color = source_at(uv);
  if (transform.copy_filter.w != 0) {
    let rows = vec2f(0, max(transform.flags.y, 1.0) / f32(textureDimensions(source).y));
    let sum = bytes(source_at(uv - rows)) * transform.copy_filter.x + bytes(color) * transform.copy_filter.y +
              bytes(source_at(uv + rows)) * transform.copy_filter.z;
    color = vec4f(min(floor(sum / 64.0), vec3f(255)) / 255.0, color.a);
  }
  if (transform.flags.x != 0) {
    color.a = 1;
  }
  return color;
}
)";

// Texels are read by whole coordinates, without a sampler. A depth of 0.25 becomes 0.75 * 16777216
// = 0xC00000, so the bytes C0, 00 and 00; depth 0 gives 16777216 and is held to 0xFFFFFF. The
// filter treats the three bytes apart. With weights below 128 in all, nine bits suffice, as 255 *
// 127 >> 6 is 506; with 160, a byte of 255 gives 637, which wraps to 125.
constexpr const char* kDepthSampling = R"(
@group(0) @binding(0) var source: texture_depth_2d;
@group(0) @binding(1) var<uniform> transform: UVTransform;

// The game's 24-bit depth, high byte first. The GPU's depth is reversed: 1 is near.
fn depth_bytes(texel: vec2i) -> vec3u {
  let size = vec2i(textureDimensions(source));
  let height = f32(size.y);
  let row = clamp(texel.y, i32(floor(transform.flags.z * height)), i32(floor(transform.flags.w * height)));
  let depth = textureLoad(source, clamp(vec2i(texel.x, row), vec2i(0), size - 1), 0);
  // Always a whole number; adding a half to round would change the upper ones.
  let z = min(u32(clamp(1.0 - depth, 0.0, 1.0) * 16777216.0), 0xFFFFFFu);
  return vec3u(z >> 16, (z >> 8) & 0xFF, z & 0xFF);
}

fn sample_copy(uv: vec2f) -> vec4f {
  let texel = vec2i(floor(uv * vec2f(textureDimensions(source))));
  var color = depth_bytes(texel);
  if (transform.copy_filter.w != 0) {
    let rows = vec2i(0, max(i32(round(transform.flags.y)), 1));
    let weights = vec3u(transform.copy_filter.xyz);
    color = (depth_bytes(texel - rows) * weights.x + color * weights.y + depth_bytes(texel + rows) * weights.z) >> vec3u(6);
    // The console's accumulator has nine bits.
    if (weights.x + weights.y + weights.z >= 128) {
      color &= vec3u(0x1FF);
    }
    color = min(color, vec3u(255));
  }
  return vec4f(vec3f(color) / 255.0, 1);
}
)";

// Constant between initialize and shutdown.
struct Objects {
  std::map<u32, ConversionPipeline> conversions;            // by GXTexFmt
  std::map<wgpu::TextureFormat, ConversionPipeline> blits;  // by target format
  wgpu::BindGroupLayout colorLayout;
  wgpu::BindGroupLayout depthLayout;
  wgpu::Sampler nearest;
  wgpu::Sampler linear;
};
Objects g_objects;

std::string ShaderSource(const char* sampling, const char* output) {
  // Doubled braces come out of fmt as single ones. `sampling` must define sample_copy and bind
  // `transform`; `output` is a WGSL expression over the result `c`.
  return fmt::format(R"({}{}{}
@fragment
fn fs_main(in: VertexOutput) -> @location(0) vec4f {{
  let c = sample_copy(in.uv);
  return {};
}}
)",
                     kUniform, full_target_vertex_stage(kTransformedCoordinate), sampling, output);
}

// The vertex stage reads scale and offset, the fragment stage the filter and the flags.
constexpr wgpu::ShaderStage kBothStages = wgpu::ShaderStage::Vertex | wgpu::ShaderStage::Fragment;

wgpu::BindGroupLayout CreateLayout(const char* label,
                                   std::span<const wgpu::BindGroupLayoutEntry> entries) {
  const wgpu::BindGroupLayoutDescriptor descriptor{
      .label = label, .entryCount = entries.size(), .entries = entries.data()};
  return webgpu::g_device.CreateBindGroupLayout(&descriptor);
}

wgpu::Sampler CreateSampler(const char* label, wgpu::FilterMode filter) {
  // The address modes keep WebGPU's default, which repeats the edge texel outside the picture.
  const wgpu::SamplerDescriptor descriptor{
      .label = label, .magFilter = filter, .minFilter = filter};
  return webgpu::g_device.CreateSampler(&descriptor);
}

void Execute(const wgpu::CommandEncoder& encoder, const ConvRequest& request,
             const ConversionPipeline& pipeline) {
  const bool depth = is_depth_format(request.format);
  // Colour uses the three entries as 0, 1 and 2. Depth has no sampler: its source and uniform move
  // down to 0 and 1, and subspan drops the first entry, so request.linear has no effect.
  const std::array<wgpu::BindGroupEntry, 3> bindings{{
      {.binding = 0, .sampler = request.linear ? g_objects.linear : g_objects.nearest},
      {.binding = depth ? 0u : 1u, .textureView = request.source},
      {.binding = depth ? 1u : 2u,
       .buffer = g_uniformBuffer,
       .offset = request.uniform.offset,
       .size = sizeof(UVTransform)},
  }};
  encode_conversion(encoder, "TexCopyConv Pass", pipeline,
                    depth ? g_objects.depthLayout : g_objects.colorLayout,
                    std::span(bindings).subspan(depth ? 1 : 0), request.target->attachmentView);
}

}  // namespace

void initialize() {
  const wgpu::BindGroupLayoutEntry colorEntries[] = {
      {.binding = 0,
       .visibility = wgpu::ShaderStage::Fragment,
       .sampler = {.type = wgpu::SamplerBindingType::Filtering}},
      {.binding = 1,
       .visibility = wgpu::ShaderStage::Fragment,
       .texture = {.sampleType = wgpu::TextureSampleType::Float,
                   .viewDimension = wgpu::TextureViewDimension::e2D}},
      {.binding = 2,
       .visibility = kBothStages,
       .buffer = {.type = wgpu::BufferBindingType::Uniform}},
  };
  const wgpu::BindGroupLayoutEntry depthEntries[] = {
      {.binding = 0,
       .visibility = wgpu::ShaderStage::Fragment,
       .texture = {.sampleType = wgpu::TextureSampleType::Depth,
                   .viewDimension = wgpu::TextureViewDimension::e2D}},
      {.binding = 1,
       .visibility = kBothStages,
       .buffer = {.type = wgpu::BufferBindingType::Uniform}},
  };
  g_objects.colorLayout = CreateLayout("TexCopyConv Bind Group Layout", colorEntries);
  g_objects.depthLayout = CreateLayout("TexCopyConv Depth Bind Group Layout", depthEntries);
  for (const wgpu::TextureFormat format :
       {wgpu::TextureFormat::RGBA8Unorm, wgpu::TextureFormat::BGRA8Unorm}) {
    g_objects.blits[format] = create_conversion_pipeline(
        "TexCopyConv Blit", ShaderSource(kColorSampling, "c"), g_objects.colorLayout, format);
  }
  for (const CopyFormat& row : kCopyFormats) {
    // A format without an output expression gets no pipeline, and run ends in a fatal error for
    // it.
    if (row.texel == nullptr) continue;
    // Execute chooses the layout by is_depth_format, so this flag must agree with it for the
    // pipeline to fit its bind group.
    const bool depth = row.depth;
    const std::string label = fmt::format("TexCopyConv {}", row.label);
    g_objects.conversions[row.format] = create_conversion_pipeline(
        label, ShaderSource(depth ? kDepthSampling : kColorSampling, row.texel),
        depth ? g_objects.depthLayout : g_objects.colorLayout, host_format(row.format));
  }
  g_objects.nearest = CreateSampler("TexCopyConv Nearest Sampler", wgpu::FilterMode::Nearest);
  g_objects.linear = CreateSampler("TexCopyConv Linear Sampler", wgpu::FilterMode::Linear);
}

// Belongs after initialize: before it both maps are empty and nothing is waited for.
void prepare() {
  for (const auto& [format, blit] : g_objects.blits) blit.wait();
  for (const auto& [format, conversion] : g_objects.conversions) conversion.wait();
}

// Assigning an empty object lets go of pipelines, layouts and samplers together.
void shutdown() { g_objects = {}; }

void run(const wgpu::CommandEncoder& encoder, const ConvRequest& request) {
  // find and not [], which would add an empty pipeline for an unknown format. The use of the
  // result below relies on Log.fatal not returning.
  const auto pipeline = g_objects.conversions.find(request.format);
  if (pipeline == g_objects.conversions.end()) {
    Log.fatal("No copy conversion pipeline for format {}", static_cast<u32>(request.format));
  }
  Execute(encoder, request, pipeline->second);
}

void blit(const wgpu::CommandEncoder& encoder, const ConvRequest& request) {
  // request.format still decides the layout in Execute, and the blits are built with the colour
  // layout, so it must not be a depth format.
  const auto pipeline = g_objects.blits.find(request.target->format);
  if (pipeline == g_objects.blits.end()) {
    Log.fatal("Unsupported blit destination format {}", static_cast<u32>(request.target->format));
  }
  Execute(encoder, request, pipeline->second);
}

}  // namespace ochre::gfx::tex_copy_conv
