/*
 * Hands the setup of texture coordinates to the renderer and mirrors manual scales and biases into
 * the guest's GX data. A coordinate that the renderer doesn't have makes none of these calls reach
 * it. Where both sides are kept, the renderer is called first and WithGxData follows.
 */
#include <cstdio>

#include "drifmoor/gx/caller.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/gx/library_state.h"
#include "drifmoor/plain_call.h"
#include "gx/gx_texture.h"
#include "gx/gx_transform.h"

namespace {

// The game names coordinate 255 where it means none.
bool IsTexCoord(u32 coord) { return coord < GX_MAX_TEXCOORD; }

}  // namespace

void GX__SetTexCoordGen2_8016e37c(u32 coord, u32 type, u32 source, u32 matrix, u32 normalize,
                                  u32 postMatrix) {
  // An unknown source is logged but still passed on; the coordinate alone decides whether the call
  // is made.
  if (source > GX_TG_COLOR1) {
    const CpuContext caller = Caller();
    std::fprintf(stderr,
                 "[gx] GXSetTexCoordGen2 invalid src=%u dst=%u type=%u mtx=%u norm=%u post=%u "
                 "PC=0x%08X LR=0x%08X\n",
                 source, coord, type, matrix, normalize, postMatrix, caller.pc, caller.lr);
  }
  if (IsTexCoord(coord))
    PlainCall(GXSetTexCoordGen2, coord, type, source, matrix, normalize, postMatrix);
}

void GX__EnableTexOffsets_8016f37c(u32 coord, u32 line, u32 point) {
  if (IsTexCoord(coord)) PlainCall(GXEnableTexOffsets, coord, line, point);
}

void GX__SetTexCoordScaleManually_80171180(u32 coord, u32 enable, u32 scaleS, u32 scaleT) {
  if (!IsTexCoord(coord)) return;
  PlainCall(GXSetTexCoordScaleManually, coord, enable, scaleS, scaleT);
  WithGxData([&](GuestGxData gx) {
    // One bit for each coordinate: enabling coordinate 2 sets 0x4.
    gx.ManualTexCoordScales() = WithBits(gx.ManualTexCoordScales(), coord, 1, enable != 0);
    if (enable == 0) return;
    // Kept as the scale less one, so 256 is stored as 255. Bit 16 belongs to the bias.
    gx.TexCoordScaleS(coord) = WithBits(gx.TexCoordScaleS(coord), 0, 16, scaleS - 1);
    gx.TexCoordScaleT(coord) = WithBits(gx.TexCoordScaleT(coord), 0, 16, scaleT - 1);
    gx.PendingWrites() = 0;
  });
}

void GX__SetTexCoordBias_801711fc(u32 coord, u32 biasS, u32 biasT) {
  if (!IsTexCoord(coord)) return;
  PlainCall(GXSetTexCoordBias, coord, biasS, biasT);
  WithGxData([&](GuestGxData gx) {
    gx.TexCoordScaleS(coord) = WithBits(gx.TexCoordScaleS(coord), 16, 1, biasS != 0);
    gx.TexCoordScaleT(coord) = WithBits(gx.TexCoordScaleT(coord), 16, 1, biasT != 0);
    // The shift binds before the mask, so this tests the coordinate's own bit.
    if ((gx.ManualTexCoordScales() >> coord & 1) != 0) gx.PendingWrites() = 0;
  });
}
