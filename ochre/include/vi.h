// The console video interface, as far as it decides size and shape of the picture.
#pragma once

#include "platform/types.h"

// Host byte order, in the field order of the console's library.
struct GXRenderModeObj {
  u32 viTVmode;  // bits 2-4: TV format
  u16 fbWidth;
  u16 efbHeight;
  u16 xfbHeight;
  u16 viXOrigin;
  u16 viYOrigin;
  u16 viWidth;
  u16 viHeight;
  u32 xFBmode;
  u8 field_rendering;
  u8 aa;
  u8 sample_pattern[12][2];
  u8 vfilter[7];
};

extern "C" {
void VIConfigure(const GXRenderModeObj* mode);
// How many times larger than the game's frame buffer is drawn; 0: as the window wants it.
// Also before ochre_initialize.
void VISetFrameBufferScale(f32 scale);
void VILockAspectRatio(int width, int height);
void VIUnlockAspectRatio();
}
