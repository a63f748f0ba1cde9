// The colour combiner and indirect texturing.
#pragma once

#include "gx/gx_objects.h"

extern "C" {

// ---- Stages ----
void GXSetNumTevStages(u8 count);
void GXSetTevOp(u32 stage, GXTevMode mode);
// The blending stage computes d + (1 - c) * a + c * b, before bias and scale. With a and d zero, b
// the texture and c the raster colour, it multiplies the two.
void GXSetTevColorIn(u32 stage, GXTevColorArg a, GXTevColorArg b, GXTevColorArg c, GXTevColorArg d);
void GXSetTevAlphaIn(u32 stage, GXTevAlphaArg a, GXTevAlphaArg b, GXTevAlphaArg c, GXTevAlphaArg d);
// A comparing operation yields d, plus c where the test on a and b holds; bias and scale then play
// no part.
void GXSetTevColorOp(u32 stage, GXTevOp op, GXTevBias bias, GXTevScale scale, bool clamp,
                     GXTevRegID out);
void GXSetTevAlphaOp(u32 stage, GXTevOp op, GXTevBias bias, GXTevScale scale, bool clamp,
                     GXTevRegID out);
// `map` may carry 0x100: the stage has a texture but does not sample it.
void GXSetTevOrder(u32 stage, u32 coord, u32 map, GXChannelID channel);
void GXSetTevSwapMode(u32 stage, u32 rasTable, u32 texTable);
void GXSetTevSwapModeTable(u32 table, GXTevColorChan red, GXTevColorChan green, GXTevColorChan blue,
                           GXTevColorChan alpha);

// ---- Colours ----
void GXSetTevColor(GXTevRegID reg, GXColor color);
// Signed 16-bit components can express register values below 0 or above 255, which GXColor cannot.
void GXSetTevColorS10(GXTevRegID reg, GXColorS10 color);
void GXSetTevKColor(GXTevKColorID reg, GXColor color);
// Matters only to a stage that has GX_CC_KONST among its colour inputs.
void GXSetTevKColorSel(u32 stage, u32 selector);
void GXSetTevKAlphaSel(u32 stage, u32 selector);

// ---- Indirect texturing ----
void GXSetNumIndStages(u8 count);
void GXSetIndTexOrder(u32 indStage, u32 coord, u32 map);
void GXSetIndTexCoordScale(u32 indStage, GXIndTexScale scaleS, GXIndTexScale scaleT);
// The entries are multiplied by 2 to the power scaleExp: 0.5 with exponent 3 acts as 4.
void GXSetIndTexMtx(u32 id, const f32 matrix[2][3], s8 scaleExp);
void GXSetTevDirect(u32 stage);
void GXSetTevIndirect(u32 stage, u32 indStage, GXIndTexFormat format, GXIndTexBiasSel bias,
                      u32 matrix, GXIndTexWrap wrapS, GXIndTexWrap wrapT, bool addPrevious,
                      bool unwarpedLod, GXIndTexAlphaSel alpha);
void GXSetTevIndWarp(u32 stage, u32 indStage, bool signedOffsets, bool replace, u32 matrix);
// Takes the offset of the stage before instead of a new lookup, so that stage must have an
// indirect one.
void GXSetTevIndRepeat(u32 stage);
void GXSetTevIndBumpXYZ(u32 stage, u32 indStage, u32 matrix);
void GXSetTevIndBumpST(u32 stage, u32 indStage, u32 matrix);  // takes three stages
void GXSetTevIndTile(u32 stage, u32 indStage, u16 sizeS, u16 sizeT, u16 spacingS, u16 spacingT,
                     GXIndTexFormat format, u32 matrix, GXIndTexBiasSel bias,
                     GXIndTexAlphaSel alpha);

}  // extern "C"
