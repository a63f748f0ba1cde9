/*
 * Checks the indices that the game passes to the TEV calls, then hands the arguments on through
 * PlainCall. A stage, register, konstant color or swap table out of range gets a log line and the
 * call is dropped, so the renderer keeps what it had. The three indirect-texture calls work
 * differently: they turn 0xFF into 0 or clamp the index, and go on without a log line. Modes,
 * operands, selectors and colors pass as they come.
 */
#include <algorithm>
#include <cstdio>

#include "cpu_context_scope.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/gx/guest_values.h"
#include "gx/gx_tev.h"

namespace {

// Tests and logs in one, so that callers need only an if. The maximum is inclusive: stage 15
// passes, stage 16 is logged.
bool InRange(const char* kind, u32 value, u32 max) {
  if (value <= max) return true;
  std::fprintf(stderr, "[gx] %s out of range: %u (max %u), ignoring\n", kind, value, max);
  return false;
}
bool IsStage(u32 value) { return InRange("TEV stage", value, 15); }
// The same bound serves the output of the color and alpha operations and the target of the two
// color setters.
bool IsRegister(u32 value) { return InRange("TEV register", value, 3); }
bool IsKonstant(u32 value) { return InRange("TEV konstant color", value, 3); }
bool IsSwapTable(u32 value) { return InRange("TEV swap selector", value, 3); }

// The console's value for none.
u32 ZeroIfNull(u32 id) { return id == 0xFF ? 0 : id; }

}  // namespace

void GX__SetNumTevStages_801722a8(u32 count) {
  // A count rather than an index, so 16 is valid here although the last stage is 15.
  if (count <= 16) return PlainCall(GXSetNumTevStages, count);
  std::fprintf(stderr, "[gx] GXSetNumTevStages: invalid count %u, ignoring\n", count);
}
void GX__SetTevOp_80171c4c(u32 stage, u32 mode) {
  if (IsStage(stage)) PlainCall(GXSetTevOp, stage, mode);
}
void GX__SetTevOrder_8017214c(u32 stage, u32 coord, u32 map, u32 channel) {
  if (IsStage(stage)) PlainCall(GXSetTevOrder, stage, coord, map, channel);
}
void GX__SetTevColorIn_80171ce0(u32 stage, u32 a, u32 b, u32 c, u32 d) {
  if (IsStage(stage)) PlainCall(GXSetTevColorIn, stage, a, b, c, d);
}
void GX__SetTevAlphaIn_80171d20(u32 stage, u32 a, u32 b, u32 c, u32 d) {
  if (IsStage(stage)) PlainCall(GXSetTevAlphaIn, stage, a, b, c, d);
}
void GX__SetTevColorOp_80171d60(u32 stage, u32 op, u32 bias, u32 scale, u32 clamp, u32 out) {
  // A bad stage ends the test, so at most one line is logged. Either bad index drops the whole
  // call.
  if (IsStage(stage) && IsRegister(out))
    PlainCall(GXSetTevColorOp, stage, op, bias, scale, clamp, out);
}
void GX__SetTevAlphaOp_80171db8(u32 stage, u32 op, u32 bias, u32 scale, u32 clamp, u32 out) {
  if (IsStage(stage) && IsRegister(out))
    PlainCall(GXSetTevAlphaOp, stage, op, bias, scale, clamp, out);
}
void GX__SetTevColor_80171e10(u32 tevRegister, u32 color) {
  if (IsRegister(tevRegister)) PlainCall(GXSetTevColor, tevRegister, color);
}
void GX__SetTevColorS10_80171e70(u32 tevRegister, u32 color) {
  if (IsRegister(tevRegister)) PlainCall(GXSetTevColorS10, tevRegister, color);
}
void GX__SetTevKColor_80171ed4(u32 konstant, u32 color) {
  if (IsKonstant(konstant)) PlainCall(GXSetTevKColor, konstant, color);
}
void GX__SetTevKColorSel_80171f30(u32 stage, u32 selector) {
  if (IsStage(stage)) PlainCall(GXSetTevKColorSel, stage, selector);
}
void GX__SetTevKAlphaSel_80171f80(u32 stage, u32 selector) {
  if (IsStage(stage)) PlainCall(GXSetTevKAlphaSel, stage, selector);
}
void GX__SetTevSwapModeTable_8017200c(u32 table, u32 red, u32 green, u32 blue, u32 alpha) {
  if (IsSwapTable(table)) PlainCall(GXSetTevSwapModeTable, table, red, green, blue, alpha);
}
void GX__SetTevSwapMode_80171fd0(u32 stage, u32 colorTable, u32 textureTable) {
  if (IsStage(stage) && IsSwapTable(colorTable) && IsSwapTable(textureTable))
    PlainCall(GXSetTevSwapMode, stage, colorTable, textureTable);
}

void GX__SetIndTexOrder_80171a6c(u32 stage, u32 coord, u32 map) {
  // Only 0xFF is replaced: coordinate 0xFF with map 3 is sent as 0 and 3.
  PlainCall(GXSetIndTexOrder, stage, ZeroIfNull(coord), ZeroIfNull(map));
}
void GX__SetTevIndWarp_80171ba0(u32 stage, u32 indirectStage, u32 signedOffsets, u32 replace,
                                u32 matrix) {
  // Clamped, so the call still takes effect: stage 20 lands on 15, and indirect stage 7 on 3.
  PlainCall(GXSetTevIndWarp, std::min(stage, 15u), std::min(indirectStage, 3u), signedOffsets,
            replace, matrix);
}
void GX__SetTevIndirect_801717ac(u32 stage, u32 indirectStage, u32 format, u32 bias, u32 matrix,
                                 u32 wrapS, u32 wrapT, u32 addPrevious, u32 unwarpedLod,
                                 u32 alpha) {
  // The same clamping as for the warp; the other arguments aren't touched.
  PlainCall(GXSetTevIndirect, std::min(stage, 15u), std::min(indirectStage, 3u), format, bias,
            matrix, wrapS, wrapT, addPrevious, unwarpedLod, alpha);
}
