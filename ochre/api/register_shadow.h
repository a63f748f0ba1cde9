// What the graphics library last wrote, or will write, to the console's registers.
//
// BP fields hold whole words with the register number in the top byte. Registers that depend on
// several calls are only marked dirty and written by write_dirty_state. Producer thread only.
#pragma once

#include <array>

#include "ochre/state/vertex_registers.h"

namespace ochre::gx {

enum DirtyFlag : u32 {
  kDirtyTexCoordScale = 0x01,
  kDirtyIndirectMask = 0x02,
  kDirtyGeneralMode = 0x04,
  kDirtyVertexDescriptor = 0x08,
  kDirtyVertexFormats = 0x10,  // which: dirtyVatMask
};

// In GXData::stageTexMap: the stage has a map but does not sample it.
inline constexpr u32 kTexMapDisabled = 0x100;

struct GXData {
  GXData();  // all registers 0, under their numbers

  DescriptorWords vcd{};
  std::array<FormatWords, 8> vat{};
  u32 lineAndPointSize;
  u32 matrixIndexA = 0, matrixIndexB = 0;
  std::array<u32, 2> ambientColor{}, materialColor{};
  std::array<u32, 8> texCoordScaleS, texCoordScaleT;
  u8 manualScaleMask = 0;  // bit n: coordinate n keeps the scale it was given
  u32 scissorTopLeft, scissorBottomRight;
  std::array<u32, 8> tevOrder;
  u32 indirectOrder, indirectMask;
  std::array<u32, 2> indirectScale;
  std::array<u32, 16> tevColorEnv, tevAlphaEnv;
  std::array<u32, 8> tevKonstSel;
  u32 blendControl, constAlpha, zMode, peControl, generalMode;
  std::array<u32, 8> texImage0{}, texMode0{};  // of the objects loaded into the maps
  std::array<u32, 16> stageTexMap;             // GXTexMapID and kTexMapDisabled
  u32 stageTexCoordMask = 0;                   // bit n: stage n has a texture coordinate
  // The normal and the normal-binormal-tangent attribute share one register field.
  GXAttrType normalType = GX_NONE;
  bool hasNormals = false, hasBinormals = false;
  u32 projectionType = GX_PERSPECTIVE;
  std::array<f32, 6> projection{};
  std::array<f32, 6> viewport{};
  bool inDisplayList = false;
  bool saveOnDisplayList = false;  // recording a list leaves this record as it was
  u8 dirtyVatMask = 0;
  u32 dirtyFlags = 0;
};

extern GXData g_shadow;
// GXBeginDisplayList keeps the record here.
extern GXData g_savedShadow;

// Before everything that needs current registers: draws, display lists, flushes.
void write_dirty_state();

// Writes the mask of indirect texture maps as it stands, which on the console waits for the texture
// unit.
void flush_texture_state();

// Changes bits of a register's shadow: `count` of them from `first` on.
constexpr void set_bits(u32& word, u32 first, u32 count, u32 value) {
  const u32 mask = ((1u << count) - 1) << first;
  word = (word & ~mask) | (value << first & mask);
}
constexpr u32 get_bits(u32 word, u32 first, u32 count) {
  return word >> first & ((1u << count) - 1);
}

}  // namespace ochre::gx
