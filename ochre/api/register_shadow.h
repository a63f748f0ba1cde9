// What the graphics library last wrote, or will write, to the console's registers.
//
// BP fields hold whole words with the register number in the top byte. Registers that depend on
// several calls are only marked dirty and written by write_dirty_state. Producer thread only.
#pragma once

#include <array>

#include "platform/types.h"

namespace ochre::gx {

enum DirtyFlag : u32 {
  kDirtyTexCoordScale = 0x01,
  kDirtyIndirectMask = 0x02,
  kDirtyGeneralMode = 0x04,
  kDirtyVertexDescriptor = 0x08,
  kDirtyVertexFormats = 0x10,  // which: dirtyVatMask
};

struct GXData {
  u32 vcdLo, vcdHi;
  std::array<u32, 8> vatA, vatB, vatC;
  u32 lineAndPointSize;
  u32 matrixIndexA, matrixIndexB;
  std::array<u32, 2> ambientColor, materialColor;
  std::array<u32, 8> texCoordScaleS, texCoordScaleT;
  u8 manualScaleMask;  // bit n: coordinate n keeps the scale it was given
  u32 scissorTopLeft, scissorBottomRight;
  std::array<u32, 8> tevOrder;
  u32 indirectOrder, indirectMask;
  std::array<u32, 2> indirectScale;
  std::array<u32, 16> tevColorEnv, tevAlphaEnv;
  std::array<u32, 8> tevKonstSel;
  u32 blendControl, constAlpha, zMode, peControl, generalMode;
  std::array<u32, 8> texImage0, texMode0;  // of the objects loaded into the maps
  std::array<u32, 16> stageTexMap;         // 0xFF none; 0x100 switched off
  u32 stageTexCoordMask;
  u32 normalType;     // of the normal or the normal-binormal-tangent attribute
  bool hasNormals, hasBinormals;
  u32 projectionType;
  std::array<f32, 6> projection;
  std::array<f32, 6> viewport;
  bool inDisplayList;
  bool saveOnDisplayList;  // recording a list leaves this record as it was
  u8 dirtyVatMask;
  u32 dirtyFlags;
};

extern GXData g_shadow;
// GXBeginDisplayList keeps the record here.
extern GXData g_savedShadow;

// Counts changes of the vertex layout (GXOchreVtxStateEpoch).
extern u64 g_gxVtxStateEpoch;

// Before everything that needs current registers: draws, display lists, flushes.
void write_dirty_state();

}  // namespace ochre::gx
