/*
 * Keeps the frame interpolation rate in an atomic, where 0 stands for any rate not accepted.
 */
#include "ochre/core/frame_interpolation.h"

#include <atomic>

namespace ochre::gx {
namespace {
std::atomic<u32> g_frameInterpolationFps{0};
}

void set_frame_interpolation_fps(u32 fps) {
  g_frameInterpolationFps = fps == 120 || fps == 180 || fps == 240 ? fps : 0;
}

u32 frame_interpolation_fps() { return g_frameInterpolationFps; }

}  // namespace ochre::gx
