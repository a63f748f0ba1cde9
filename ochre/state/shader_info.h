// What a generated shader needs from a draw.
#pragma once

#include <array>

#include "platform/types.h"

namespace ochre::gx {

struct ShaderConfig;

// Holds every uniform block; the uniform binding is exactly this long. uniform_members.h checks it.
constexpr u32 kMaxUniformSize = 4352;

// In the matrix lists: the position matrix that is current when the draw is recorded.
constexpr u8 kCurrentMatrix = 254;
// In `posMtxSlot`: the shader has no copy of this matrix.
constexpr u8 kNoMatrixSlot = 255;

// What one shader key needs from a draw: registers, textures, matrices, and the size of its uniform
// block. Everybody who prepares a draw decides from this record, so that nothing is bound or
// uploaded that the shader never reads.
struct ShaderInfo {
  u64 texCoordsUsed = 0;      // bits 0-7: coordinates that the fragment stage reads
  u64 texMapsUsed = 0;        // bits 0-7: texture maps sampled, indirect stages included
  u64 konstStages = 0;        // bits 0-15: stages with a konst input
  u64 colorChannelsUsed = 0;  // bits 0-1
  u64 tevRegsReadColor = 0;   // bits 0-3 (PREV, REG0-2): read before any stage wrote them
  u64 tevRegsReadAlpha = 0;
  u64 tevRegsWrittenColor = 0;
  u64 tevRegsWrittenAlpha = 0;
  u64 ptTexMtxsUsed = 0;   // bits 0-19
  u64 vtxAttrsUsed = 0;    // by GXAttr: indexed attributes, and matrix indices in any form
  u64 indStagesUsed = 0;   // bits 0-3
  u64 indTexMaps = 0;      // bits 0-7
  u64 indTexMtxsUsed = 0;  // bits 0-2
  // The position and texture matrices of the uniform block in order: 0-9 a position slot, 10-19 a
  // texture matrix, or kCurrentMatrix. `posMtxSlot` is the way back: matrix id to place in the
  // list.
  std::array<u8, 20> posMtxList{};
  std::array<u8, 20> posMtxSlot{};
  std::array<u8, 10> nrmMtxList{};
  // Matrices that project the draw's shape into a texture, as reflections do, so they move with the
  // view. Bits 0-19: places in `posMtxList`, from 20: the matrices of ptTexMtxsUsed.
  u64 projectingMtxs = 0;
  u8 posMtxCount = 0;
  u8 nrmMtxCount = 0;
  bool indexedMtx = false;  // all ten position slots are there, so vertices may choose
  u32 uniformSize = 0;
  u8 flags = 0;  // kInfo* and the primitive class in bits 3-4
};

constexpr u8 kInfoFog = 1 << 0;
constexpr u8 kInfoLighting = 1 << 1;
constexpr u8 kInfoDstAlpha = 1 << 2;

// 0 triangles, 1 separate lines, 2 line strip, 3 points.
constexpr u8 PrimitiveClass(const ShaderInfo& info) { return (info.flags >> 3) & 3; }

// Pure; any thread.
ShaderInfo build_shader_info(const ShaderConfig& config);

}  // namespace ochre::gx
