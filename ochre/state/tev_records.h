// Records of the colour combiner that are copied byte by byte into the pipeline key.
//
// The key is hashed and stored on disk, so sizes and offsets are fixed and every padding byte is a
// member that stays zero. Fields hold the GX enumerations of the same meaning.
#pragma once

#include <cstddef>
#include <type_traits>

#include "gx/gx_enums.h"

namespace ochre::gx {

// Values of TevStage fields whose input is switched off.
inline constexpr u32 kNoTexCoord = 0xFF;
inline constexpr u32 kNoTexMap = 0xFF;
inline constexpr u32 kNoChannel = 0xFF;

struct TevOp {
  u32 op = GX_TEV_ADD;
  u32 bias = GX_TB_ZERO;
  u32 scale = GX_CS_SCALE_1;
  u32 outReg = GX_TEVPREV;
  bool clamp = true;
  u8 padding[3] = {};
};

struct TevStage {
  u32 colorA = GX_CC_ZERO;
  u32 colorB = GX_CC_ZERO;
  u32 colorC = GX_CC_ZERO;
  u32 colorD = GX_CC_ZERO;
  u32 alphaA = GX_CA_ZERO;
  u32 alphaB = GX_CA_ZERO;
  u32 alphaC = GX_CA_ZERO;
  u32 alphaD = GX_CA_ZERO;
  TevOp colorOp;
  TevOp alphaOp;
  u32 kcSel = 0;
  u32 kaSel = 0;
  u32 texCoordId = kNoTexCoord;
  u32 texMapId = kNoTexMap;
  u32 channelId = kNoChannel;  // GXChannelID
  u32 tevSwapRas = 0;
  u32 tevSwapTex = 0;
  u32 indTexStage = 0;
  u32 indTexFormat = 0;
  u32 indTexBiasSel = 0;
  u32 indTexAlphaSel = 0;
  u32 indTexMtxId = 0;
  u32 indTexWrapS = 0;
  u32 indTexWrapT = 0;
  bool indTexUseOrigLOD = false;
  bool indTexAddPrev = false;
  u8 padding[2] = {};
};
static_assert(sizeof(TevStage) == 132 && std::has_unique_object_representations_v<TevStage>);
static_assert(offsetof(TevStage, colorOp) == 32 && offsetof(TevStage, alphaOp) == 52);
static_assert(offsetof(TevStage, kcSel) == 72 && offsetof(TevStage, texMapId) == 84);
static_assert(offsetof(TevStage, indTexStage) == 100 &&
              offsetof(TevStage, indTexUseOrigLOD) == 128);

// Which channel of the source each output channel takes.
struct TevSwap {
  u32 red = GX_CH_RED;
  u32 green = GX_CH_GREEN;
  u32 blue = GX_CH_BLUE;
  u32 alpha = GX_CH_ALPHA;
};
static_assert(sizeof(TevSwap) == 16);

struct IndStage {
  u32 texCoordId = 0;
  u32 texMapId = 0;
  u32 scaleS = 0;
  u32 scaleT = 0;
};
static_assert(sizeof(IndStage) == 16);

struct AlphaCompare {
  u32 comp0 = GX_ALWAYS;
  u32 ref0 = 0;
  u32 op = GX_AOP_AND;
  u32 comp1 = GX_ALWAYS;
  u32 ref1 = 0;
};
static_assert(sizeof(AlphaCompare) == 20);

}  // namespace ochre::gx
