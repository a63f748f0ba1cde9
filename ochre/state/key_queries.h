// Questions that several parts of the generator ask of a shader key. The record of what a shader
// uses and the shader's text must answer them alike.
#pragma once

#include <optional>

#include "ochre/core/log.h"
#include "ochre/state/gx_state.h"
#include "ochre/state/pipeline_config.h"

namespace ochre::gx {

inline constexpr Module Log{"ochre::gx"};

inline bool IsMatrixTexGen(const TcgConfig& tcg) { return tcg.type <= GX_TG_MTX2x4; }
inline bool IsBumpTexGen(const TcgConfig& tcg) {
  return tcg.type >= GX_TG_BUMP0 && tcg.type <= GX_TG_BUMP7;
}

// The coordinate that generator `n` embosses: one made before it. None: the game named a later one.
inline std::optional<u32> EmbossSource(const ShaderConfig& config, u32 n) {
  const u32 source = config.tcgs[n].src - GX_TG_TEXCOORD0;
  if (source >= n) return std::nullopt;
  return source;
}

// The registers can name more coordinates than are generated: those read coordinate 0.
// None: the shader generates no coordinate at all.
inline std::optional<u32> UsedTexCoord(const ShaderConfig& config, u32 id) {
  if (config.numTexGens == 0) return std::nullopt;
  return id < kMaxTexGens && id < config.numTexGens ? id : 0;
}

inline bool IsPresent(const ShaderConfig& config, u32 attr) {
  return config.attrs[attr].type != GX_NONE;
}

inline u32 TevStageCount(const ShaderConfig& config) {
  return std::min(config.numTevStages, kMaxTevStages);
}
inline bool HasIndirectStage(const ShaderConfig& config, u32 stage) {
  return stage < config.numIndStages && stage < kMaxIndStages;
}

// The stage changes the running texture coordinate by itself.
inline bool HasIndirect(const TevStage& stage) {
  return stage.indTexMtxId != 0 || stage.indTexWrapS != 0 || stage.indTexWrapT != 0 ||
         stage.indTexAddPrev;
}
// It leaves one behind, for itself or for the next stage.
inline bool KeepsRunningCoord(const ShaderConfig& config, u32 stage) {
  return HasIndirect(config.tevStages[stage]) ||
         (stage + 1 < TevStageCount(config) && config.tevStages[stage + 1].indTexAddPrev);
}

inline u32 ZTextureOp(const ShaderConfig& config) { return config.zTex >> 26 & 3; }
// The stage whose texel replaces or moves the depth: the last one with a texture.
inline std::optional<u32> ZTextureStage(const ShaderConfig& config) {
  if (ZTextureOp(config) == GX_ZT_DISABLE || config.numTexGens == 0) return std::nullopt;
  for (u32 i = TevStageCount(config); i-- > 0;) {
    if (config.tevStages[i].texMapId < kTexMapCount) return i;
  }
  return std::nullopt;
}

// Ids between and behind the matrices that exist name none: they leave the coordinate as it is.
inline std::optional<u32> PostMatrixSlot(const TcgConfig& tcg) {
  if (tcg.postMtx < GX_PTTEXMTX0 || tcg.postMtx >= GX_PTTEXMTX0 + 3 * 20) return std::nullopt;
  return (tcg.postMtx - GX_PTTEXMTX0) / 3;
}
// 0-9 a position slot, 10-19 a texture matrix.
inline std::optional<u32> TexMatrixId(const TcgConfig& tcg) {
  if (tcg.mtx >= GX_IDENTITY) return std::nullopt;
  return tcg.mtx / 3;
}

// Which of the two rasterised channels a channel id reads; the special ids are the callers'
// business.
inline u32 color_channel(u32 channelId) {
  if (channelId > GX_COLOR1A1) Log.fatal("unimplemented color channel {}", channelId);
  return channelId & 1;
}

}  // namespace ochre::gx
