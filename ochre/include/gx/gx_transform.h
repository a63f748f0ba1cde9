// Matrices, projection, viewport, lights and texture-coordinate generation.
#pragma once

#include "gx/gx_objects.h"

struct GXLightObj {
  GXColor color;
  // Coefficients of a0 + a1 * c + a2 * c * c, with c the cosine of the angle to the light's axis.
  // 1, 0, 0 means no falloff by angle.
  f32 angleAttn[3];
  // Coefficients of k0 + k1 * d + k2 * d * d over the distance d, by which the angle term is
  // divided; all three zero would divide by zero.
  f32 distAttn[3];
  f32 pos[3];
  f32 dir[3];  // towards the light
};

extern "C" {

// ---- Matrices ----
void GXLoadPosMtxImm(const f32 matrix[3][4], u32 id);
void GXLoadNrmMtxImm(const f32 matrix[3][4], u32 id);  // the 3 x 3 part
// With GX_MTX2x4 only the first two rows count. Ids step by three, as in GXTexMtx.
void GXLoadTexMtxImm(const f32 matrix[3][4], u32 id, GXTexMtxType type);
// Applies to vertices that bring no GX_VA_PNMTXIDX of their own.
void GXSetCurrentMtx(u32 id);
void GXSetProjection(const f32 matrix[4][4], GXProjectionType type);
// Type (0 perspective), then the six parameters.
void GXSetProjectionv(const f32* values);
// Needs room for seven floats, laid out as GXSetProjectionv takes them.
void GXGetProjectionv(f32* values);
void GXProject(f32 x, f32 y, f32 z, const f32 matrix[3][4], const f32* projection,
               const f32* viewport, f32* screenX, f32* screenY, f32* screenZ);

// ---- Viewport and clipping, in the game's pixels ----
void GXSetViewport(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ);
void GXSetViewportJitter(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ, u32 field);
// Needs room for six floats, in the order of the parameters of GXSetViewport.
void GXGetViewportv(f32* values);
void GXSetZScaleOffset(f32 scale, f32 offset);
void GXSetScissor(u32 left, u32 top, u32 width, u32 height);
void GXGetScissor(u32* left, u32* top, u32* width, u32* height);
void GXSetScissorBoxOffset(s32 x, s32 y);
void GXSetCullMode(GXCullMode mode);
void GXGetCullMode(GXCullMode* mode);
void GXSetClipMode(u32 mode);
void GXSetCoPlanar(bool enable);

// ---- Lights ----
void GXInitLightAttn(GXLightObj* light, f32 a0, f32 a1, f32 a2, f32 k0, f32 k1, f32 k2);
void GXInitLightAttnA(GXLightObj* light, f32 a0, f32 a1, f32 a2);
void GXInitLightAttnK(GXLightObj* light, f32 k0, f32 k1, f32 k2);
// Derives the three angle coefficients, so it and GXInitLightAttnA replace each other's result;
// the later call wins.
void GXInitLightSpot(GXLightObj* light, f32 cutoffDegrees, GXSpotFn function);
void GXInitLightDistAttn(GXLightObj* light, f32 distance, f32 brightness, GXDistAttnFn function);
void GXInitLightPos(GXLightObj* light, f32 x, f32 y, f32 z);
void GXInitLightDir(GXLightObj* light, f32 x, f32 y, f32 z);
void GXInitLightColor(GXLightObj* light, GXColor color);
// A specular light keeps its half-angle vector in the direction fields, so GXInitLightDir must not
// follow.
void GXInitSpecularDir(GXLightObj* light, f32 x, f32 y, f32 z);
void GXInitSpecularDirHA(GXLightObj* light, f32 x, f32 y, f32 z, f32 halfX, f32 halfY, f32 halfZ);
void GXGetLightAttnA(const GXLightObj* light, f32* a0, f32* a1, f32* a2);
void GXGetLightAttnK(const GXLightObj* light, f32* k0, f32* k1, f32* k2);
void GXGetLightPos(const GXLightObj* light, f32* x, f32* y, f32* z);
void GXGetLightDir(const GXLightObj* light, f32* x, f32* y, f32* z);
void GXGetLightColor(const GXLightObj* light, GXColor* color);
// Light 3 is passed as 1 << 3 = 8. The lightMask of GXSetChanCtrl uses the same bits, so lights 0
// and 3 together are 9.
void GXLoadLightObjImm(const GXLightObj* light, u32 idBit);  // 1 << number of the light

// ---- Colour channels ----
void GXSetNumChans(u8 count);
void GXSetChanAmbColor(GXChannelID channel, GXColor color);
void GXSetChanMatColor(GXChannelID channel, GXColor color);
void GXSetChanCtrl(GXChannelID channel, bool lighting, GXColorSrc ambient, GXColorSrc material,
                   u32 lightMask, GXDiffuseFn diffuse, GXAttnFn attenuation);

// ---- Texture coordinates, lines and points ----
void GXSetNumTexGens(u8 count);
// The source is multiplied by the matrix, normalised if asked, and then multiplied by the post
// matrix, whose ids are those of GXPTTexMtx; GX_PTIDENTITY leaves the result as it is.
void GXSetTexCoordGen2(GXTexCoordID coord, GXTexGenType type, GXTexGenSrc source, u32 matrix,
                       bool normalize, u32 postMatrix);
void GXSetLineWidth(u8 width, u32 texOffset);  // sizes in sixths of a pixel
void GXGetLineWidth(u8* width, u32* texOffset);
void GXSetPointSize(u8 size, u32 texOffset);
void GXGetPointSize(u8* size, u32* texOffset);
void GXEnableTexOffsets(GXTexCoordID coord, bool line, bool point);

}  // extern "C"
