// How many pictures go between two frames. The host's functions for it are in
// frame_interpolation.h.
#pragma once

#include <atomic>

#include "platform/types.h"

namespace ochre::gx {

inline constexpr u32 kMostSamples = 3;

// For a frame that begins now.
u32 interpolation_samples();
// Once after report_producer_paced(false): the frame that ends now came too late to be delayed
// further.
bool take_late_frame();

// Since the rate was set. Any thread.
struct InterpolationCounters {
  std::atomic<u64> framesSealed{0};
  std::atomic<u64> framesLowMatch{0};
  std::atomic<u64> framesReplayUnsafe{0};
  std::atomic<u64> slotReductions{0};
  std::atomic<u64> lateSealDrops{0};
};
extern InterpolationCounters g_interpolationCounters;

}  // namespace ochre::gx
