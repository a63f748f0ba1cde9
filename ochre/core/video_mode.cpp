/*
 * Remembers the game's render mode under a mutex and works out from it the frame buffer size and
 * the pixel aspect.
 */
#include "ochre/core/video_mode.h"

#include <algorithm>
#include <mutex>
#include <optional>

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
  // Width and height are raised separately: 640 x 480 becomes 640 x 528, while 720 x 574 stays.
  return {std::max<u32>(g_mode->fbWidth, kLeastWidth),
          std::max<u32>(g_mode->efbHeight, kLeastHeight)};
}

f32 present_aspect_correction() {
  const std::lock_guard lock(g_viMutex);
  if (!g_mode || g_mode->viWidth == 0 || g_mode->viHeight == 0) return 1;
  const u32 format = (g_mode->viTVmode >> 2) & 7;
  const f32 lines = format == kTvPal ? 576 : 480;
  // A picture 704 wide and 480 high in a 480-line format gives 1.1 * 1 = 1.1.
  return static_cast<f32>(g_mode->viWidth) / 640 * (lines / static_cast<f32>(g_mode->viHeight));
}

bool set_mode(const GXRenderModeObj& mode) {
  const gfx::Size before = configured_fb_size();
  {
    const std::lock_guard lock(g_viMutex);
    g_mode = mode;
  }
  // Compares the derived sizes, so a first mode of 640 x 480 counts as no change from the default.
  return configured_fb_size() != before;
}

}  // namespace ochre::vi
