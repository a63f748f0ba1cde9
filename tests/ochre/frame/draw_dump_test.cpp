// A dump names every draw of the frames that were asked for, and of no other.
#include <gtest/gtest.h>

#include <sstream>

#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/support/temporary_folder.h"

namespace {

using test::CommandBytes;

TEST(DrawDump, NamesEveryDraw) {
  const TemporaryFolder folder;
  const std::string base = folder / "d";
  CommandBytes commands;
  commands.FlatState();
  // The x of each rectangle is ten times its number, which lets the check below match a line of
  // the dump to its draw.
  for (u32 i = 0; i < 3; ++i)  // alike: they would be merged
    commands.FlatRectangle(static_cast<f32>(i * 10), 5, 8, 8, 0.5f, 0xFF8000FF);

  test::TestRenderer renderer;
  // The reference picture: dumping must not change a pixel, neither during the burst nor after it.
  const test::Picture plain = renderer.Render(commands);
  EXPECT_FALSE(ochre_draw_dump_active());
  ochre_request_draw_dump_burst(base.c_str(), 2);
  // Two frames more than the burst asks for, so that the test also sees the dump stop by itself.
  for (int frame = 0; frame < 4; ++frame) EXPECT_EQ(renderer.Render(commands), plain);

  for (const char* name : {"d_f0", "d_f1"}) {
    const std::string text = ReadFile(folder / (std::string(name) + ".draws.txt"));
    std::istringstream lines(text);
    std::string line;
    std::getline(lines, line);
    EXPECT_EQ(line.find("frame "), 0u) << text;
    for (u32 draw = 0; draw < 3; ++draw) {
      std::getline(lines, line);
      // 128 is 0x80, the value of GX_QUADS, and a rectangle is one quad of four vertices. The
      // three draws must be listed singly, in the order they were sent.
      EXPECT_EQ(line.find("draw " + std::to_string(draw) + " pass=0 prim=128 fmt=0 verts=4"), 0u)
          << text;
      EXPECT_NE(line.find(" pos(t4,f0)=" + std::to_string(draw * 10) + ",5,"), std::string::npos)
          << text;
      std::getline(lines, line);
      // No texture is used, so the line for textures has nothing after its label.
      EXPECT_EQ(line, "  tex");
    }
    std::getline(lines, line);
    EXPECT_EQ(line, "end draws=3");
    EXPECT_GT(std::filesystem::file_size(folder / (std::string(name) + ".bmp")), 100'000u);
  }
  EXPECT_FALSE(std::filesystem::exists(folder / "d_f2.draws.txt"));
}

}  // namespace
