// A player's pictures in place of the game's textures, from the folder to the screen.
#include <gtest/gtest.h>

#include <filesystem>
#include <vector>

#include "gx/gx_texture.h"
#include "ochre/core/render_target.h"
#include "ochre/replacement/dds_file.h"
#include "ochre/texture/texture_budget.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/ochre/support/textured_commands.h"
#include "tests/support/temporary_folder.h"

namespace {

using namespace ochre::gfx;
namespace fs = std::filesystem;
using test::Color;
using test::CommandBytes;

constexpr Color kRed{255, 0, 0, 255}, kGreen{0, 255, 0, 255}, kWhite{255, 255, 255, 255};

void WriteImage(const fs::path& file, u32 size, Color color) {
  fs::create_directories(file.parent_path());
  std::vector<u8> pixels;
  for (u32 i = 0; i < size * size; ++i)
    pixels.insert(pixels.end(), {color.r, color.g, color.b, color.a});
  ASSERT_TRUE(dds::write_rgba8_dds(file, size, size, pixels));
}

// Textures of one grey each, side by side, the last at half its size; what the frame shows of them.
std::vector<Color> DrawGreys(const std::string& folder, const std::vector<u8>& greys) {
  constexpr u32 kSize = 32;
  test::TestRenderer renderer({.folder = folder, .textureReplacements = true});
  std::vector<std::vector<u8>> memory;
  CommandBytes state;
  renderer.BeginFrame();
  renderer.Decode(test::TexturedState(state));
  for (const u8 grey : greys) {
    const f32 left = static_cast<f32>(kSize * memory.size());
    memory.emplace_back(kSize * kSize, grey);
    GXBindRawTextureMemory(0, memory.back().data(), kSize, kSize, GX_TF_I8, 0);
    CommandBytes draw;
    renderer.Decode(test::TexturedRectangle(draw, left, 0, kSize, kSize,
                                            memory.size() == greys.size() ? 0.5f : 1));
  }
  renderer.EndFrame();
  const test::Picture picture = renderer.FrameBuffer();
  std::vector<Color> shown;
  for (u32 i = 0; i < greys.size(); ++i) shown.push_back(picture.At(kSize * i + 8, 8));
  return shown;
}

TEST(TexturePack, ADumpedTexturePaintedOverShowsAtTheNextStart) {
  const TemporaryFolder folder;
  const fs::path dumps = folder / "texture_dumps", pack = folder / "texture_replacements";
  const std::vector<u8> greys{10, 20, 30};
  const std::vector<Color> original{{10, 10, 10, 10}, {20, 20, 20, 20}, {30, 30, 30, 30}};
  EXPECT_EQ(DrawGreys(folder.Path(), greys), original);

  // In the order of the greys.
  std::vector<fs::path> names(greys.size());
  for (const fs::path& file : fs::directory_iterator(dumps)) {
    const auto image = dds::load_dds_file(file, 32);
    ASSERT_TRUE(image) << file;
    names.at(image->data.data()[0] / 10u - 1) = file.filename();
  }
  WriteImage(pack / "deep" / names[0], 64, kRed);
  WriteFile(pack / names[1], "damaged");
  WriteImage(pack / names[2], 32, kWhite);
  WriteImage(pack / (names[2].stem().string() + "_mip1.dds"), 16, kGreen);
  WriteImage(pack / (names[2].stem().string() + "_mip2.dds"), 16, kRed);  // should have 8
  fs::create_directory_symlink(pack, pack / "deep" / "again");
  EXPECT_EQ(DrawGreys(folder.Path(), greys), (std::vector<Color>{kRed, original[1], kGreen}));
}

TEST(TextureBudget, DropsWhatWasNotSampledForLongest) {
  const auto texture = [] {
    return std::make_shared<TextureRef>(nullptr, nullptr, nullptr, 1, 1,
                                        wgpu::TextureFormat::RGBA8Unorm, 1, 0);
  };
  TextureBudget<int> kept(100);
  const TexturePtr first = texture();
  begin_frame_number(1000);
  EXPECT_TRUE(kept.Add(1, first, 50));
  begin_frame_number(1001);
  EXPECT_TRUE(kept.Add(2, texture(), 50));
  EXPECT_FALSE(kept.Add(3, texture(), 1)) << "all of it is on the screen";
  begin_frame_number(2000);
  first->lastUse = 1999;
  EXPECT_TRUE(kept.Add(3, texture(), 1));
  EXPECT_EQ(kept.Find(1), first);
  EXPECT_EQ(kept.Find(2), nullptr);
  EXPECT_EQ(kept.bytes(), 51u);
  EXPECT_FALSE(kept.Add(4, texture(), 101));
  EXPECT_FALSE(first->dropped);
}

}  // namespace
