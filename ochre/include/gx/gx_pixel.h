// The pixel engine: fog, tests, blending and the format of the frame buffer.
#pragma once

#include "gx/gx_objects.h"

extern "C" {

void GXSetFog(GXFogType type, f32 startZ, f32 endZ, f32 nearZ, f32 farZ, GXColor color);
void GXSetFogColor(GXColor color);
// `table`: ten values; unused when off.
void GXSetFogRangeAdj(bool enable, u16 center, const u16* table);

void GXSetAlphaCompare(GXCompare comp0, u8 ref0, GXAlphaOp op, GXCompare comp1, u8 ref1);
void GXSetZMode(bool compare, GXCompare function, bool update);
void GXSetZCompLoc(bool beforeTexturing);
void GXSetZTexture(GXZTexOp op, GXTexFmt format, u32 bias);

void GXSetBlendMode(GXBlendMode mode, GXBlendFactor source, GXBlendFactor destination,
                    GXLogicOp op);
void GXSetColorUpdate(bool enable);
void GXSetAlphaUpdate(bool enable);
void GXSetDither(bool enable);
void GXSetDstAlpha(bool enable, u8 alpha);

void GXSetPixelFmt(GXPixelFmt format, GXZFmt16 zFormat);
void GXSetFieldMask(bool odd, bool even);
void GXSetFieldMode(bool fieldMode, bool halfAspect);

}  // extern "C"
