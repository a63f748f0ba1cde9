// The console's video interface, as far as the renderer has to know of it.
#include "vi.h"

#include "ochre/core/video_mode.h"
#include "ochre/window/window.h"

using namespace ochre;

void VIConfigure(const GXRenderModeObj* mode) {
  if (vi::set_mode(*mode)) window::request_frame_buffer_resize();
}

void VISetFrameBufferScale(f32 scale) { window::set_frame_buffer_scale(scale); }
void VILockAspectRatio(int width, int height) { window::lock_present_aspect_ratio(width, height); }
void VIUnlockAspectRatio() { window::unlock_present_aspect_ratio(); }
