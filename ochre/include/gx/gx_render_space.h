// Extensions for host code that works in pixels of the render target.
#pragma once

#include "platform/types.h"

// How the game's picture meets the window.
enum OchreViewportPolicy : u32 {
  OCHRE_VIEWPORT_FIT = 0,           // keeps its shape
  OCHRE_VIEWPORT_FILL = 1,          // fills the whole surface
  OCHRE_VIEWPORT_PASS_THROUGH = 2,  // game coordinates are render coordinates
  OCHRE_VIEWPORT_16_9 = 3,          // the render frame buffer is 16:9
};

extern "C" {

void OchreSetViewportPolicy(u32 policy);
// Each pointer may be null.
void OchreGetRenderSize(u32* width, u32* height);
void OchreGetSurfaceSize(u32* width, u32* height);

void GXSetViewportRender(f32 left, f32 top, f32 width, f32 height, f32 nearZ, f32 farZ);
void GXSetScissorRender(u32 left, u32 top, u32 width, u32 height);
// Fits the game's viewport into a centred area of this shape, until restored.
void GXSetViewportScissorRenderSafeArea(f32 aspect);
void GXRestoreViewportScissorRender();
void GXSetTexCopySrcRender(u16 left, u16 top, u16 width, u16 height);

// Draws go to an off-screen target in between.
void GXCreateFrameBuffer(u32 width, u32 height);
void GXRestoreFrameBuffer();

// For GPU debuggers.
void GXPushDebugGroup(const char* name);
void GXPopDebugGroup();
void GXInsertDebugMarker(const char* name);

}  // extern "C"
