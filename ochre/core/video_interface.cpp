/*
 * Keeps the last render mode the game configured and derives the frame buffer size and the pixel
 * aspect from it. VIConfigure stores a copy and asks the window for a resize when the derived size
 * changed; the other VI functions pass straight on to the window.
 */
#include "ochre/core/video_interface.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "ochre/window/window.h"
#include "vi.h"

namespace ochre::vi {
namespace {

constexpr u32 kLeastWidth = 640;
constexpr u32 kLeastHeight = 528;
constexpr u32 kTvPal = 1;

std::mutex g_viMutex;
std::optional<GXRenderModeObj> g_mode;  // under g_viMutex

}  // namespace

gfx::Size configured_fb_size() {
  const std::lock_guard lock(g_viMutex);
  if (!g_mode) return {kLeastWidth, kLeastHeight};
  return {std::max<u32>(g_mode->fbWidth, kLeastWidth),
          std::max<u32>(g_mode->efbHeight, kLeastHeight)};
}

f32 present_aspect_correction() {
  const std::lock_guard lock(g_viMutex);
  if (!g_mode || g_mode->viWidth == 0 || g_mode->viHeight == 0) return 1;
  // Bits 2 to 4 hold the format: a viTVmode of 4 gives 1, which is PAL with 576 lines.
  const u32 format = (g_mode->viTVmode >> 2) & 7;
  const f32 lines = format == kTvPal ? 576 : 480;
  return static_cast<f32>(g_mode->viWidth) / 640 * (lines / static_cast<f32>(g_mode->viHeight));
}

}  // namespace ochre::vi

using namespace ochre;

void VIConfigure(const GXRenderModeObj* mode) {
  const gfx::Size before = vi::configured_fb_size();
  {
    // Held for the copy alone: configured_fb_size takes the same mutex, which is not recursive.
    const std::lock_guard lock(vi::g_viMutex);
    vi::g_mode = *mode;
  }
  if (vi::configured_fb_size() != before) window::request_frame_buffer_resize();
}

void VISetFrameBufferScale(f32 scale) { window::set_frame_buffer_scale(scale); }
void VILockAspectRatio(int width, int height) { window::lock_present_aspect_ratio(width, height); }
void VIUnlockAspectRatio() { window::unlock_present_aspect_ratio(); }
