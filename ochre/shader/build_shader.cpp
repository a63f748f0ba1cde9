/*
 * Builds the WGSL module for one ShaderConfig. Each emitter appends to the fields of a shared
 * ShaderText, and build_shader_text then sets those pieces into one frame that holds the fixed
 * bindings and both entry points. The emitters' order matters, because later ones use variables
 * that earlier ones declare and they draw interpolator locations from one counter. build_shader
 * hashes the config for the label and the dump's file name, and compiles the text.
 */
#include "ochre/shader/build_shader.h"

#include <xxhash.h>

#include <cstdio>
#include <cstdlib>
#include <memory>

#include "ochre/device/device.h"
#include "ochre/shader/channel_lighting.h"
#include "ochre/shader/pixel_output.h"
#include "ochre/shader/shader_library.h"
#include "ochre/shader/tev_stages.h"
#include "ochre/shader/texture_sampling.h"
#include "ochre/shader/vertex_stage.h"
#include "ochre/state/key_queries.h"
#include "ochre/state/uniform_members.h"

namespace ochre::gx {
namespace {

// This is a fmt format string: doubled braces become single ones in the WGSL, and the single named
// ones are filled by build_shader_text. In the fragment stage, `inputs` stands before `fragment`,
// so the rasterised colours exist when the body reads them.
constexpr std::string_view kFrame = R"(
struct Uniform {{
    vtx_start: u32,
    current_pnmtx: u32,
    render_viewport_size: vec2f,
    logical_viewport_size: vec2f,
    pad: vec2u,
    // Twelve offsets: elements of uniform arrays lie 16 bytes apart.
    array_start: array<vec4u, 3>,{uniforms}
}};
@group(0) @binding(0)
var<storage, read> vbuf: array<u32>;
@group(0) @binding(1)
var<storage, read> abuf: array<u32>;
@group(1) @binding(0)
var<uniform> ubuf: Uniform;{bindings}
struct VertexOutput {{
    // The game draws the same geometry twice and expects equal depths. Without this a compiler may
    // contract the transform differently in each shader, and the second draw fails by one step.
    @invariant @builtin(position) pos: vec4f,{outputs}
}};
@vertex
fn vs_main(
    @builtin(vertex_index) vidx: u32{parameters}
) -> VertexOutput {{
    var out: VertexOutput;{vertex}
    return out;
}}
@fragment
fn fs_main(in: VertexOutput) -> {result} {{{inputs}{fragment}{end}
}}
)";

// For looking at the shaders of flat pictures, which are the first suspects when text is wrong.
void Dump(const ShaderConfig& config, u64 hash, const std::string& text) {
  const char* prefix = std::getenv("OXBARROW_GX_SHADER_DUMP");
  if (prefix == nullptr || (config.vtxSize != 24 && config.vtxSize != 20) ||
      config.numTevStages != 1)
    return;
  // The name pads the hash to 16 upper-case digits, while the module's label does not: 0xAB gives
  // 00000000000000AB here and "GX Shader ab" there.
  const std::string path = fmt::format("{}_{:016X}.wgsl", prefix, hash);
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "wb"),
                                                             std::fclose);
  if (file) std::fwrite(text.data(), 1, text.size(), file.get());
}

}  // namespace

// Hashes the raw bytes, padding included, so configs that are equal member by member share a hash
// only if their padding is equal too.
u64 shader_hash(const ShaderConfig& config) { return XXH3_64bits(&config, sizeof(config)); }

std::string build_shader_text(const ShaderConfig& config) {
  const ShaderInfo info = build_shader_info(config);
  ShaderText text;
  // The transform goes first, as lighting reads mv_pos and mv_nrm. Channels go before texture
  // coordinates, which may be made from a lit colour, and the pixel output goes last because it
  // works on the final `prev`.
  EmitVertexTransform(config, text);
  EmitTevRegisters(info, text);
  EmitChannels(config, info, text);
  EmitTexCoords(config, info, text);
  EmitTextureSamples(config, info, text);
  EmitTextureBindings(info, text);
  EmitTevStages(config, text);
  EmitPixelOutput(config, info, text);

  // WGSL wants enable directives ahead of every declaration, so the extensions open the module.
  std::string module = text.extensions;
  module += kShaderLibrary;
  module += text.structures;
  Append(module, fmt::runtime(kFrame), fmt::arg("uniforms", DeclareUniformMembers(info, config)),
         fmt::arg("bindings", text.bindings), fmt::arg("outputs", text.vertexOutputs),
         fmt::arg("parameters", text.vertexParameters), fmt::arg("vertex", text.vertexBody),
         fmt::arg("result", text.fragmentResult), fmt::arg("inputs", text.fragmentInputs),
         fmt::arg("fragment", text.fragmentBody), fmt::arg("end", text.fragmentReturn));
  return module;
}

wgpu::ShaderModule build_shader(const ShaderConfig& config) {
  const u64 hash = shader_hash(config);
  const std::string text = build_shader_text(config);
  Dump(config, hash, text);

  const std::string label = fmt::format("GX Shader {:x}", hash);
  // The source and the descriptor only point into `text` and `label`, so both strings must live
  // until CreateShaderModule has returned.
  wgpu::ShaderSourceWGSL source;
  source.code = std::string_view(text);
  wgpu::ShaderModuleDescriptor descriptor;
  descriptor.nextInChain = &source;
  descriptor.label = std::string_view(label);
  return webgpu::g_device.CreateShaderModule(&descriptor);
}

}  // namespace ochre::gx
