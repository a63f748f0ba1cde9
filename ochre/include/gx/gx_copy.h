// Copies from the embedded frame buffer (EFB), display lists, the bounding box.
//
// Rectangles count pixels of the game. Destinations are host pointers into guest memory, always as
// Memory::GetPointer gives them.
#pragma once

#include "gx/gx_objects.h"

struct GXRenderModeObj;

extern "C" {

// ---- What the next copy does ----
void GXSetDispCopySrc(u16 left, u16 top, u16 width, u16 height);
void GXSetTexCopySrc(u16 left, u16 top, u16 width, u16 height);
void GXSetDispCopyDst(u16 width, u16 height);
void GXSetTexCopyDst(u16 width, u16 height, GXTexFmt format, bool halfSize);
void GXSetDispCopyFrame2Field(u32 mode);
void GXSetCopyClamp(u32 clamp);      // bit 0 top, bit 1 bottom
u32 GXSetDispCopyYScale(f32 scale);  // lines of the copy
void GXSetCopyClear(GXColor color, u32 depth);
// Null arrays keep what was set before.
void GXSetCopyFilter(bool antialias, const u8 samplePattern[12][2], bool verticalFilter,
                     const u8 filter[7]);
void GXSetDispCopyGamma(u32 gamma);

// ---- Copies. `clear`: the rectangle is cleared afterwards. ----
void GXCopyDisp(void* destination, bool clear);
// `lines`: only the first ones; 0 is all.
void GXCopyDispTracked(void* destination, bool clear, u32 lines);
void GXCopyDispTrackedWithParams(void* destination, bool clear, u32 lines, u16 left, u16 top,
                                 u16 width, u16 height, u16 copyWidth, u16 copyHeight);
// Shows the copy last made to this address. False: there is none. Takes the GPU mutex.
bool GXSelectTrackedDisplayCopy(const void* destination);
void GXCopyTex(void* destination, bool clear);
void GXCopyTexWithParams(void* destination, bool clear, u16 left, u16 top, u16 width, u16 height,
                         u16 copyWidth, u16 copyHeight, GXTexFmt format, bool halfSize);

// ---- Line counts ----
void GXAdjustForOverscan(const GXRenderModeObj* in, GXRenderModeObj* out, u16 horizontal,
                         u16 vertical);
u32 GXGetNumXfbLines(u16 efbHeight, f32 scale);
f32 GXGetYScaleFactor(u16 efbHeight, u16 xfbHeight);

void GXClearBoundingBox();
void GXReadBoundingBox(u16* left, u16* right, u16* top, u16* bottom);  // each may be null

// ---- Display lists ----
void GXBeginDisplayList(void* buffer, u32 size);  // size: a multiple of 32
u32 GXEndDisplayList();                           // bytes recorded, a multiple of 32
void GXCallDisplayList(const void* list, u32 size);
void GXCallDisplayListLE(const void* list, u32 size);  // recorded little-endian

}  // extern "C"
