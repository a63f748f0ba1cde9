/*
 * Decides how many pictures go between two frames. The rate sets the upper limit, and reports from
 * the game's thread move a target below it, one step per window of 60 frames. The latest report
 * also leaves a flag that the end of a frame takes.
 */
#include "ochre/interpolation/sample_pacing.h"

#include <algorithm>

#include "ochre/core/interpolation_rate.h"
#include "ochre/core/log.h"
#include "ochre/interpolation/frame_interpolation.h"

namespace ochre::gx {

InterpolationCounters g_interpolationCounters;

namespace {

constexpr Module Log{"ochre::gx::interp"};
constexpr u32 kWindowFrames = 60;

std::atomic<u32> s_interpolationSampleTarget{0};
std::atomic<bool> s_dropInterpolationAtSeal{false};

// The game's thread. Frames since the target was looked at, and how many of them came late.
struct PacingWindow {
  u32 frames = 0;
  u32 misses = 0;
};
PacingWindow s_pacingWindow;

// 120 gives 1, 180 gives 2 and 240 gives 3. Zero is handled first, as 0 / 60 - 1 would wrap around
// and end up as 3.
u32 SamplesOfRate(u32 fps) { return fps == 0 ? 0 : std::min(fps / 60 - 1, kMostSamples); }

// Of 60 frames, 45 or more misses lower the target and 15 or fewer raise it; between them it
// stays, so that it doesn't swing back and forth.
u32 NextTarget(u32 target, u32 most) {
  const auto [frames, misses] = s_pacingWindow;
  if (misses * 100 >= frames * 75 && target > 0) {
    ++g_interpolationCounters.slotReductions;
    Log.report(OCHRE_LOG_INFO,
               "interpolation slots reduced to {}: {}/{} frames overran their retrace budget",
               target - 1, misses, frames);
    return target - 1;
  }
  if (misses * 100 <= frames * 25 && target < most) {
    Log.report(OCHRE_LOG_INFO,
               "interpolation slots restored to {}: {}/{} frames overran their retrace budget",
               target + 1, misses, frames);
    return target + 1;
  }
  return target;
}

}  // namespace

void set_frame_interpolation_fps(u32 fps) {
  const u32 rate = fps == 120 || fps == 180 || fps == 240 ? fps : 0;
  detail::g_frameInterpolationFps = rate;
  s_interpolationSampleTarget = SamplesOfRate(rate);
  s_dropInterpolationAtSeal = false;
  s_pacingWindow = {};
  for (std::atomic<u64>* counter :
       {&g_interpolationCounters.framesSealed, &g_interpolationCounters.framesLowMatch,
        &g_interpolationCounters.framesReplayUnsafe, &g_interpolationCounters.slotReductions,
        &g_interpolationCounters.lateSealDrops}) {
    *counter = 0;
  }
}

void report_producer_paced(bool paced) {
  const u32 most = SamplesOfRate(detail::g_frameInterpolationFps);
  if (most == 0) {
    s_dropInterpolationAtSeal = false;
    s_pacingWindow = {};
    s_interpolationSampleTarget = 0;
    return;
  }
  // Overwritten by each report, so a frame in time cancels a late mark not yet taken.
  s_dropInterpolationAtSeal = !paced;
  ++s_pacingWindow.frames;
  if (!paced) ++s_pacingWindow.misses;
  if (s_pacingWindow.frames < kWindowFrames) return;
  s_interpolationSampleTarget =
      NextTarget(std::min(s_interpolationSampleTarget.load(), most), most);
  s_pacingWindow = {};
}

u32 interpolation_samples() {
  // The rate caps the target here too, so a target from a higher rate can't exceed it.
  return std::min(SamplesOfRate(detail::g_frameInterpolationFps),
                  s_interpolationSampleTarget.load());
}

// Reads and clears in one step, so one report drops one frame at most.
bool take_late_frame() { return s_dropInterpolationAtSeal.exchange(false); }

}  // namespace ochre::gx
