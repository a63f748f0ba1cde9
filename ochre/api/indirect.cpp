// Indirect texturing: one texture moves the coordinates of another.
#include "gx/gx_tev.h"
#include "ochre/api/register_shadow.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

namespace {

// Static, S and T matrices share three registers sets.
u32 MatrixRegister(u32 id) {
  // The three ids of a set are consecutive, so GX_ITM_0 + 1, GX_ITM_S0 + 1 and GX_ITM_T0 + 1 all
  // give 1 and overwrite one another's registers.
  for (const u32 first : {u32{GX_ITM_0}, u32{GX_ITM_S0}, u32{GX_ITM_T0}}) {
    if (id >= first && id < first + 3) return id - first;
  }
  return 0;
}

GXIndTexWrap TileWrap(u16 spacing) {
  return spacing >= 4 && spacing <= 8 ? GXIndTexWrap{9u - spacing} : GX_ITW_0;
}

}  // namespace

// Changes the shadow alone; write_dirty_state sends it later.
void GXSetNumIndStages(u8 count) {
  set_bits(g_shadow.generalMode, 16, 3, count);
  g_shadow.dirtyFlags |= kDirtyIndirectMask | kDirtyGeneralMode;
}

// Six bits a stage, map below coordinate: stage 2 has its map in bits 12 to 14 and its coordinate
// in 15 to 17. The word goes out at once, while the state that depends on it is marked dirty.
void GXSetIndTexOrder(u32 indStage, u32 coord, u32 map) {
  if (indStage < GX_MAX_INDTEXSTAGE) {
    set_bits(g_shadow.indirectOrder, 6 * indStage, 3, map);
    set_bits(g_shadow.indirectOrder, 6 * indStage + 3, 3, coord);
  }
  fifo::write_bp(g_shadow.indirectOrder);
  g_shadow.dirtyFlags |= kDirtyTexCoordScale | kDirtyIndirectMask;
}

// Two stages share a register, eight bits each: stage 3 lands in the second one, S in bits 8 to 11
// and T in 12 to 15.
void GXSetIndTexCoordScale(u32 indStage, GXIndTexScale scaleS, GXIndTexScale scaleT) {
  u32& scale = g_shadow.indirectScale[indStage / 2 & 1];
  set_bits(scale, (indStage % 2) * 8, 4, scaleS);
  set_bits(scale, (indStage % 2) * 8 + 4, 4, scaleT);
  fifo::write_bp(scale);
}

// One register per column, so matrix set 2 starts at 0x0C. Entries are signed 11-bit numbers in
// 1/1024 steps: 0.5 becomes 0x200 and -0.5 becomes 0x600. Values must lie from -1 up to but not
// including 1.
void GXSetIndTexMtx(u32 id, const f32 matrix[2][3], s8 scaleExp) {
  const u32 first = 0x06 + 3 * MatrixRegister(id);
  // Split into two-bit pieces, lowest first, over the columns: a scaleExp of 1 gives 18, stored as
  // 2, 0 and 1.
  const u32 exponent = u32(scaleExp + 17);
  for (u32 column = 0; column < 3; ++column) {
    const auto entry = [&](u32 row) { return u32(s32(matrix[row][column] * 1024.0f)) & 0x7FF; };
    fifo::write_bp((first + column) << 24 | entry(0) | entry(1) << 11 |
                   (exponent >> (2 * column) & 3) << 22);
  }
}

// An address without a value clears whatever GXSetTevIndirect stored in the same register.
void GXSetTevDirect(u32 stage) { fifo::write_bp((0x10 + stage) << 24); }

void GXSetTevIndirect(u32 stage, u32 indStage, GXIndTexFormat format, GXIndTexBiasSel bias,
                      u32 matrix, GXIndTexWrap wrapS, GXIndTexWrap wrapT, bool addPrevious,
                      bool unwarpedLod, GXIndTexAlphaSel alpha) {
  // Built from zero without a shadow, so a call replaces every earlier indirect setting of the
  // stage.
  u32 word = (0x10 + stage) << 24;
  set_bits(word, 0, 2, indStage);
  set_bits(word, 2, 2, format);
  set_bits(word, 4, 3, bias);
  set_bits(word, 7, 2, alpha);
  set_bits(word, 9, 4, matrix);
  set_bits(word, 13, 3, wrapS);
  set_bits(word, 16, 3, wrapT);
  set_bits(word, 19, 1, unwarpedLod);
  set_bits(word, 20, 1, addPrevious);
  fifo::write_bp(word);
}

// Wrapping to 0 drops the regular coordinate, leaving the offset to replace it; GX_ITW_OFF keeps
// it and adds the offset.
void GXSetTevIndWarp(u32 stage, u32 indStage, bool signedOffsets, bool replace, u32 matrix) {
  const GXIndTexWrap wrap = replace ? GX_ITW_0 : GX_ITW_OFF;
  GXSetTevIndirect(stage, indStage, GX_ITF_8, signedOffsets ? GX_ITB_STU : GX_ITB_NONE, matrix,
                   wrap, wrap, false, false, GX_ITBA_OFF);
}

void GXSetTevIndRepeat(u32 stage) {
  GXSetTevIndirect(stage, 0, GX_ITF_8, GX_ITB_NONE, GX_ITM_OFF, GX_ITW_0, GX_ITW_0, true, false,
                   GX_ITBA_OFF);
}

void GXSetTevIndBumpXYZ(u32 stage, u32 indStage, u32 matrix) {
  GXSetTevIndirect(stage, indStage, GX_ITF_8, GX_ITB_STU, matrix, GX_ITW_OFF, GX_ITW_OFF, false,
                   false, GX_ITBA_OFF);
}

// Occupies three stages in a row: the S offset, the T offset added to it, then the sum added to
// the regular coordinate. Ids outside the static three turn the matrix off.
void GXSetTevIndBumpST(u32 stage, u32 indStage, u32 matrix) {
  const bool known = matrix >= GX_ITM_0 && matrix <= GX_ITM_2;
  const u32 matrixS = known ? matrix + (GX_ITM_S0 - GX_ITM_0) : u32{GX_ITM_OFF};
  const u32 matrixT = known ? matrix + (GX_ITM_T0 - GX_ITM_0) : u32{GX_ITM_OFF};
  GXSetTevIndirect(stage, indStage, GX_ITF_8, GX_ITB_STU, matrixS, GX_ITW_0, GX_ITW_0, false, false,
                   GX_ITBA_OFF);
  GXSetTevIndirect(stage + 1, indStage, GX_ITF_8, GX_ITB_STU, matrixT, GX_ITW_0, GX_ITW_0, true,
                   false, GX_ITBA_OFF);
  GXSetTevIndirect(stage + 2, indStage, GX_ITF_8, GX_ITB_NONE, GX_ITM_OFF, GX_ITW_OFF, GX_ITW_OFF,
                   true, false, GX_ITBA_OFF);
}

void GXSetTevIndTile(u32 stage, u32 indStage, u16 sizeS, u16 sizeT, u16 spacingS, u16 spacingT,
                     GXIndTexFormat format, u32 matrix, GXIndTexBiasSel bias,
                     GXIndTexAlphaSel alpha) {
  f32 values[2][3] = {};
  s8 exponent = 0;
  if (bias & GX_ITB_S) {
    values[0][0] = sizeS;
    exponent = s8(spacingS);
  }
  if (bias & GX_ITB_T) {
    values[1][1] = sizeT;
    exponent = s8(spacingT);
  }
  // Overwrites the registers of `matrix`, so a matrix loaded there before is lost.
  GXSetIndTexMtx(matrix, values, exponent);
  GXSetTevIndirect(stage, indStage, format, bias, matrix, TileWrap(spacingS), TileWrap(spacingT),
                   false, false, alpha);
}
