// From finished screen buffers to the window, and what the window does meanwhile.
#include "video/frame_presentation.h"

#include <SDL3/SDL_video.h>

#include <cstdlib>

#include "bridge/renderer_frame.h"
#include "bridge/vi_state.h"
#include "bridge_fixture.h"
#include "config/setting_writer.h"
#include "config/user_config.h"
#include "config/window_placement.h"
#include "ochre/device/device.h"
#include "tests/support/temporary_folder.h"

using namespace small_console;
using test::Color;
using test::CommandBytes;

namespace {

// Takes frames the whole way from stored commands to the window and disturbs them in between.
// Frame fills the picture with one colour and copies it to a screen buffer; after Finish,
// PresentAtRetrace or PresentNotedCopy brings the copy to the window, where a pixel is compared.
// g_vi.xfbReady tells which copies still wait, with generation 0 for none. The last tests pass
// window events instead of frames. The variable is set during static initialisation, before a
// fixture starts the renderer.
const bool g_presentOnCopy = setenv("OXBARROW_KELVANE_PRESENT_ON_COPY", "1", 1) == 0;

class FramePresentation : public BridgeFixture {
 protected:
  // A frame of one colour, copied to a screen buffer.
  static CommandBytes Frame(u32 color, u32 frameBuffer) {
    CommandBytes commands;
    commands.FlatState().FlatRectangle(0, 0, 640, 528, 0.5, color);
    return CopyToScreen(commands, frameBuffer);
  }
};

// The whole way of a frame: FIFO in guest memory, copy to a screen buffer, retrace, window.
TEST_F(FramePresentation, ShowsTheScreenBufferThatTheGameChose) {
  constexpr u32 kOther = kFrameBuffer + 0x100000;
  LinkFifo();
  PrepareFrameAtRetrace();
  Store(Frame(0xFF0000FF, kFrameBuffer));
  Store(Frame(0x0000FFFF, kOther));
  Finish();
  EXPECT_EQ(Memory::Read8(0x8067E3E0), 1) << "the game waits for this";

  // Neither of these calls may use up the waiting copy, or the red frame would be lost before it
  // was seen.
  PresentAtRetrace(kFrameBuffer, true, true);  // the picture is switched off
  PresentAtRetrace(0x80700000, false, true);   // never copied to
  EXPECT_NE(g_vi.xfbReady.Generation(kFrameBuffer), 0u);

  // Blue was copied later, but the retrace names the red buffer, so red has to appear.
  PresentAtRetrace(kFrameBuffer, false, true);
  EXPECT_EQ(WindowColor({255, 0, 0, 255}), (Color{255, 0, 0, 255}));
  EXPECT_EQ(g_vi.xfbReady.Generation(kFrameBuffer), 0u) << "shown";
  EXPECT_NE(g_vi.xfbReady.Generation(kOther), 0u) << "still waits";
  EXPECT_TRUE(g_ochreFrameActive) << "the next frame is open";

  PresentNotedCopy();
  EXPECT_EQ(WindowColor({0, 0, 255, 255}), (Color{0, 0, 255, 255})) << "the newest copy";
  EXPECT_EQ(g_vi.xfbReady.Generation(kOther), 0u);
}

// Pictures between frames must not cost the game its own.
TEST_F(FramePresentation, TellsTheRendererWhichFramesAreLate) {
  const auto shownAlone = [] {
    OchreFrameInterpolationDiagnostics diagnostics;
    ochre_get_frame_interpolation_diagnostics(&diagnostics);
    return diagnostics.lateSealDrops;
  };
  LinkFifo();
  ochre_set_frame_interpolation_fps(120);
  // This presentation gives the first gap its start. The count so far is then subtracted, so that
  // it does not matter what happened before.
  VI_HLE_PresentFrame();
  const u64 before = shownAlone();
  u64 late = 0;
  // A gap is late if it is longer than one retrace, and it counts once however long it is: the
  // expected totals are 0, 0, 1, 1 and 2.
  for (const u32 retraces : {1, 0, 2, 1, 5}) {
    g_vi.retraceCount += retraces;
    PrepareFrameAtRetrace();
    VI_HLE_PresentFrame();
    late += retraces > 1;
    EXPECT_EQ(shownAlone() - before, late) << retraces;
  }
  // The renderer serves the other tests too, so the pictures between frames are switched off
  // again.
  ochre_set_frame_interpolation_fps(0);
}

bool LoseSurface(SDL_Window*) {
  // The lock lasts until the result has been read, so nobody who takes it can put a new surface
  // there in between.
  const std::lock_guard lock(ochre::g_surfaceMutex);
  ochre::webgpu::release_surface();
  return !ochre::webgpu::g_surface;
}

// What the presenter does when the graphics library says so.
bool ReportLostSurface(SDL_Window*) {
  // The surface itself is not released here; the two flags alone ask for it to be made and
  // configured again.
  ochre::g_surfaceRecreatePending = true;
  ochre::g_surfaceReconfigurePending = true;
  return true;
}

TEST_F(FramePresentation, FollowsTheWindowInTheMiddleOfAFrame) {
  LinkFifo();
  SDL_Window* window = renderer.info().window;
  const struct {
    const char* what;
    // A plain function pointer takes SDL's own functions as well as lambdas without captures.
    bool (*change)(SDL_Window*);
    u32 color;
  } kChanges[] = {
      {"larger", [](SDL_Window* w) { return SDL_SetWindowSize(w, 900, 700); }, 0x00FF00FF},
      {"minimised", SDL_MinimizeWindow, 0},
      {"back", SDL_RestoreWindow, 0xFF00FFFF},
      {"as before", [](SDL_Window* w) { return SDL_SetWindowSize(w, 640, 528); }, 0x00FFFFFF},
      {"surface gone", LoseSurface, 0xFFFF00FF},
      {"surface reported as lost", ReportLostSurface, 0x0000FFFF},
  };
  for (const auto& step : kChanges) {
    PrepareFrameAtRetrace();
    const CommandBytes frame = Frame(step.color, kFrameBuffer);
    const std::span<const u8> commands = frame;
    // The window changes between the two parts of the commands, so the renderer meets the change
    // with a frame begun and not yet copied.
    Store(commands.first(200));
    EXPECT_TRUE(step.change(window)) << step.what;
    PrepareFrameAtRetrace();
    Store(commands.subspan(200));
    Finish();
    for (int i = 0; i < 3; ++i) PresentAtRetrace(kFrameBuffer, false, true);
    // Colour 0 marks the minimised window, whose picture is not compared. Its frame is sent all
    // the same, as the game has to get through it.
    if (step.color == 0) continue;
    const Color expected{u8(step.color >> 24), u8(step.color >> 16), u8(step.color >> 8), 255};
    // An image that comes before the window is ready again is lost; the game goes on showing others.
    Color shown = renderer.Window().At(320, 264);
    // Unlike WindowColor, each round presents again before it looks, so a lost image is followed
    // by another.
    for (int i = 0; i < 250 && shown != expected; ++i) {
      PresentAtRetrace(kFrameBuffer, false, true);
      shown = renderer.Window().At(320, 264);
    }
    EXPECT_EQ(shown, expected) << step.what;
  }
}

OchreEvent Placed(OchreEventType type, s32 first, s32 second) {
  OchreEvent event{};
  event.type = type;
  // A position may be negative and stays signed, while a size is unsigned. Other types, such as
  // OCHRE_EXIT, get the size as well.
  if (type == OCHRE_WINDOW_MOVED) {
    event.windowPos = {first, second};
  } else {
    event.windowSize = {.width = static_cast<u32>(first), .height = static_cast<u32>(second)};
  }
  return event;
}

TEST_F(FramePresentation, RemembersWhereTheWindowWas) {
  const TemporaryFolder home;
  // The settings are written below this folder, so those of whoever runs the tests stay as they
  // are.
  setenv("XDG_DATA_HOME", home.Path().c_str(), 1);
  const RuntimeUserConfig& config = RuntimeConfigFile::Get();
  for (const s32 step : {0, 20}) {
    // The default event at the end closes the list, as ProcessOchreEvents is given no length.
    const OchreEvent events[] = {Placed(OCHRE_WINDOW_MOVED, -5, step),
                                 Placed(OCHRE_WINDOW_RESIZED, 800, 600 + step), OchreEvent{}};
    ProcessOchreEvents(events);
    EXPECT_NE(config.window_height.Stored(), 620u) << "the window may still change";
  }
  // Stores the last placement without waiting any longer: the height is 600 + 20 = 620, and the x
  // of -5 keeps its sign.
  WindowPlacementPersistence::Flush(true);
  EXPECT_EQ(config.window_x.Stored(), -5);
  EXPECT_EQ(config.window_height.Stored(), 620u);
  ProcessOchreEvents(nullptr);
  // Writing has to be over before home goes out of scope at the end of the test.
  RuntimeConfigFile::FinishWritingSettings();
}

TEST_F(FramePresentation, EndsTheProcessWithTheWindow) {
  // The threadsafe style runs the test anew in a fresh process. A mere fork would take along the
  // calling thread but none of the others.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const OchreEvent events[] = {Placed(OCHRE_EXIT, 0, 0), OchreEvent{}};
  EXPECT_EXIT(ProcessOchreEvents(events), testing::ExitedWithCode(0), "");
}

}  // namespace
