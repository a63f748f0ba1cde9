// How many pictures go between frames when the game is late.
#include <gtest/gtest.h>

#include "ochre.h"
#include "ochre/interpolation/frame_interpolation.h"

namespace {

using namespace ochre::gx;

OchreFrameInterpolationDiagnostics Diagnostics() {
  OchreFrameInterpolationDiagnostics diagnostics;
  get_frame_interpolation_diagnostics(diagnostics);
  return diagnostics;
}

// The late frames come first, the punctual ones after them.
void Play(u32 frames, u32 late) {
  for (u32 i = 0; i < frames; ++i) report_producer_paced(i >= late);
}

TEST(Pacing, LateFramesGetFewerPictures) {
  struct Rate {
    u32 asked, rate, pictures;
  };
  // A rate that is kept gives rate / 60 - 1 pictures: 180 gives 2. 60 leaves none to add, and 144
  // is no multiple of 60; both end as 0.
  for (const Rate& r : {Rate{120, 120, 1}, {180, 180, 2}, {240, 240, 3}, {60, 0, 0}, {144, 0, 0}}) {
    set_frame_interpolation_fps(r.asked);
    EXPECT_EQ(Diagnostics().targetFps, r.rate);
    EXPECT_EQ(Diagnostics().slotLimit, r.pictures);
  }
  set_frame_interpolation_fps(180);
  struct Window {
    u32 late, pictures;
  };
  // The limit carries over from window to window: 45 late frames take a picture away, 15 or fewer
  // give one back, and anything between changes nothing. It stays within 0 and the 2 that 180
  // allows.
  for (const Window& w :
       {Window{44, 2}, {45, 1}, {30, 1}, {60, 0}, {60, 0}, {16, 0}, {15, 1}, {0, 2}, {0, 2}}) {
    Play(60, w.late);
    EXPECT_EQ(Diagnostics().slotLimit, w.pictures) << w.late << " of 60 late";
  }
  // From 2 to 1 and from 1 to 0; a bad window at 0 counts no more.
  EXPECT_EQ(Diagnostics().slotReductions, 2u);
  set_frame_interpolation_fps(120);
  EXPECT_EQ(Diagnostics().slotReductions, 0u);
  // Only the frame that is late goes without.
  for (const bool paced : {true, false, true}) {
    begin_frame_interpolation();
    report_producer_paced(paced);
    finalize_frame_interpolation();
    EXPECT_EQ(interpolated_frame_count(), paced ? 1u : 0u);
  }
  EXPECT_EQ(Diagnostics().lateSealDrops, 1u);
  EXPECT_EQ(Diagnostics().framesSealed, 2u);
  set_frame_interpolation_fps(0);
}

}  // namespace
