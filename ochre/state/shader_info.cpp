/*
 * Derives from a shader key the registers, textures, coordinates, matrices and uniform space that
 * a draw must supply. One ShaderInfo goes through a chain of steps that add bits to it, and later
 * steps build on what earlier ones found. The combiner, Z texture and indirect stages mark the
 * coordinates they read, and embossing adds the coordinates behind those. Only then is the set
 * complete enough to choose channels and matrices from it, so the order of the steps must stay.
 */
#include "ochre/state/shader_info.h"

#include <bit>

#include "ochre/state/key_queries.h"
#include "ochre/state/uniform_members.h"

namespace ochre::gx {
namespace {

// The one is 64 bits wide because masks go past bit 31: post matrix 19 is bit 39 of
// projectingMtxs.
constexpr u64 Bit(u32 n) { return u64{1} << n; }

// Notes what one stage reads. Reads count before the stage's own writes: a register that no earlier
// stage wrote comes from the uniform block.
class StageReads {
 public:
  StageReads(const ShaderConfig& config, const TevStage& stage, ShaderInfo& info)
      : config_(config), stage_(stage), info_(info) {}

  void Color(u32 arg) {
    // Colour inputs alternate between the colour and the alpha of a register: GX_CC_C1 is 4 and
    // GX_CC_A1 is 5, and both halve to register 2.
    switch (arg) {
      case GX_CC_CPREV:
      case GX_CC_C0:
      case GX_CC_C1:
      case GX_CC_C2: RegisterColor(arg / 2); break;
      case GX_CC_APREV:
      case GX_CC_A0:
      case GX_CC_A1:
      case GX_CC_A2: RegisterAlpha(arg / 2); break;
      case GX_CC_TEXC:
      case GX_CC_TEXA: Texture(); break;
      case GX_CC_RASC:
      case GX_CC_RASA: Channel(); break;
      default: break;
    }
  }

  void Alpha(u32 arg) {
    switch (arg) {
      case GX_CA_APREV:
      case GX_CA_A0:
      case GX_CA_A1:
      case GX_CA_A2: RegisterAlpha(arg); break;
      case GX_CA_TEXA: Texture(); break;
      case GX_CA_RASA: Channel(); break;
      default: break;
    }
  }

 private:
  void RegisterColor(u32 reg) { info_.tevRegsReadColor |= Bit(reg) & ~info_.tevRegsWrittenColor; }
  void RegisterAlpha(u32 reg) { info_.tevRegsReadAlpha |= Bit(reg) & ~info_.tevRegsWrittenAlpha; }
  void Texture() {
    const auto coord = UsedTexCoord(config_, stage_.texCoordId);
    // Without both a coordinate and a map, nothing is sampled and neither bit is set. This also
    // keeps kNoTexMap, 255, out of the shift.
    if (!coord || stage_.texMapId >= kTexMapCount) return;
    info_.texCoordsUsed |= Bit(*coord);
    info_.texMapsUsed |= Bit(stage_.texMapId);
  }
  void Channel() {
    if (stage_.channelId <= GX_COLOR1A1)
      info_.colorChannelsUsed |= Bit(color_channel(stage_.channelId));
  }

  const ShaderConfig& config_;
  const TevStage& stage_;
  ShaderInfo& info_;
};

void AddCombinerStages(const ShaderConfig& config, ShaderInfo& info) {
  for (u32 i = 0; i < TevStageCount(config); ++i) {
    const TevStage& stage = config.tevStages[i];
    StageReads reads(config, stage, info);
    for (const u32 arg : {stage.colorA, stage.colorB, stage.colorC, stage.colorD}) {
      reads.Color(arg);
      if (arg == GX_CC_KONST) info.konstStages |= Bit(i);
    }
    info.tevRegsWrittenColor |= Bit(stage.colorOp.outReg & 3);
    for (const u32 arg : {stage.alphaA, stage.alphaB, stage.alphaC, stage.alphaD}) {
      reads.Alpha(arg);
      if (arg == GX_CA_KONST) info.konstStages |= Bit(i);
    }
    // The alpha write is noted after both loops because colour inputs such as GX_CC_A0 read alpha
    // registers too. Noted earlier, it would hide this stage's own read of the old value.
    info.tevRegsWrittenAlpha |= Bit(stage.alphaOp.outReg & 3);
  }
}

void AddZTexture(const ShaderConfig& config, ShaderInfo& info) {
  if (const auto i = ZTextureStage(config)) {
    // The coordinate is dereferenced unchecked, so ZTextureStage must only return a stage that has
    // a usable one.
    info.texCoordsUsed |= Bit(*UsedTexCoord(config, config.tevStages[*i].texCoordId));
    info.texMapsUsed |= Bit(config.tevStages[*i].texMapId);
  }
}

void AddIndirect(const ShaderConfig& config, ShaderInfo& info) {
  const auto useCoord = [&](u32 id) {
    if (const auto coord = UsedTexCoord(config, id)) info.texCoordsUsed |= Bit(*coord);
  };
  for (u32 i = 0; i < TevStageCount(config); ++i) {
    const TevStage& stage = config.tevStages[i];
    // This coordinate counts even if no input of the stage takes a texel, so it is noted before
    // the test that may skip the rest.
    if (KeepsRunningCoord(config, i)) useCoord(stage.texCoordId);

    const bool readsBump = stage.channelId == GX_ALPHA_BUMP || stage.channelId == GX_ALPHA_BUMPN;
    if (!HasIndirectStage(config, stage.indTexStage) || (stage.indTexMtxId == 0 && !readsBump))
      continue;
    const IndStage& indirect = config.indStages[stage.indTexStage];
    info.indStagesUsed |= Bit(stage.indTexStage);
    if (indirect.texMapId < kTexMapCount) {
      info.texMapsUsed |= Bit(indirect.texMapId);
      info.indTexMaps |= Bit(indirect.texMapId);
    }
    useCoord(indirect.texCoordId);
    // Static, S and T forms of matrix n are 1 + n, 5 + n and 9 + n.
    const u32 matrix = stage.indTexMtxId & 3;
    // Id 6 is the S form of matrix 1: its low two bits give 2, which sets bit 1. Ids 4 and 8 have
    // low bits of 0 and name no matrix.
    if (matrix != 0 && stage.indTexMtxId < 12) info.indTexMtxsUsed |= Bit(matrix - 1);
  }
}

// Embossed coordinates need the one that they displace, and their light.
void AddEmbossing(const ShaderConfig& config, ShaderInfo& info) {
  // Going down lets one pass follow a chain, provided that each source has a lower number: if 5
  // displaces 3 and 3 displaces 1, then 5 marks 3 before the loop gets there, and 3 marks 1.
  for (u32 n = kMaxTexGens; n-- > 0;) {
    if ((info.texCoordsUsed & Bit(n)) == 0 || !IsBumpTexGen(config.tcgs[n])) continue;
    if (const auto source = EmbossSource(config, n)) info.texCoordsUsed |= Bit(*source);
    info.flags |= kInfoLighting;
  }
}

void AddChannels(const ShaderConfig& config, ShaderInfo& info) {
  for (u32 n = 0; n < kMaxTexGens; ++n) {
    if ((info.texCoordsUsed & Bit(n)) == 0 || IsBumpTexGen(config.tcgs[n])) continue;
    if (config.tcgs[n].src == GX_TG_COLOR0) info.colorChannelsUsed |= 1;
    if (config.tcgs[n].src == GX_TG_COLOR1) info.colorChannelsUsed |= 2;
  }
  for (u32 n = 0; n < 2; ++n) {
    // Entry n + 2 is the alpha half of channel n; light on either half is enough.
    const bool lit =
        config.colorChannels[n].lightingEnabled || config.colorChannels[n + 2].lightingEnabled;
    if ((info.colorChannelsUsed & Bit(n)) != 0 && lit) info.flags |= kInfoLighting;
  }
}

// Flat coordinates of positions are left out: they only scroll, and may start again from 0 with a
// jump.
bool ProjectsShape(const TcgConfig& tcg) {
  return tcg.src == GX_TG_POS ? tcg.type == GX_TG_MTX3x4
                              : IsMatrixTexGen(tcg) && tcg.src <= GX_TG_TANGENT;
}

void AddMatrices(const ShaderConfig& config, ShaderInfo& info) {
  u32 needed = 0;  // by matrix id, as the next
  u32 projecting = 0;
  bool all = false;
  for (u32 n = 0; n < kMaxTexGens; ++n) {
    const TcgConfig& tcg = config.tcgs[n];
    if ((info.texCoordsUsed & Bit(n)) == 0) continue;
    if ((config.flags & kShaderDualTex) != 0) {
      if (const auto slot = PostMatrixSlot(tcg)) {
        info.ptTexMtxsUsed |= Bit(*slot);
        if (ProjectsShape(tcg)) info.projectingMtxs |= Bit(20 + *slot);
      }
    }
    if (!IsMatrixTexGen(tcg)) continue;
    // The vertex picks its matrix, so the choice is unknown here and all ten texture matrices must
    // be present. 0xFFC00 is bits 10 to 19, their ids.
    if (IsPresent(config, GX_VA_TEX0MTXIDX + n)) {
      all = true;
      if (ProjectsShape(tcg)) projecting |= 0xFFC00;
    } else if (const auto id = TexMatrixId(tcg)) {
      needed |= 1u << *id;
      if (ProjectsShape(tcg)) projecting |= 1u << *id;
    }
  }

  info.indexedMtx = IsPresent(config, GX_VA_PNMTXIDX) || all;
  info.posMtxSlot.fill(kNoMatrixSlot);
  // Appends a matrix and turns its id into its place for projectingMtxs. If only texture matrix 12
  // is needed, the list is 254, 12, so posMtxSlot[12] is 1 and projecting bit 12 becomes bit 1.
  // kCurrentMatrix gets no way back, as 254 lies outside posMtxSlot.
  const auto addPosition = [&](u8 id) {
    if (id != kCurrentMatrix) {
      info.posMtxSlot[id] = info.posMtxCount;
      if (projecting & 1u << id) info.projectingMtxs |= Bit(info.posMtxCount);
    }
    info.posMtxList[info.posMtxCount++] = id;
  };
  if (info.indexedMtx) {
    // Slot n sits at index n, so vertices can choose by number.
    for (u8 id = 0; id < 10; ++id) {
      addPosition(id);
      info.nrmMtxList[info.nrmMtxCount++] = id;
    }
  } else {
    addPosition(kCurrentMatrix);
    info.nrmMtxList[info.nrmMtxCount++] = kCurrentMatrix;
    for (u8 id = 0; id < 10; ++id) {
      if (needed & 1u << id) addPosition(id);
    }
  }
  for (u8 id = 10; id < 20; ++id) {
    if (all || (needed & 1u << id)) addPosition(id);
  }
}

}  // namespace

ShaderInfo build_shader_info(const ShaderConfig& config) {
  ShaderInfo info;
  // The class moves up to bits 3-4, clear of the kInfo flags: a line strip, 2, is stored as 16.
  info.flags = static_cast<u8>((config.flags & kShaderPrimitiveMask) << 3);
  for (u32 attr = 0; attr < config.attrs.size(); ++attr) {
    const u8 type = config.attrs[attr].type;
    const bool indexed = type == GX_INDEX8 || type == GX_INDEX16;
    if (indexed || (type == GX_DIRECT && attr < GX_VA_POS)) info.vtxAttrsUsed |= Bit(attr);
  }
  AddCombinerStages(config, info);
  AddZTexture(config, info);
  AddIndirect(config, info);
  AddEmbossing(config, info);
  AddChannels(config, info);
  AddMatrices(config, info);
  if (config.fogType != 0) info.flags |= kInfoFog;
  if (config.dstAlpha != -1) info.flags |= kInfoDstAlpha;

  // The size is computed from the record itself, so every mask and count must be final by now.
  info.uniformSize =
      UniformBlockSize(info, std::span<const ColorChannelConfig, 4>(config.colorChannels));
  return info;
}

}  // namespace ochre::gx
