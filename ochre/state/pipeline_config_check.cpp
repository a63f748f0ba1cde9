// Checks keys that come from a file. Whatever the shader generator indexes or switches on must be
// in range here: a damaged row would otherwise end the program at every start.
#include <algorithm>
#include <bit>
#include <cstring>

#include "ochre/state/gx_state.h"
#include "ochre/state/pipeline_config.h"

namespace ochre::gx {
namespace {

// Bytes from a file may be neither.
template <class... Bools>
bool TrueOrFalse(const Bools&... values) {
  // The byte is copied out because a bool object that holds, say, 2 has no valid value: reading it
  // as a bool is undefined, and the comparison could be optimised away.
  const auto valid = [](const bool& value) {
    u8 byte;
    std::memcpy(&byte, &value, 1);
    return byte <= 1;
  };
  return (valid(values) && ...);
}

// 0xFF is the value of kNoTexCoord, kNoTexMap and kNoChannel. With a count of 8, the values 0 to 7
// and 255 pass while 8 to 254 fail.
constexpr bool IndexOrNone(u32 value, u32 count) { return value < count || value == 0xFF; }

// The index is the GXAttr number, which decides the component counts and types allowed. An absent
// attribute passes whatever its other fields hold.
bool ValidAttr(u32 index, const AttrConfig& attr) {
  if (attr.type == GX_NONE) return true;
  if (attr.type > GX_INDEX16 || index > GX_VA_TEX7) return false;
  if (attr.indexCount != 1 && attr.indexCount != 3) return false;
  // Matrix indices return before compType is looked at, so the default 0xFF does not fail them.
  if (index <= GX_VA_TEX7MTXIDX) return attr.cnt == 1;
  // Colours need their own limit ahead of the numeric one: GX_RGBA8 is 5 and GX_F32 is 4, so the
  // next test would refuse RGBA8.
  if (index == GX_VA_CLR0 || index == GX_VA_CLR1) return attr.cnt == 1 && attr.compType <= GX_RGBA8;
  if (attr.compType > GX_F32) return false;
  if (index == GX_VA_POS) return attr.cnt == 2 || attr.cnt == 3;
  if (index == GX_VA_NRM) return attr.cnt == 3 || attr.cnt == 9;
  return attr.cnt == 1 || attr.cnt == 2;
}

bool ValidOp(const TevOp& op) {
  // The operation numbers have a gap: GX_TEV_SUB is 1 and the comparisons start at 8. A single
  // upper limit would let 2 to 7 through.
  const bool known =
      op.op <= GX_TEV_SUB || (op.op >= GX_TEV_COMP_R8_GT && op.op <= GX_TEV_COMP_RGB8_EQ);
  return known && op.bias <= GX_TB_SUBHALF && op.scale <= GX_CS_DIVIDE_2 &&
         op.outReg < GX_MAX_TEVREG && TrueOrFalse(op.clamp);
}

bool ValidStage(const TevStage& stage) {
  const u32 color = std::max({stage.colorA, stage.colorB, stage.colorC, stage.colorD});
  const u32 alpha = std::max({stage.alphaA, stage.alphaB, stage.alphaC, stage.alphaD});
  return color <= GX_CC_ZERO && alpha <= GX_CA_ZERO && ValidOp(stage.colorOp) &&
         ValidOp(stage.alphaOp) && IndexOrNone(stage.texCoordId, kMaxTexGens) &&
         IndexOrNone(stage.texMapId, kTexMapCount) &&
         IndexOrNone(stage.channelId, GX_ALPHA_BUMPN + 1) && stage.tevSwapRas < 4 &&
         stage.tevSwapTex < 4 && stage.indTexStage < kMaxIndStages &&
         stage.indTexFormat <= GX_ITF_3 && stage.indTexBiasSel <= GX_ITB_STU &&
         stage.indTexAlphaSel <= GX_ITBA_U && stage.indTexMtxId < 16 && stage.indTexWrapS < 8 &&
         stage.indTexWrapT < 8 && TrueOrFalse(stage.indTexUseOrigLOD, stage.indTexAddPrev);
}

bool ValidSwap(const TevSwap& swap) {
  return std::max({swap.red, swap.green, swap.blue, swap.alpha}) <= GX_CH_ALPHA;
}

bool ValidChannel(const ColorChannelConfig& channel) {
  return channel.matSrc <= GX_SRC_VTX && channel.ambSrc <= GX_SRC_VTX && channel.diffFn < 4 &&
         channel.attnFn <= GX_AF_NONE && TrueOrFalse(channel.lightingEnabled);
}

bool ValidTexGen(const TcgConfig& tcg) {
  // An embossing generator displaces another generated coordinate, so its source must be one of
  // those and not a vertex attribute.
  const bool embosses = tcg.type >= GX_TG_BUMP0 && tcg.type <= GX_TG_BUMP7;
  const bool source =
      embosses ? tcg.src >= GX_TG_TEXCOORD0 && tcg.src <= GX_TG_TEXCOORD6
               : tcg.src <= GX_TG_TEX7 || (tcg.src >= GX_TG_COLOR0 && tcg.src <= GX_TG_COLOR1 + 1);
  return source && tcg.type <= GX_TG_SRTG && tcg.mtx < 64 && tcg.postMtx >= GX_PTTEXMTX0 &&
         tcg.postMtx < GX_PTTEXMTX0 + 64 && TrueOrFalse(tcg.normalize, tcg.inputAB11);
}

// Games leave nonsense in indirect stages that no stage of the combiner reads.
bool ValidIndStage(const ShaderConfig& shader, u32 index) {
  const IndStage& indirect = shader.indStages[index];
  // A stage uses the indirect texel through a matrix or as the alpha of a bump channel, so one
  // with GX_ITM_OFF can still read it. AddIndirect in shader_info.cpp applies the same rule.
  const auto reads = [&](const TevStage& stage) {
    const bool bump = stage.channelId == GX_ALPHA_BUMP || stage.channelId == GX_ALPHA_BUMPN;
    return stage.indTexStage == index && (stage.indTexMtxId != GX_ITM_OFF || bump);
  };
  const auto stages = shader.tevStages.begin();
  // Only the scales are excused when unread; coordinate and map must be in range regardless.
  return indirect.texCoordId < kMaxTexGens && indirect.texMapId < kTexMapCount &&
         (std::max(indirect.scaleS, indirect.scaleT) <= GX_ITS_256 ||
          std::none_of(stages, stages + shader.numTevStages, reads));
}

bool ValidShader(const ShaderConfig& shader) {
  u32 index = 0;
  // The count is captured by reference, so copies of the predicate share it and each entry gets
  // its GXAttr number.
  const auto validAttr = [&](const AttrConfig& attr) { return ValidAttr(index++, attr); };
  // The limit on numTevStages must stand ahead of ValidIndStage, which walks that many stages and
  // could otherwise leave the array. The flag test admits 0 to 31 and so refuses
  // kShaderSecondColor.
  return shader.fogType < 16 && shader.fogType != 8 && shader.flags < kShaderSecondColor &&
         shader.numTexGens <= kMaxTexGens && shader.numTevStages <= kMaxTevStages &&
         shader.numIndStages <= kMaxIndStages && shader.attrs[GX_VA_POS].type != GX_NONE &&
         std::all_of(shader.attrs.begin(), shader.attrs.end(), validAttr) &&
         std::all_of(shader.tevSwapTable.begin(), shader.tevSwapTable.end(), ValidSwap) &&
         std::all_of(shader.tevStages.begin(), shader.tevStages.end(), ValidStage) &&
         std::all_of(shader.colorChannels.begin(), shader.colorChannels.end(), ValidChannel) &&
         std::all_of(shader.tcgs.begin(), shader.tcgs.end(), ValidTexGen) &&
         ValidIndStage(shader, 0) && ValidIndStage(shader, 1) && ValidIndStage(shader, 2) &&
         ValidIndStage(shader, 3) &&
         std::max(shader.alphaCompare.comp0, shader.alphaCompare.comp1) <= GX_ALWAYS &&
         shader.alphaCompare.op <= GX_AOP_XNOR;
}

}  // namespace

bool valid_pipeline_config(const PipelineConfig& config) {
  // The sample counts 1, 2, 4 and 8 pass; 0 fails because it has no bit set.
  return config.version == kPipelineConfigVersion && std::has_single_bit(config.msaaSamples) &&
         config.msaaSamples <= 8 && config.depthFunc <= GX_ALWAYS &&
         config.cullMode <= GX_CULL_ALL && config.blendMode <= GX_BM_SUBTRACT &&
         config.blendFacSrc <= GX_BL_INVDSTALPHA && config.blendFacDst <= GX_BL_INVDSTALPHA &&
         config.blendOp <= GX_LO_SET && config.pixelFormat <= GX_PF_YUV420 &&
         TrueOrFalse(config.depthCompare, config.depthUpdate, config.alphaUpdate,
                     config.colorUpdate) &&
         ValidShader(config.shaderConfig);
}

}  // namespace ochre::gx
