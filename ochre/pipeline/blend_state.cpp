/*
 * Translates the console's depth, cull and blend settings into the enums that a WebGPU pipeline
 * descriptor takes. ToBlendState works out the colour first, because AlphaBlend reuses it outside
 * GX_BM_BLEND, and moves the colour factors to the second colour only afterwards, so that the
 * alpha keeps the plain ones. Factors pass through EffectiveFactor before they index the tables.
 * The results depend on the key alone, except that the second colour also needs g_blendsTwoColors,
 * which must be set before the first pipeline is built.
 */
#include "ochre/pipeline/blend_state.h"

#include "ochre/state/key_queries.h"

namespace ochre::gx {
namespace {

using Factor = wgpu::BlendFactor;
using Operation = wgpu::BlendOperation;

// Values 2 and 3 name the other side's colour, so source and destination differ.
constexpr Factor kSourceColor[] = {Factor::Zero,     Factor::One,
                                   Factor::Dst,      Factor::OneMinusDst,
                                   Factor::SrcAlpha, Factor::OneMinusSrcAlpha,
                                   Factor::DstAlpha, Factor::OneMinusDstAlpha};
constexpr Factor kTargetColor[] = {Factor::Zero,     Factor::One,
                                   Factor::Src,      Factor::OneMinusSrc,
                                   Factor::SrcAlpha, Factor::OneMinusSrcAlpha,
                                   Factor::DstAlpha, Factor::OneMinusDstAlpha};
// An alpha component has no colour to read, so the colour values 2 and 3 become the alpha of the
// same side: here they equal entries 6 and 7, in kTargetAlpha entries 4 and 5.
constexpr Factor kSourceAlpha[] = {Factor::Zero,     Factor::One,
                                   Factor::DstAlpha, Factor::OneMinusDstAlpha,
                                   Factor::SrcAlpha, Factor::OneMinusSrcAlpha,
                                   Factor::DstAlpha, Factor::OneMinusDstAlpha};
constexpr Factor kTargetAlpha[] = {Factor::Zero,     Factor::One,
                                   Factor::SrcAlpha, Factor::OneMinusSrcAlpha,
                                   Factor::SrcAlpha, Factor::OneMinusSrcAlpha,
                                   Factor::DstAlpha, Factor::OneMinusDstAlpha};

constexpr wgpu::BlendComponent Blend(Operation operation, Factor source, Factor target) {
  return {.operation = operation, .srcFactor = source, .dstFactor = target};
}
constexpr wgpu::BlendComponent kReplace = Blend(Operation::Add, Factor::One, Factor::Zero);

// Without stored alpha the console reads 1.
u32 EffectiveFactor(const PipelineConfig& config, u32 factor) {
  // This is also the bounds check of the four tables: GX_BL_INVDSTALPHA is 7, their last index.
  if (factor > GX_BL_INVDSTALPHA) Log.fatal("invalid blend factor {}", factor);
  if (config.pixelFormat == GX_PF_RGBA6_Z24) return factor;
  // With a stored alpha of 1, the factor alpha is 1 and the factor 1 - alpha is 0.
  if (factor == GX_BL_DSTALPHA) return GX_BL_ONE;
  return factor == GX_BL_INVDSTALPHA ? u32{GX_BL_ZERO} : factor;
}

// GPUs blend floats and have no bit operations: these four come close, the rest replaces.
wgpu::BlendComponent LogicOperation(u32 operation) {
  switch (operation) {
    case GX_LO_CLEAR: return Blend(Operation::Add, Factor::Zero, Factor::Zero);
    // Exact where a channel is 0 or 1: source 1 clears the target, source 0 keeps it.
    case GX_LO_INVAND: return Blend(Operation::Add, Factor::Zero, Factor::OneMinusSrc);
    case GX_LO_NOOP: return Blend(Operation::Add, Factor::Zero, Factor::One);
    // Max equals OR for channels of 0 and 1, but 0x0F with 0xF0 gives 0xF0 instead of 0xFF. WebGPU
    // accepts Max only with both factors One.
    case GX_LO_OR: return Blend(Operation::Max, Factor::One, Factor::One);
    default: return kReplace;
  }
}

wgpu::BlendComponent ColorBlend(const PipelineConfig& config) {
  switch (config.blendMode) {
    case GX_BM_NONE: return kReplace;
    case GX_BM_BLEND:
      return Blend(Operation::Add, kSourceColor[EffectiveFactor(config, config.blendFacSrc)],
                   kTargetColor[EffectiveFactor(config, config.blendFacDst)]);
    case GX_BM_LOGIC: return LogicOperation(config.blendOp);
    // Target minus source, so 0.75 in the target and 0.25 from the shader leave 0.5. The key's
    // factors play no part.
    case GX_BM_SUBTRACT: return Blend(Operation::ReverseSubtract, Factor::One, Factor::One);
    default: Log.fatal("unsupported blend mode {}", config.blendMode);
  }
}

// The computed alpha arrives as the second colour's.
Factor FromSecondColor(Factor factor) {
  if (factor == Factor::SrcAlpha) return Factor::Src1Alpha;
  return factor == Factor::OneMinusSrcAlpha ? Factor::OneMinusSrc1Alpha : factor;
}

wgpu::BlendComponent AlphaBlend(const PipelineConfig& config, const wgpu::BlendComponent& color) {
  if (config.shaderConfig.dstAlpha != -1) return kReplace;  // the shader wrote it
  // The constant's alpha is set per draw by render() in draw_encoder.cpp, so draws with different
  // values can share a pipeline.
  if (config.dstAlpha != -1) return Blend(Operation::Add, Factor::Constant, Factor::Zero);
  // The other modes use no factor table, so their colour component suits alpha as well.
  if (config.blendMode != GX_BM_BLEND) return color;
  return Blend(Operation::Add, kSourceAlpha[EffectiveFactor(config, config.blendFacSrc)],
               kTargetAlpha[EffectiveFactor(config, config.blendFacDst)]);
}

}  // namespace

wgpu::CompareFunction ToDepthCompare(const PipelineConfig& config) {
  using Compare = wgpu::CompareFunction;
  // Turned around, because the target holds 1 - depth.
  constexpr Compare kReversed[] = {Compare::Never,        Compare::Greater, Compare::Equal,
                                   Compare::GreaterEqual, Compare::Less,    Compare::NotEqual,
                                   Compare::LessEqual,    Compare::Always};
  // Returns before depthFunc is checked, so a key that doesn't compare may hold any value there.
  if (!config.depthCompare) return Compare::Always;
  if (config.depthFunc > GX_ALWAYS) Log.fatal("invalid depth fn {}", config.depthFunc);
  // GX_LEQUAL becomes GreaterEqual: depth 0.1 over 0.2 is held as 0.9 over 0.8, and 0.9 >= 0.8
  // passes.
  return kReversed[config.depthFunc];
}

// Back and front keep their meaning because build_pipeline declares clockwise triangles to be
// front faces.
wgpu::CullMode ToCullMode(u32 cullMode) {
  switch (cullMode) {
    case GX_CULL_NONE: return wgpu::CullMode::None;
    case GX_CULL_BACK: return wgpu::CullMode::Back;
    case GX_CULL_FRONT:
    case GX_CULL_ALL: return wgpu::CullMode::Front;  // such triangles are never recorded
    default: Log.fatal("unsupported cull mode {}", cullMode);
  }
}

// create_pipeline asks this too, to request a shader with a second colour. Both must get the same
// answer, as Src1 factors are invalid without that output.
bool NeedsSecondColor(const PipelineConfig& config) {
  return g_blendsTwoColors && config.dstAlpha != -1 && config.shaderConfig.dstAlpha == -1;
}

wgpu::BlendState ToBlendState(const PipelineConfig& config) {
  wgpu::BlendComponent color = ColorBlend(config);
  const wgpu::BlendComponent alpha = AlphaBlend(config, color);
  if (NeedsSecondColor(config)) {
    color.srcFactor = FromSecondColor(color.srcFactor);
    color.dstFactor = FromSecondColor(color.dstFactor);
  }
  return {.color = color, .alpha = alpha};
}

}  // namespace ochre::gx
