// What lies between a frame and the player: overlay, letterbox, captures, display modes, events.
#include <SDL3/SDL.h>
#include <gtest/gtest.h>
#include <imgui.h>

#include <filesystem>
#include <fstream>

#include "ochre/core/render_target.h"
#include "ochre/pass/recording.h"
#include "platform/precise_sleep.h"
#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

using test::Color;
using test::CommandBytes;
using test::Picture;
using test::TestRenderer;

// Covers 640 by 528 game pixels with one colour, packed with red in the top byte and alpha in the
// lowest: 0x00FF00FF is read back below as (0, 255, 0, 255).
CommandBytes Filled(u32 rgba) {
  CommandBytes commands;
  commands.FlatState().FlatRectangle(0, 0, 640, 528, 0, rgba);
  return commands;
}

// Three points tell the layers apart, with overlapped frames and without. (30, 30) lies in the
// foreground square from 10 to 50, (500, 400) is outside the overlay and shows the game's green,
// and (130, 170) lies 30 right of and 70 below the corner of the ImGui window, within the image
// under its line of text.
TEST(Shown, OverlayLiesOverThePictureAndTakesTheMouse) {
  for (const bool overlap : {false, true}) {
    TestRenderer renderer({.overlap = overlap});
    const std::vector<Color> checks(64, Color{0, 0, 255, 255});
    void* blue = ochre_imgui_add_texture(8, 8, &checks[0].r);
    for (int frame = 0; frame < 3; ++frame) {
      renderer.BeginFrame();
      renderer.Decode(Filled(0x00FF00FF));
      ochre_wait_for_frame_worker();
      ImGui::SetNextWindowPos({100, 100});
      ImGui::SetNextWindowSize({300, 200});
      ImGui::Begin("Overlay");
      ImGui::TextUnformatted("Text over the game");
      ImGui::Image(blue, {64, 64});
      ImGui::End();
      ImGui::GetForegroundDrawList()->AddRectFilled({10, 10}, {50, 50}, IM_COL32(255, 0, 0, 255));
      renderer.EndFrame();
    }
    renderer.FrameBuffer();
    // Gives the last image time to arrive in the window before it is read.
    SDL_Delay(100);
    const Picture window = renderer.Window();
    test::Show(window, overlap ? "overlay-overlapped" : "overlay");
    EXPECT_EQ(window.At(30, 30), (Color{255, 0, 0, 255}));
    EXPECT_EQ(window.At(500, 400), (Color{0, 255, 0, 255}));
    EXPECT_EQ(window.At(130, 170), (Color{0, 0, 255, 255}));
  }
}

// The null backend still puts the overlay into the window, but the decoded green fill leaves no
// trace: outside the square the window is black.
TEST(Shown, OverlayNeedsNoGpu) {
  TestRenderer renderer({.backend = OCHRE_BACKEND_NULL});
  ASSERT_EQ(renderer.info().backend, u32{OCHRE_BACKEND_NULL});
  for (int frame = 0; frame < 3; ++frame) {
    renderer.BeginFrame();
    renderer.Decode(Filled(0x00FF00FF));
    ochre_wait_for_frame_worker();
    ImGui::GetForegroundDrawList()->AddRectFilled({10, 10}, {50, 50}, IM_COL32(255, 0, 0, 255));
    renderer.EndFrame();
  }
  const Picture window = renderer.Window();
  EXPECT_EQ(window.At(30, 30), (Color{255, 0, 0, 255}));
  EXPECT_EQ(window.At(500, 400), (Color{0, 0, 0, 255}));
}

// Both wishes must end in Vulkan, so this holds only on a machine that offers Vulkan and no
// Direct3D 11. The rendered pixel shows that the replacement also draws.
TEST(Shown, UnavailableBackendsAreReplaced) {
  for (const u32 wanted : {OCHRE_BACKEND_AUTO, OCHRE_BACKEND_D3D11}) {
    TestRenderer renderer({.backend = wanted});
    EXPECT_EQ(renderer.info().backend, u32{OCHRE_BACKEND_VULKAN});
    EXPECT_EQ(renderer.Render(Filled(0x00FF00FF)).At(0, 0), (Color{0, 255, 0, 255}));
  }
}

TEST(Shown, CaptureWritesTheRequestedFrame) {
  const std::filesystem::path path = std::filesystem::temp_directory_path() / "ochre-capture.bmp";
  // A file left by an earlier run would fail the check that nothing is written too early.
  std::filesystem::remove(path);
  TestRenderer renderer;
  renderer.Render(Filled(0x000000FF));
  // Two frames ahead: the red frame must pass without a file, and the one after it must write one.
  ochre_request_frame_capture(ochre::gfx::current_frame() + 2, path.c_str());
  renderer.Render(Filled(0xFF0000FF));
  EXPECT_FALSE(std::filesystem::exists(path));
  renderer.Render(Filled(0x102030FF));
  std::ifstream file(path, std::ios::binary);
  std::vector<u8> bytes{std::istreambuf_iterator<char>(file), {}};
  // A BMP has 54 bytes of headers, then three bytes per pixel. A row of 640 * 3 = 1920 bytes
  // divides by four and so needs no padding.
  ASSERT_EQ(bytes.size(), 54u + 640 * 528 * 3);
  // Pixels are stored blue first, so 0x102030FF begins with 30 20 10. Red from the frame before
  // would begin with 00 00 FF.
  EXPECT_EQ((std::vector<u8>{bytes[0], bytes[1], bytes[54], bytes[55], bytes[56]}),
            (std::vector<u8>{'B', 'M', 0x30, 0x20, 0x10}));
  std::filesystem::remove(path);
}

// A square picture in a 1000 by 500 window is 500 wide and starts at (1000 - 500) / 2 = 250, hence
// the fractions 0.25 and 0.5. Pixels 240 and 260 lie on either side of that edge.
TEST(Shown, LockedAspectLeavesBars) {
  TestRenderer renderer({.windowWidth = 1000, .windowHeight = 500});
  VILockAspectRatio(1, 1);
  f32 x = -1, width = -1;
  renderer.Render(Filled(0xFFFFFFFF));
  renderer.Render(Filled(0xFFFFFFFF));
  ochre_get_present_viewport_fraction(&x, nullptr, &width, nullptr);
  EXPECT_FLOAT_EQ(x, 0.25f);
  EXPECT_FLOAT_EQ(width, 0.5f);
  SDL_Delay(100);
  const Picture window = renderer.Window();
  EXPECT_EQ(window.At(240, 250), (Color{0, 0, 0, 255}));
  EXPECT_EQ(window.At(260, 250), (Color{255, 255, 255, 255}));
  // The lock is set without naming a renderer, so it is taken back here rather than left to later
  // tests.
  VIUnlockAspectRatio();
}

// Three samples per pixel each way let edges fall on thirds. Column 100 is covered by two thirds
// (170), row 50 by one third (85), and the corner they share by 2/9 of 255, about 57.
TEST(Shown, MorePixelsThanTheWindowHasSmoothEdges) {
  TestRenderer renderer({.scale = 3});
  CommandBytes commands;
  commands.FlatState().FlatRectangle(100 + 1.0f / 3, 50 + 2.0f / 3, 200, 200, 0, ~0u);
  renderer.Render(commands);
  const Picture window = renderer.Window();
  const struct {
    u32 x, y;
    u8 expected;  // by how much of the pixel is covered
  } pixels[] = {{99, 100, 0},  {100, 100, 170}, {101, 100, 255}, {200, 49, 0},
                {200, 50, 85}, {200, 51, 255},  {100, 50, 57}};
  for (const auto& [x, y, expected] : pixels) {
    const Color& color = window.At(x, y);
    EXPECT_NEAR(color.r, expected, 1) << x << ',' << y;
    EXPECT_NEAR(color.b, expected, 1) << x << ',' << y;
  }
}

TEST(Shown, EventsKeepTheirOrder) {
  TestRenderer renderer;
  renderer.Render(Filled(0xFFFFFFFF));
  // Takes away what starting up has queued, so that the next list holds just the two events pushed
  // here.
  ochre_update();
  SDL_Event quit{};
  quit.type = SDL_EVENT_QUIT;
  SDL_PushEvent(&quit);
  SDL_Event moved{};
  moved.type = SDL_EVENT_WINDOW_MOVED;
  moved.window.data1 = 12;
  moved.window.data2 = 34;
  SDL_PushEvent(&moved);
  std::vector<u32> types;
  // The list has no length; OCHRE_NONE ends it. Each pushed event appears twice, first translated
  // and then as the raw SDL event.
  for (const OchreEvent* event = ochre_update(); event->type != OCHRE_NONE; ++event) {
    types.push_back(event->type);
    if (event->type == OCHRE_WINDOW_MOVED) {
      EXPECT_EQ(event->windowPos.y, 34);
    }
  }
  EXPECT_EQ(types,
            (std::vector<u32>{OCHRE_EXIT, OCHRE_SDL_EVENT, OCHRE_WINDOW_MOVED, OCHRE_SDL_EVENT}));
}

TEST(Shown, ImagesWaitForTheirTime) {
  TestRenderer renderer({.overlap = true});
  renderer.Render(Filled(0xFFFFFFFF));
  SDL_Delay(500);  // the first present makes the window system start up
  constexpr u64 kMilli = 1'000'000;
  const u64 base = static_cast<u64>(platform::SteadyNanos()) + 200 * kMilli;
  ochre_set_present_schedule(base, 16 * kMilli);
  const u64 before = ochre_get_present_count();
  renderer.Render(Filled(0xFFFFFFFF));
  ochre_set_present_schedule(0, 0);
  // The image is presented apart from Render, so the count is watched for up to two seconds.
  // Should it never move, the last present is still the old one, before the bound, and the check
  // below fails.
  for (int i = 0; i < 200 && ochre_get_present_count() == before; ++i) SDL_Delay(10);
  // The bound is 9.5 ms before base. An image shown at once would come nearly 200 ms before base
  // and miss it.
  EXPECT_GE(ochre_last_present_steady_nanos(), base + 6'500'000 - 16 * kMilli);
}

TEST(Shown, PresentsAreCounted) {
  TestRenderer renderer({.overlap = true});
  const u64 before = ochre_get_present_count();
  for (int frame = 0; frame < 20; ++frame) {
    renderer.Render(Filled(0xFFFFFFFF));
    SDL_Delay(5);
  }
  OchrePresentTiming timing;
  ochre_get_present_timing(&timing);
  // Far fewer than the 20 rendered frames are asked for, so images that are skipped or still on
  // their way do no harm.
  EXPECT_GT(ochre_get_present_count(), before + 5);
  EXPECT_GT(timing.framesPerSecond, 1);
  u32 ids[4];
  EXPECT_EQ(ochre_get_render_thread_ids(ids, 4), 2u);
}

}  // namespace
