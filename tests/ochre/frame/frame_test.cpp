// Frames through the whole renderer: command bytes in, pixels out.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "ochre/frame/frame.h"
#include "ochre/pass/recording.h"
#include "ochre/staging/staging_set.h"
#include "ochre/texture/pass_preparation.h"
#include "ochre/texture/texture_factory.h"
#include "ochre/window/window.h"
#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

using test::Color;
using test::CommandBytes;
using test::Picture;
using test::TestRenderer;

// As a number this is 0x17: test on, GX_LEQUAL, depth written. A draw at equal depth still passes.
constexpr u32 kDepthLessEqual = 1 | GX_LEQUAL << 1 | 1 << 4;

// Hundreds of rectangles that hide each other by depth. Every third blends, so draws of two
// pipelines alternate and few of them merge.
CommandBytes DenseScene() {
  CommandBytes commands;
  commands.FlatState().Bp(0x40, kDepthLessEqual);
  for (u32 i = 0; i < 400; ++i) {
    const bool blend = i % 3 == 0;
    // Bits 3 and 4 let colour and alpha be written. A blending draw also sets bit 0 and a factor
    // of one for both source and destination, so it adds to what is there.
    commands.Bp(0x41, 1 << 3 | 1 << 4 | (blend ? 1 | GX_BL_ONE << 8 | GX_BL_ONE << 5 : 0));
    // The remainders keep every rectangle inside the frame: x + 40 is at most 639, and y + 28 at
    // most 527.
    const f32 x = static_cast<f32>(i * 37 % 600);
    const f32 y = static_cast<f32>(i * 53 % 500);
    // 71 and 400 share no factor, so the 400 depths all differ and no two rectangles tie: number 1
    // lies at 71 / 400, number 6 at 26 / 400. The colour's product wraps around in 32 bits, which
    // is well defined for unsigned numbers; the last byte makes it opaque.
    commands.FlatRectangle(x, y, 40, 28, static_cast<f32>(i * 71 % 400) / 400,
                           (i * 0x01234567u) | 0xFF);
  }
  return commands;
}

// Shrinks the global staging capacities to a few kilobytes, so that the dense scene no longer fits
// in one batch, and puts the defaults back at the end. Declare it before the renderer: the
// renderer then starts with the small sizes and is destroyed before they are restored.
struct SmallStaging {
  SmallStaging() { ochre::gfx::g_stagingCapacities = {4 << 10, 12 << 10, 1 << 10, 4 << 10}; }
  ~SmallStaging() { ochre::gfx::g_stagingCapacities = {}; }
};

// The first picture, from one thread and large staging buffers, is the reference. The worker, the
// small buffers and both together must then give exactly the same pixels.
TEST(Frame, IsTheSameHoweverItIsEncoded) {
  const CommandBytes scene = DenseScene();
  Picture expected;
  {
    TestRenderer renderer;
    expected = renderer.Render(scene);
    test::Show(expected, "dense");
    test::Show(renderer.Window(), "dense-window");
    // Not a picture of nothing: the scene covers most of the frame.
    size_t drawn = 0;
    for (const Color& color : expected.pixels) drawn += color.a != 0;
    EXPECT_GT(drawn, expected.pixels.size() / 2);
    EXPECT_EQ(renderer.Render(scene), expected) << "a second frame";
  }
  {
    TestRenderer renderer({.overlap = true});
    // Several frames, because overlapping needs a frame before that may still be in work.
    for (int frame = 0; frame < 3; ++frame)
      EXPECT_EQ(renderer.Render(scene), expected) << "overlapped " << frame;
  }
  {
    const SmallStaging small;
    TestRenderer renderer;
    EXPECT_EQ(renderer.Render(scene), expected) << "in many batches";
  }
  {
    const SmallStaging small;
    TestRenderer renderer({.overlap = true});
    for (int frame = 0; frame < 3; ++frame)
      EXPECT_EQ(renderer.Render(scene), expected) << "overlapped batches " << frame;
  }
}

TEST(Frame, SurvivesResizing) {
  const CommandBytes scene = DenseScene();
  // With scale 0 the picture follows the window's size, which the checks after each resize depend
  // on.
  TestRenderer renderer({.scale = 0, .overlap = true});
  const Picture expected = renderer.Render(scene);
  ASSERT_EQ(expected.width, 640u);
  ochre::window::set_window_size(1280, 1056);
  // The window system answers when it likes.
  Picture larger;
  for (int frame = 0; frame < 50 && larger.width != 1280; ++frame) larger = renderer.Render(scene);
  EXPECT_EQ(larger.width, 1280u);
  EXPECT_EQ(larger.height, 1056u);
  // The larger picture is exactly twice as wide and high, so its pixel (1000, 500) shows what was
  // at (500, 250).
  EXPECT_EQ(larger.At(1000, 500), expected.At(500, 250));
  ochre::window::set_window_size(640, 528);
  Picture again;
  for (int frame = 0; frame < 50 && again.width != 640; ++frame) again = renderer.Render(scene);
  EXPECT_EQ(again, expected);
}

// The host runs guest code while it waits for the frame before, and guest code draws.
TestRenderer* g_renderer = nullptr;
std::atomic<int> g_callbacks{0};

TEST(Frame, WaitCallbackMayDrawAndEndFrames) {
  TestRenderer renderer({.overlap = true});
  // The callback below captures nothing, so it reaches the renderer through this global.
  g_renderer = &renderer;
  g_callbacks = 0;
  ochre_set_frame_worker_wait_callback([] {
    CommandBytes commands;
    commands.FlatRectangle(600, 500, 10, 10, 0, 0x0000FFFF);
    g_renderer->Decode(commands);
    // Every fifth call ends and begins a frame within the wait. Every fiftieth is also a fifth
    // one, so it abandons a frame just after it was begun.
    if (++g_callbacks % 5 == 0) {
      ochre_end_frame();  // ends nothing: the frame is already ending
      EXPECT_TRUE(ochre_begin_frame());
    }
    if (g_callbacks % 50 == 0) ochre::gfx::abort_frame();
  });
  CommandBytes scene;
  scene.FlatState().FlatRectangle(10, 10, 20, 20, 0, 0xFF0000FF);
  for (int frame = 0; frame < 1000; ++frame) {
    renderer.BeginFrame();
    renderer.Decode(scene);
    // Keeps the worker busy while this thread wants to end the frame.
    ochre::gfx::queue_pass_preparation([](const wgpu::CommandEncoder&) {
      // 1.5 ms of work in each of the 1000 frames makes it likely that the main thread has to
      // wait, and only waiting runs the callback.
      std::this_thread::sleep_for(std::chrono::microseconds(1500));
    });
    renderer.EndFrame();
  }
  // Shows that the waits really happened. Past 100 calls, each branch of the callback has run at
  // least twice.
  EXPECT_GT(g_callbacks, 100);
  // Taken out before the last picture, so that this one is drawn without interruption and shows
  // whether the renderer still works.
  ochre_set_frame_worker_wait_callback(nullptr);
  EXPECT_EQ(renderer.Render(scene).At(15, 15), (Color{255, 0, 0, 255}));
}

TEST(Frame, LeavesOutDrawsWhosePipelineIsNotReady) {
  CommandBytes scene;
  scene.FlatState().FlatRectangle(0, 0, 640, 528, 0, 0xFF0000FF);
  {
    TestRenderer renderer;
    ochre_set_skip_unready_pipelines(true);
    Picture picture = renderer.Render(scene);
    // Red stays 0 as long as the draw is left out. The loop gives the compiler up to 200 frames
    // and stops as soon as the rectangle appears.
    for (int frame = 0; frame < 200 && picture.At(5, 5).r == 0; ++frame)
      picture = renderer.Render(scene);
    EXPECT_EQ(picture.At(5, 5), (Color{255, 0, 0, 255})) << "appears once it is compiled";
  }
  {
    // A picture that is copied once and shown for long must be complete.
    TestRenderer renderer;
    // Skipping is still switched on here, but there is just one frame: a draw left out of it would
    // be missing from the copy for good.
    renderer.BeginFrame();
    renderer.Decode(scene);
    const ochre::gfx::TexturePtr copy =
        ochre::gfx::new_render_texture(640, 528, GX_TF_RGBA8, "copy");
    ochre::gfx::resolve_pass({.target = copy, .rect = {0, 0, 640, 528}, .persistent = true});
    renderer.EndFrame();
    EXPECT_EQ(test::ReadTexture(copy->texture).At(5, 5), (Color{255, 0, 0, 255}));
  }
  // The setting is global and outlives the renderers, so later tests would inherit it.
  ochre_set_skip_unready_pipelines(false);
}

TEST(Frame, OffscreenDrawsStayOutOfTheFrameBuffer) {
  TestRenderer renderer;
  CommandBytes scene;
  scene.FlatState().FlatRectangle(0, 0, 640, 528, 0, 0xFF0000FF);
  // It sends no state of its own and relies on what the scene, decoded before it, has set.
  CommandBytes aside;
  aside.FlatRectangle(0, 0, 640, 528, 0, 0x00FF00FF);
  renderer.BeginFrame();
  renderer.Decode(scene);
  ochre::gfx::begin_offscreen(640, 528);
  renderer.Decode(aside);
  const ochre::gfx::TexturePtr copy = ochre::gfx::new_render_texture(640, 528, GX_TF_RGBA8, "copy");
  // The copy has to be taken before end_offscreen, while the green rectangle's target is still the
  // current one.
  ochre::gfx::resolve_pass({.target = copy, .rect = {0, 0, 640, 528}});
  ochre::gfx::end_offscreen();
  renderer.EndFrame();
  EXPECT_EQ(renderer.FrameBuffer().At(5, 5), (Color{255, 0, 0, 255}));
  EXPECT_EQ(test::ReadTexture(copy->texture).At(5, 5), (Color{0, 255, 0, 255}));
}

TEST(Frame, StartsFromTheOneBeforeWhenAsked) {
  CommandBytes red, nothing;
  red.FlatState().FlatRectangle(0, 0, 640, 528, 0, 0xFF0000FF);
  for (const u32 samples : {1, 4}) {
    TestRenderer renderer({.msaa = samples});
    renderer.Render(red);
    // Without persistence a frame that draws nothing shows the cleared colour, although the one
    // before was red.
    EXPECT_EQ(renderer.Render(nothing).At(5, 5), Color{}) << samples;
    ochre_set_efb_persistence(true);
    renderer.Render(red);
    // Two empty frames follow the red one, so the content must be carried on through a frame that
    // drew nothing itself.
    renderer.Render(nothing);
    EXPECT_EQ(renderer.Render(nothing).At(5, 5), (Color{255, 0, 0, 255})) << samples;
    ochre_set_efb_persistence(false);
  }
}

// There is nothing to compare: the test passes if the destructor returns while a frame is open,
// both with and without the worker.
TEST(Frame, CanBeAbandonedAndStartedAgain) {
  for (const bool overlap : {false, true}) {
    TestRenderer renderer({.overlap = overlap});
    renderer.Render(DenseScene());
    renderer.BeginFrame();
    renderer.Decode(DenseScene());
    // The renderer stops with the frame open.
  }
}

}  // namespace
