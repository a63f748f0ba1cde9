// Frames through the whole renderer: command bytes in, pixels out.
#include <gtest/gtest.h>

#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

using test::Color;
using test::CommandBytes;
using test::Picture;
using test::TestRenderer;

// The rectangles meet only at the corner (320, 264), so the pixels around it tell on which side an
// edge falls: column 319 is still red, column 320 already green. Pixel (320, 263) belongs to
// neither and keeps the empty background, with alpha 0.
TEST(Frame, DrawsRectanglesWhereTheGamePutsThem) {
  TestRenderer renderer;
  CommandBytes commands;
  commands.FlatState();
  commands.FlatRectangle(0, 0, 320, 264, 0.5, 0xFF0000FF);
  commands.FlatRectangle(320, 264, 320, 264, 0.5, 0x00FF00FF);
  const Picture picture = renderer.Render(commands);
  test::Show(picture, "rectangles");
  test::Show(renderer.Window(), "rectangles-window");
  EXPECT_EQ(picture.width, 640u);
  EXPECT_EQ(picture.height, 528u);
  EXPECT_EQ(picture.At(319, 263), (Color{255, 0, 0, 255}));
  EXPECT_EQ(picture.At(320, 264), (Color{0, 255, 0, 255}));
  EXPECT_EQ(picture.At(320, 263), (Color{0, 0, 0, 0}));
}

}  // namespace
