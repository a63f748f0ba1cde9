// The picture between two frames, as the window shows it.
#include <SDL3/SDL_timer.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <optional>

#include "gx/gx_texture.h"
#include "platform/precise_sleep.h"
#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/ochre/support/textured_commands.h"

namespace {

using test::Color;
using test::CommandBytes;
using test::Picture;
using test::TestRenderer;

struct Point {
  f32 x, y;
};

// Where a square stands: turned around the picture's middle, then moved.
struct Place {
  f32 x = 0, y = 0, z = -10;
  f32 turn = 0;
  bool flat = false;  // as menus are drawn: x and y are pixels
  bool bone = false;  // its vertices name the matrix
};

// Half the width times the projection's factor, divided by the distance: about 51.5 pixels per
// unit. Down the picture it is about 56.6, so the two directions need their own constants.
constexpr f32 kPixelsPerUnit = 320 * 1.6084f / 10;  // ten units away
constexpr f32 kRowsPerUnit = 264 * 2.1442f / 10;

// Draws a square whose middle is 3.5 units from the point it turns around, so that a turn also
// moves it. A flat one is placed by its middle, in pixels, and keeps the projection that FlatState
// sets.
CommandBytes SquareAt(const Place& place, u32 rgba) {
  CommandBytes commands;
  commands.FlatState();
  if (place.flat) return commands.FlatRectangle(place.x - 25, place.y - 25, 50, 50, 0, rgba);
  commands.Xf(0x1020, {0x3FCDDF67, 0, 0x40093F9A, 0, 0xBC010204, 0xBF010204, 0});
  const f32 c = std::cos(place.turn), s = std::sin(place.turn);
  constexpr u8 kBone = 4;
  // A matrix has 12 floats, so the bone's begins at 48. The others use the one at 0.
  commands.XfFloats(place.bone ? kBone * 12 : 0,
                    {c, -s, 0, place.x, s, c, 0, place.y, 0, 0, 1, place.z});
  if (place.bone) {
    // Bit 0 of the vertex description adds a matrix index before each position.
    commands.Cp(0x50, 1 | 1 << 9 | 1 << 13).Draw(GX_QUADS, GX_VTXFMT0, 4);
    constexpr Point kCorners[] = {{3, -0.5f}, {4, -0.5f}, {4, 0.5f}, {3, 0.5f}};
    // The index counts rows of four floats: 4 * 3 = 12, and 12 * 4 = 48 is the address the matrix
    // was loaded to. The byte has to come before the position.
    for (const Point& p : kCorners) commands.U8(kBone * 3).FlatVertex(p.x, p.y, 0, rgba);
    return commands;
  }
  return commands.FlatRectangle(3, -0.5f, 1, 1, 0, rgba);
}

// Averages the centres of the pixels that have exactly this colour; columns 10 and 11 give 11.
// Without such a pixel there is no middle, and returning nothing avoids dividing by zero.
std::optional<Point> MiddleOf(const Picture& picture, Color color) {
  f64 x = 0, y = 0, count = 0;
  for (u32 row = 0; row < picture.height; ++row) {
    for (u32 column = 0; column < picture.width; ++column) {
      if (picture.At(column, row) != color) continue;
      x += column + 0.5;
      y += row + 0.5;
      ++count;
    }
  }
  if (count == 0) return std::nullopt;
  return Point{static_cast<f32>(x / count), static_cast<f32>(y / count)};
}

// Waits up to five seconds for the count to be reached, then demands it exactly, so that a present
// too many fails as well.
void AwaitPresents(u64 count) {
  for (int i = 0; i < 1000 && ochre_get_present_count() < count; ++i) SDL_Delay(5);
  EXPECT_EQ(ochre_get_present_count(), count);
}

// The window system takes its time to copy what was presented.
Picture AwaitWindow(TestRenderer& renderer, const Picture& shown, bool same) {
  // Alpha is left out of the comparison.
  const auto equal = [](const Color& a, const Color& b) {
    return a.r == b.r && a.g == b.g && a.b == b.b;
  };
  Picture window = renderer.Window();
  // Waits about half a second at most until the window equals the given picture, or differs from
  // it if same is false. On a timeout it returns the last picture, and the caller's checks decide.
  for (int i = 0; i < 50 && std::ranges::equal(window.pixels, shown.pixels, equal) != same; ++i) {
    SDL_Delay(10);
    window = renderer.Window();
  }
  return window;
}

// What the window shows between the two frames, and then.
struct Shown {
  Picture between;
  Picture after;
};

// Catches both pictures of a frame singly. It expects an interpolation rate at which each frame is
// presented twice: first the picture between, then the frame itself.
Shown Render(TestRenderer& renderer, const CommandBytes& before, const CommandBytes& now) {
  u64 presents = ochre_get_present_count();
  renderer.Render(before);
  AwaitPresents(presents += 2);
  // The first frame must have reached the window before the next begins; the wait for the picture
  // between looks for a change from it.
  const Picture first = AwaitWindow(renderer, renderer.Shown(), true);
  // Time enough to look at the first picture, also on a busy machine.
  constexpr u64 kMilli = 1'000'000;
  // The picture between is due in 50 ms and the frame itself 1.5 s later, which leaves time to
  // read the window in the meantime.
  ochre_set_present_schedule(static_cast<u64>(platform::SteadyNanos()) + 50 * kMilli,
                             1500 * kMilli);
  renderer.BeginFrame();
  renderer.Decode(now);
  renderer.EndFrame();
  ochre_set_present_schedule(0, 0);
  AwaitPresents(presents += 1);
  Shown shown{.between = AwaitWindow(renderer, first, false)};
  AwaitPresents(presents + 1);
  shown.after = AwaitWindow(renderer, renderer.Shown(), true);
  return shown;
}

TEST(Interpolation, ShowsWhatMovesHalfWay) {
  struct Case {
    const char* name;
    Place before, now;
    Point between;
  };
  constexpr Point kMiddle{320, 264};
  constexpr f32 kArm = 3.5f * kPixelsPerUnit;
  // The middle's distance along each axis after half of a quarter turn, about 2.47 units. On a
  // straight line between the two places it would be just 1.75, so the test can tell a turn from a
  // slide.
  const f32 slant = 3.5f * std::sqrt(0.5f);
  // Half way from x = -4 to -2 is -3, which puts the square's middle at 320 + 0.5 * 51.5, about
  // column 346. The jump to another scene and the menu are not interpolated: they must stand at
  // their new place already in the picture between.
  const Case cases[] = {
      {"moves", {.x = -4}, {.x = -2}, {kMiddle.x + kArm - 3 * kPixelsPerUnit, kMiddle.y}},
      {"hangs on a bone",
       {.x = -4, .bone = true},
       {.x = -2, .bone = true},
       {kMiddle.x + kArm - 3 * kPixelsPerUnit, kMiddle.y}},
      {"turns on a circle, not across it",
       {.turn = 0},
       {.turn = 1.5707963f * 0.999f},
       {kMiddle.x + slant * kPixelsPerUnit, kMiddle.y - slant * kRowsPerUnit}},
      {"belongs to another scene",
       {.x = -9},
       {.x = 1},
       {kMiddle.x + kArm + kPixelsPerUnit, kMiddle.y}},
      {"is a menu", {.x = 100, .y = 100, .flat = true}, {300, 200, 0, 0, true}, {300, 200}},
  };
  TestRenderer renderer({.overlap = true});
  ochre_set_frame_interpolation_fps(120);
  for (const Case& c : cases) {
    const Shown shown =
        Render(renderer, SquareAt(c.before, 0xFF0000FF), SquareAt(c.now, 0xFF0000FF));
    test::Show(shown.between, std::string("between ") + c.name);
    test::Show(shown.after, std::string("after ") + c.name);
    const auto middle = MiddleOf(shown.between, {255, 0, 0, 255});
    ASSERT_TRUE(middle) << c.name;
    EXPECT_NEAR(middle->x, c.between.x, 1) << c.name;
    EXPECT_NEAR(middle->y, c.between.y, 1) << c.name;
  }
  // The rate is a global setting, so it is put back for the tests that follow.
  ochre_set_frame_interpolation_fps(0);
}

// A wall that shows a texture as a mirror shows the room: by where its points are in the picture.
CommandBytes ReflectionFrom(f32 turn) {
  // The same two factors as in the projection below. They must agree, or the texture would not
  // line up with the picture.
  constexpr f32 kAcross = 1.6084f, kDown = 2.1442f;
  constexpr u32 kProjectedFromPosition = 1 << 1 | 1 << 2, kMatrix = 30;
  const f32 c = std::cos(turn), s = std::sin(turn);
  CommandBytes commands;
  // The texture matrix turns with the wall. Unturned, it gives s = 0.5 + 1.6084 * x / (2 *
  // distance), so a point in the picture's middle always gets the texture's middle. Index 30
  // stands for address 120, as four floats make a row.
  test::TexturedState(commands)
      .Xf(0x1020, {0x3FCDDF67, 0, 0x40093F9A, 0, 0xBC010204, 0xBF010204, 0})
      .Xf(0x1040, {kProjectedFromPosition})
      .Xf(0x1018, {kMatrix << 6})
      .Cp(0x30, kMatrix << 6)
      .XfFloats(0, {c, 0, s, 0, 0, 1, 0, 0, -s, 0, c, 0})
      .XfFloats(kMatrix * 4, {(kAcross * c + s) / 2, 0, (kAcross * s - c) / 2, 0,  //
                              s / 2, -kDown / 2, -c / 2, 0,                        //
                              s, 0, -c, 0});
  commands.Bp(0x30, 7).Bp(0x31, 3).Draw(GX_QUADS, GX_VTXFMT0, 4);
  // The coordinates sent with the vertices are zeros, since the real ones are computed from the
  // positions.
  for (const Point& p : {Point{-3, -2}, {3, -2}, {3, 2}, {-3, 2}})
    commands.FlatVertex(p.x, p.y, -10, ~0u).F32(0).F32(0);
  return commands;
}

TEST(Interpolation, ReflectionsStayWithTheirObjects) {
  // Dark left, bright right.
  std::array<u8, 32> texels{};
  // An I8 tile is 8 by 4 texels, so this texture is a single tile and i % 8 is the column.
  for (u32 i = 0; i < texels.size(); ++i) texels[i] = i % 8 < 4 ? 85 : 255;
  TestRenderer renderer({.overlap = true});
  ochre_set_frame_interpolation_fps(120);
  GXBindRawTextureMemory(0, texels.data(), 8, 4, GX_TF_I8, 0);
  const Shown shown = Render(renderer, ReflectionFrom(0), ReflectionFrom(0.25f));
  ochre_set_frame_interpolation_fps(0);
  test::Show(shown.between, "between reflections");
  test::Show(shown.after, "after reflections");
  constexpr Color kBright{255, 255, 255, 255}, kNothing{0, 0, 0, 255};
  // The wall's right edge moves from about column 474 to 341 and is near 406 half way. Column 380
  // is therefore covered in the picture between but not afterwards, and 430 in neither. Columns
  // 317 and 323 lie on both sides of the texture's middle and would change if the matrix did not
  // follow the wall.
  const struct {
    u32 x;
    Color between, after;
  } pixels[] = {
      {317, {85, 85, 85, 255}, {85, 85, 85, 255}},
      {323, kBright, kBright},   // the texture's middle is the picture's, whatever the view
      {380, kBright, kNothing},  // while the wall moves
      {430, kNothing, kNothing}};
  for (const auto& [x, between, after] : pixels) {
    EXPECT_EQ(shown.between.At(x, 264), between) << x;
    EXPECT_EQ(shown.after.At(x, 264), after) << x;
  }
}

// Every frame draws over what the one before left, so anything drawn twice would stay visible.
std::vector<Picture> DrawOver(u32 rate, u32 samples) {
  ochre_set_efb_persistence(true);
  std::vector<Picture> pictures;
  {
    TestRenderer renderer({.msaa = samples, .overlap = true});
    ochre_set_frame_interpolation_fps(rate);
    for (int frame = 0; frame < 5; ++frame) {
      CommandBytes commands = SquareAt({.x = -5 + 0.3f * static_cast<f32>(frame)}, 0x20304010);
      // Source and destination both count fully, so each draw adds its colour: red grows by 32
      // with every layer, and an extra layer would be seen.
      commands.Bp(0x41, 1 << 3 | 1 << 4 | 1 | GX_BL_ONE << 8 | GX_BL_ONE << 5);
      // Depth persists too. GX_LEQUAL lets a new layer pass over the equal depth left by the last
      // one.
      commands.Bp(0x40, 1 | GX_LEQUAL << 1 | 1 << 4);
      commands.FlatRectangle(0, -1, 3, 2, 0, 0x20304010);
      pictures.push_back(renderer.Render(commands));
    }
    ochre_set_frame_interpolation_fps(0);
  }
  ochre_set_efb_persistence(false);
  return pictures;
}

TEST(Interpolation, LeavesTheGamesOwnPicturesAlone) {
  for (const u32 samples : {1, 4}) {
    const std::vector<Picture> expected = DrawOver(0, samples);
    // Makes sure that the frames do change; otherwise the comparison below would prove little.
    ASSERT_TRUE(expected[4] != expected[0]);
    EXPECT_TRUE(DrawOver(180, samples) == expected) << samples;
  }
}

// A display that shows two pictures in the time of a frame finds a new one each time.
TEST(Interpolation, SpreadsPicturesOverTheFrame) {
  constexpr u64 kLongestFrame = 40'000'000;  // slower ones count as this long
  constexpr int kFrames = 10;
  TestRenderer renderer({.overlap = true});
  ochre_set_frame_interpolation_fps(120);
  u64 presents = ochre_get_present_count();
  int seen = 0;
  // Frames in which the first present was missed do not count, so there are up to 200 tries for
  // ten usable ones.
  for (int frame = 0; seen < kFrames && frame < 20 * kFrames; ++frame) {
    renderer.Render(SquareAt({.x = -5 + 0.04f * static_cast<f32>(frame)}, 0xFF0000FF));
    while (ochre_get_present_count() == presents) SDL_Delay(1);
    const u64 first = ochre_last_present_steady_nanos();
    // If the second present has happened already, the time just read may belong to it, and the gap
    // would come out wrong.
    const bool inTime = ochre_get_present_count() == presents + 1;  // to see the first one alone
    AwaitPresents(presents += 2);
    if (frame != 0 && inTime) {
      // Two pictures spread over 40 ms are 20 ms apart. The frames are made at least that long by
      // the sleep at the end of the loop.
      EXPECT_GE(ochre_last_present_steady_nanos() - first, kLongestFrame / 2);
      ++seen;
    }
    platform::SleepUntil(platform::SteadyNanos() + static_cast<s64>(kLongestFrame));
  }
  ochre_set_frame_interpolation_fps(0);
  // Without this, a run in which no frame was in time would pass without having measured anything.
  EXPECT_EQ(seen, kFrames);
}

}  // namespace
