// The graphics library's framebuffer functions: display lists, parameters of copies, and copies.
//
// They belong to the thread that owns the command stream. Destinations are host pointers as
// Memory::GetPointer gives them.
#pragma once

#include "gx/gx_objects.h"
#include "vi.h"

extern "C" {

// --- Display lists --------------------------------------------------------------------------------

void GXBeginDisplayList(void* list, u32 size);
u32 GXEndDisplayList();  // the length, padded to 32 bytes
void GXCallDisplayList(const void* list, u32 size);
void GXCallDisplayListLE(const void* list, u32 size);  // little-endian commands

// --- Parameters of copies -----------------------------------------------------------------------

void GXSetDispCopySrc(u16 left, u16 top, u16 width, u16 height);
void GXSetTexCopySrc(u16 left, u16 top, u16 width, u16 height);
void GXSetDispCopyDst(u16 width, u16 height);
// `mipmap`: half the size, box filtered.
void GXSetTexCopyDst(u16 width, u16 height, GXTexFmt format, u8 mipmap);
void GXSetDispCopyFrame2Field(u32 mode);
void GXSetCopyClamp(u32 clamp);  // bit 0 top, bit 1 bottom
u32 GXSetDispCopyYScale(f32 scale);  // number of lines that the copy will have
void GXSetCopyClear(GXColor color, u32 z);
// Null keeps the pattern or the weights; a clear flag replaces them by the neutral ones.
void GXSetCopyFilter(u8 antialias, const u8 samplePattern[12][2], u8 verticalFilter,
                     const u8 weights[7]);
void GXSetDispCopyGamma(u32 gamma);
void GXClearBoundingBox();
void GXReadBoundingBox(u16* left, u16* right, u16* top, u16* bottom);  // each may be null
void GXAdjustForOverscan(const GXRenderModeObj* in, GXRenderModeObj* out, u16 horizontal, u16 vertical);
u32 GXGetNumXfbLines(u16 efbHeight, f32 scale);
f32 GXGetYScaleFactor(u16 efbHeight, u16 xfbHeight);

// --- Copies to a texture --------------------------------------------------------------------------

void GXCopyTex(void* destination, u8 clear);
void GXCopyTexWithParams(void* destination, u8 clear, u16 left, u16 top, u16 width, u16 height,
                         u16 destinationWidth, u16 destinationHeight, GXTexFmt format, u8 half);

// --- Copies to the screen ---------------------------------------------------------------------------

void GXCopyDisp(void* destination, u8 clear);
// Keeps the picture under its address. `lines`: the first rows only; 0 = all.
void GXCopyDispTracked(void* destination, u8 clear, u32 lines);
void GXCopyDispTrackedWithParams(void* destination, u8 clear, u32 lines, u16 left, u16 top,
                                 u16 width, u16 height, u16 destinationWidth, u16 destinationHeight);
// Shows the picture last copied to that address. False: there is none. Any thread.
bool GXSelectTrackedDisplayCopy(const void* destination);

}  // extern "C"
