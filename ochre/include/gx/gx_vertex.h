// Vertex layout, vertex arrays and immediate-mode drawing.
//
// One thread drives the whole graphics library: the producer of the command stream.
#pragma once

#include "gx/gx_enums.h"

struct GXVtxDescList {
  GXAttr attr;
  GXAttrType type;
};

struct GXVtxAttrFmtList {
  GXAttr attr;
  GXCompCnt cnt;
  GXCompType type;
  u8 frac;
};

extern "C" {

// ---- Layout. Lists end with GX_VA_NULL. ----
void GXSetVtxDesc(GXAttr attr, GXAttrType type);
void GXSetVtxDescv(const GXVtxDescList* list);
void GXClearVtxDesc();  // only a direct position is left
void GXSetSourceVtxDesc(GXAttr attr, GXAttrType type);
void GXSetVtxAttrFmt(GXVtxFmt format, GXAttr attr, GXCompCnt count, GXCompType type, u8 frac);
void GXSetVtxAttrFmtv(GXVtxFmt format, const GXVtxAttrFmtList* list);
void GXGetVtxDesc(GXAttr attr, GXAttrType* type);
void GXGetVtxDescv(GXVtxDescList* list);  // room for 23 entries
void GXGetVtxAttrFmt(GXVtxFmt format, GXAttr attr, GXCompCnt* count, GXCompType* type, u8* frac);
void GXGetVtxAttrFmtv(GXVtxFmt format, GXVtxAttrFmtList* list);  // room for 13 entries

// The array is read when a draw uses it, not now. After its contents change: GXInvalidateVtxCache.
void GXSetArray(GXAttr attr, const void* data, u32 size, u8 stride, bool littleEndian);
void GXInvalidateVtxCache();

// Changes whenever the layout may have. Compare it before reusing a layout set earlier.
u64 GXOchreVtxStateEpoch();

// ---- Draws: GXBegin, then `count` vertices in attribute order, then GXEnd. Values are converted
// to what the vertex format declares; those of absent or indexed attributes are dropped. ----
void GXBegin(GXPrimitive primitive, GXVtxFmt format, u16 count);
void GXEnd();

void GXPosition3f32(f32 x, f32 y, f32 z);
void GXPosition3u16(u16 x, u16 y, u16 z);
void GXPosition3s16(s16 x, s16 y, s16 z);
void GXPosition3u8(u8 x, u8 y, u8 z);
void GXPosition3s8(s8 x, s8 y, s8 z);
void GXPosition2f32(f32 x, f32 y);
void GXPosition2u16(u16 x, u16 y);
void GXPosition2s16(s16 x, s16 y);
void GXPosition2u8(u8 x, u8 y);
void GXPosition2s8(s8 x, s8 y);
void GXPosition1x16(u16 index);
void GXPosition1x8(u8 index);

void GXNormal3f32(f32 x, f32 y, f32 z);
void GXNormal3u16(u16 x, u16 y, u16 z);
void GXNormal3s16(s16 x, s16 y, s16 z);
void GXNormal3u8(u8 x, u8 y, u8 z);
void GXNormal3s8(s8 x, s8 y, s8 z);
void GXNormal1x16(u16 index);
void GXNormal1x8(u8 index);

void GXColor4u8(u8 r, u8 g, u8 b, u8 a);
void GXColor3u8(u8 r, u8 g, u8 b);
void GXColor1u32(u32 rgba);
void GXColor1u16(u16 rgb565);
void GXColor4f32(f32 r, f32 g, f32 b, f32 a);
void GXColor1x16(u16 index);
void GXColor1x8(u8 index);

void GXTexCoord2f32(f32 s, f32 t);
void GXTexCoord2u16(u16 s, u16 t);
void GXTexCoord2s16(s16 s, s16 t);
void GXTexCoord2u8(u8 s, u8 t);
void GXTexCoord2s8(s8 s, s8 t);
void GXTexCoord1f32(f32 s);
void GXTexCoord1u16(u16 s);
void GXTexCoord1s16(s16 s);
void GXTexCoord1u8(u8 s);
void GXTexCoord1s8(s8 s);
void GXTexCoord1x16(u16 index);
void GXTexCoord1x8(u8 index);

void GXMatrixIndex1u8(GXAttr attr, u8 index);

// Raw stream bytes, big-endian, without conversion.
void GXCmd1u8(u8 value);
void GXCmd1u16(u16 value);
void GXCmd1u32(u32 value);
void GXCmd1u64(u64 value);
void GXParam1u8(u8 value);
void GXParam1s8(s8 value);
void GXParam1u16(u16 value);
void GXParam1s16(s16 value);
void GXParam1u32(u32 value);
void GXParam1s32(s32 value);
void GXParam1f32(f32 value);
void GXParam3f32(f32 x, f32 y, f32 z);
void GXParam4f32(f32 x, f32 y, f32 z, f32 w);

}  // extern "C"
