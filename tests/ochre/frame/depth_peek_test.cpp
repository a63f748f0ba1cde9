// Depths of the picture, read by the processor in the game's own pixels.
#include <gtest/gtest.h>

#include <cmath>

#include "gx/gx_copy.h"
#include "gx/gx_render_space.h"
#include "ochre/pass/depth_peek.h"
#include "platform/precise_sleep.h"
#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

namespace depth_peek = ochre::gfx::depth_peek;
using test::CommandBytes;
using test::TestRenderer;

// SteadyNanos counts nanoseconds. 64 bits are needed because 5000 * kMillisecond is already
// 5,000,000,000.
constexpr s64 kMillisecond = 1'000'000;
// Bit 0 turns the depth test on, the compare function starts at bit 1 and bit 4 lets depth be
// written. With GX_ALWAYS the rectangle drawn last sets the depth, nearer or not.
constexpr u32 kDepthAlwaysWritten = 1 | GX_ALWAYS << 1 | 1 << 4;

// A near rectangle before something farther. Then the picture is shown, which clears the buffer.
void Frame(TestRenderer& renderer, f32 nearDepth = 0.25) {
  renderer.BeginFrame();
  CommandBytes commands;
  commands.FlatState().Bp(0x40, kDepthAlwaysWritten);
  // Rows from 400 down are left undrawn, so they keep the cleared depth of 1 that the first test
  // expects at row 527.
  commands.FlatRectangle(0, 0, 640, 400, 0.75, 0x0000FFFF);
  commands.FlatRectangle(100, 60, 200, 40, nearDepth, 0xC86432FF);
  renderer.Decode(commands);
  GXCopyDisp(nullptr, true);
  renderer.EndFrame();
}

// The depth from 0 to 1 once it has come; -1: never.
f64 DepthAt(u16 x, u16 y) {
  // The wait ends after five seconds. The -1 it then returns is no possible depth, so the caller's
  // comparison fails instead of the test hanging.
  const s64 end = platform::SteadyNanos() + 5000 * kMillisecond;
  u32 z = 0;
  while (!depth_peek::read_latest(x, y, z)) {
    if (platform::SteadyNanos() > end) return -1;
    depth_peek::poll();
  }
  // Depths have 24 bits, so the divisor is 2^24: 0x400000 becomes 0.25, and the largest value,
  // 0xFFFFFF, falls short of 1 by about 6e-8, within the tolerance of 1e-6.
  return z / 16777216.0;
}

TEST(DepthPeek, ReadsTheGamesPixelsHoweverTheyAreDrawn) {
  struct Case {
    const char* name;
    TestRenderer::Options options;
    u32 policy;
  };
  const Case cases[] = {
      {"as the game counts", {}, OCHRE_VIEWPORT_FIT},
      {"twice as large, on the worker", {.scale = 2, .overlap = true}, OCHRE_VIEWPORT_FIT},
      {"several samples", {.msaa = 4}, OCHRE_VIEWPORT_FIT},
      {"stretched", {.scale = 0, .windowWidth = 1200}, OCHRE_VIEWPORT_FILL},
      {"unscaled", {.scale = 2}, OCHRE_VIEWPORT_PASS_THROUGH},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // Each case needs its own renderer that starts without the snapshot of the case before, or the
    // "nobody asked" check would fail from the second case on.
    TestRenderer renderer(c.options);
    OchreSetViewportPolicy(c.policy);
    Frame(renderer);
    // A marker: reads that fail must leave the output as it was, which the last check of the case
    // confirms.
    u32 untouched = 7;
    EXPECT_FALSE(depth_peek::read_latest(0, 0, untouched)) << "nobody asked";
    depth_peek::request_snapshot();
    Frame(renderer);
    struct Pixel {
      u16 x, y;
      f64 depth;
    };
    // The pixels lie in pairs on both sides of the near rectangle's edges, at columns 100 and 300
    // and rows 60 and 100. They are given in the game's pixels, so the same list holds at every
    // scale.
    const Pixel pixels[] = {{98, 80, 0.75},   {101, 80, 0.25}, {298, 80, 0.25}, {301, 80, 0.75},
                            {200, 58, 0.75},  {200, 61, 0.25}, {200, 98, 0.25}, {200, 101, 0.75},
                            {639, 398, 0.75}, {0, 527, 1}};
    for (const Pixel& pixel : pixels)
      EXPECT_NEAR(DepthAt(pixel.x, pixel.y), pixel.depth, 1e-6) << pixel.x << ", " << pixel.y;
    EXPECT_FALSE(depth_peek::read_latest(640, 0, untouched));
    EXPECT_FALSE(depth_peek::read_latest(0, 528, untouched));
    EXPECT_EQ(untouched, 7u);
    OchreSetViewportPolicy(OCHRE_VIEWPORT_FIT);
  }
}

TEST(DepthPeek, KeepsToThirtyInASecondAndServesEveryRequest) {
  TestRenderer renderer;
  Frame(renderer);  // compiles
  const s64 start = platform::SteadyNanos();
  // A request that came too soon stays pending and adds 0; one that was taken adds 1. The loop
  // ends at the fourth snapshot taken.
  for (u32 served = 0; served < 4; served += !depth_peek::testing::snapshot_requested()) {
    depth_peek::request_snapshot();
    Frame(renderer);
  }
  // Four snapshots have three gaps between them, each at least 33 ms, so 99 ms must have passed.
  EXPECT_GE(platform::SteadyNanos() - start, 3 * 33 * kMillisecond);

  // One that came too soon is taken later, and shows that later frame.
  depth_peek::request_snapshot();
  while (depth_peek::testing::snapshot_requested()) Frame(renderer, 0.5);
  const s64 end = platform::SteadyNanos() + 5000 * kMillisecond;
  // DepthAt succeeds at once with the older snapshot's 0.25, so the loop waits for the value to
  // change, not just for a read to succeed.
  while (std::abs(DepthAt(200, 80) - 0.5) > 1e-6 && platform::SteadyNanos() < end)
    depth_peek::poll();
  EXPECT_NEAR(DepthAt(200, 80), 0.5, 1e-6);
}

TEST(DepthPeek, GivesTwentyFourBitsUntilItIsForgotten) {
  // Pixels go row by row, so (1, 1) is the fourth value. Its top byte, 0xFF, must not show up in
  // the 24 bits read back.
  depth_peek::testing::set_latest(2, 2, {1, 2, 3, 0xFF123456});
  u32 z = 0;
  EXPECT_TRUE(depth_peek::read_latest(1, 1, z));
  EXPECT_EQ(z, 0x123456u);
  EXPECT_FALSE(depth_peek::read_latest(2, 0, z));
  depth_peek::testing::reset();
  EXPECT_FALSE(depth_peek::read_latest(1, 1, z));
  EXPECT_EQ(z, 0x123456u);
}

}  // namespace
