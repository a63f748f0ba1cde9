/*
 * Turns the current graphics state into the key that describes a pipeline and its shaders.
 * populate_pipeline_config has FillShaderConfig gather what shapes the shaders, then adds the
 * blend, depth and cull state. Settings without effect are left at defaults on the way, so that
 * draws differing only in those get equal keys. The config passed in must be freshly constructed:
 * flags are only ORed in, and records beyond the active counts are not cleared.
 */
#include "ochre/state/pipeline_config.h"

#include <algorithm>
#include <bit>
#include <set>

#include "ochre/core/log.h"
#include "ochre/core/render_target.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/vertex_size.h"

namespace ochre::gx {
namespace {

constexpr Module Log{"ochre::gx"};

// Adds the attribute to a vertex that is `offset` bytes long so far.
AttrConfig DescribeAttr(GXAttr attr, GXVtxFmt format, u32& offset) {
  const GXAttrType type = g_gxState.vtxDesc[attr];
  // An absent attribute takes no room, so `offset` stays as it is.
  if (type == GX_NONE) return {};
  const VtxAttrFmt& fmt = g_gxState.vtxFmts[format][attr];
  AttrConfig config{
      .type = u8(type),
      .cnt = comp_cnt_count(attr, fmt.cnt),
      .compType = u8(fmt.type),
      .offset = u8(offset),
      .stride = 0,
      .frac = fmt.frac,
      .littleEndian = 0,
      .indexCount = u8(attr == GX_VA_NRM && fmt.cnt == GX_NRM_NBT3 ? 3 : 1),
  };
  // Direct data lies in the vertex itself. Its array's stride and byte order stay out of the key,
  // where they would only split equal shaders.
  if (type != GX_DIRECT) {
    config.stride = g_gxState.arrays[attr].stride;
    config.littleEndian = g_gxState.arrays[attr].littleEndian;
  }
  offset += attr_size_in_vertex(attr, type, fmt.cnt, fmt.type);
  return config;
}

// The result goes into the low two bits of the shader flags. Anything but 0 also turns culling
// off, because the quads made from lines and points have no facing that the game chose.
u8 PrimitiveClass(GXPrimitive primitive) {
  switch (primitive) {
    case GX_LINES: return 1;
    case GX_LINESTRIP: return 2;
    case GX_POINTS: return 3;
    default: return 0;
  }
}

// The logic operations that replace the picture leave nothing to fog when a depth texture is on.
bool FogIsMasked(const GXState& state) {
  // The last two terms repeat the condition under which FillShaderConfig sets zTex, so change both
  // together.
  return state.blendMode == GX_BM_LOGIC && state.blendOp != GX_LO_OR && !state.zCompLoc &&
         state.zTexOp != GX_ZT_DISABLE;
}

void FillShaderConfig(ShaderConfig& shader, GXPrimitive primitive, GXVtxFmt format) {
  const GXState& state = g_gxState;
  shader.fogType = FogIsMasked(state) ? u8{GX_FOG_NONE} : u8(state.fog.type);
  // Tests the masked fog type, not the state's, so fog that was dropped leaves no range flag
  // behind.
  if (shader.fogType != GX_FOG_NONE && (state.fogRange[0] >> 10 & 1))
    shader.flags |= kShaderFogRange;

  u32 offset = 0;
  // Attributes lie in the vertex in the order of their ids, and each offset is the sum of the
  // sizes before it.
  for (u32 i = GX_VA_PNMTXIDX; i <= GX_VA_TEX7; ++i) {
    shader.attrs[i] = DescribeAttr(GXAttr{i}, format, offset);
  }
  shader.vtxSize = u8(offset);
  shader.flags |= PrimitiveClass(primitive);
  if (state.dualTexReg & 1) shader.flags |= kShaderDualTex;

  // The registers can ask for more generators and indirect stages than exist.
  const u32 texGens = std::min<u32>(state.numTexGens, kMaxTexGens);
  const u32 indStages = std::min<u32>(state.numIndStages, kMaxIndStages);
  const u32 tevStages = std::min<u32>(state.numTevStages, kMaxTevStages);

  shader.tevSwapTable = state.tevSwapTable;
  std::copy_n(state.tevStages.begin(), tevStages, shader.tevStages.begin());
  shader.numTevStages = tevStages;
  // Draws that differ only in their constant selection share a shader. This has to follow the copy
  // above, which would bring the selections back.
  for (TevStage& stage : shader.tevStages) stage.kcSel = stage.kaSel = kKonstFromUniform;
  if (state.zTexOp != GX_ZT_DISABLE && !state.zCompLoc) {
    // Bias in bits 0-23, format in 24-25, operation in 26-27, where ZTextureOp reads it: operation
    // 2, format 1 and bias 0x10 give 0x09000010.
    shader.zTex =
        (state.zTexBias & 0xFFFFFF) | (state.zTexFormat & 3) << 24 | (state.zTexOp & 3) << 26;
  }
  std::copy_n(state.indStages.begin(), indStages, shader.indStages.begin());
  shader.numIndStages = indStages;

  bool lit = false;
  for (u32 i = 0; i < 4; ++i) {
    const ColorChannelConfig& channel = state.colorChannelConfig[i];
    lit |= channel.lightingEnabled;
    // An unlit channel only passes its material colour on, so its light settings are left out.
    shader.colorChannels[i] =
        channel.lightingEnabled ? channel : ColorChannelConfig{.matSrc = channel.matSrc};
  }
  if (lit && g_perPixelLighting) shader.flags |= kShaderPixelLighting;

  // Generators beyond the active count get a fixed source, whatever stale registers say. The copy
  // then overwrites the active ones.
  for (u32 i = 0; i < kMaxTexGens; ++i) shader.tcgs[i].src = GX_TG_TEX0 + i;
  std::copy_n(state.tcgs.begin(), texGens, shader.tcgs.begin());
  shader.numTexGens = u8(texGens);
  if (state.alphaCompare.comp0 != GX_ALWAYS || state.alphaCompare.comp1 != GX_ALWAYS) {
    shader.alphaCompare = state.alphaCompare;
  }
}

// Clearing the lowest bit makes GX_BL_INVSRCALPHA (5) equal to GX_BL_SRCALPHA (4), so one
// comparison finds both.
bool UsesSourceAlpha(u32 factor) { return (factor & ~1u) == GX_BL_SRCALPHA; }

void ReportConstantPath(const GXState& state) {
  static std::set<u32> reported;
  const u32 key = u32(state.dstAlpha) << 16 | state.blendFacSrc << 8 | state.blendFacDst;
  // Draws come here again and again: each combination is logged once, and nothing more after 64 of
  // them.
  if (reported.size() >= 64 || !reported.insert(key).second) return;
  Log.report(OCHRE_LOG_WARNING,
             "[render-fidelity] dst alpha {} with blend src {} dst {} uses the blend-constant path",
             state.dstAlpha, state.blendFacSrc, state.blendFacDst);
}

}  // namespace

bool g_perPixelLighting = false;
bool g_blendsTwoColors = false;

ShaderConfig::ShaderConfig() {
  // One past the last source: "the generator's own texture coordinate".
  for (TcgConfig& tcg : tcgs) tcg.src = GX_TG_COLOR1 + 1;
}

void populate_pipeline_config(PipelineConfig& config, GXPrimitive primitive, GXVtxFmt format) {
  const GXState& state = g_gxState;
  FillShaderConfig(config.shaderConfig, primitive, format);

  config.msaaSamples = gfx::get_sample_count();
  config.depthFunc = state.depthFunc;
  config.cullMode = PrimitiveClass(primitive) == 0 ? state.cullMode : u32{GX_CULL_NONE};
  config.blendMode = state.blendMode;
  config.blendFacSrc = state.blendFacSrc;
  config.blendFacDst = state.blendFacDst;
  config.blendOp = state.blendOp;
  config.pixelFormat = state.pixelFormat;
  config.depthCompare = state.depthCompare;
  config.depthUpdate = state.depthUpdate;
  config.colorUpdate = state.colorUpdate;
  // Only this pixel format stores alpha in the frame buffer.
  config.alphaUpdate = state.pixelFormat == GX_PF_RGBA6_Z24 && state.alphaUpdate;

  // A constant alpha is written by the shader, unless blending still needs the computed one: then
  // the blend constant supplies it.
  config.dstAlpha = config.shaderConfig.dstAlpha = -1;
  if (!config.alphaUpdate || state.dstAlpha == -1) return;
  // 0 just means "on". The value itself stays out of the key, so constant alphas of 64 and 128
  // share a pipeline.
  config.dstAlpha = 0;
  if (state.blendMode == GX_BM_BLEND && state.colorUpdate &&
      (UsesSourceAlpha(state.blendFacSrc) || UsesSourceAlpha(state.blendFacDst))) {
    if (state.dstAlpha != 0 && !g_blendsTwoColors) ReportConstantPath(state);
  } else {
    // Reached when blending does not read the source alpha. Otherwise the shader's field stays -1
    // while the pipeline's is 0, and the shader keeps its computed alpha.
    config.shaderConfig.dstAlpha = 0;
  }
}

}  // namespace ochre::gx
