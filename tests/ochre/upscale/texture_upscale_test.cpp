// Textures that grow while the game draws with them.
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "gx/gx_texture.h"
#include "ochre/upscale/super_xbr.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/ochre/support/textured_commands.h"

namespace {

using test::CommandBytes;
using test::Picture;

constexpr u16 kSize = 32;  // one texture of I8 texels, shown at twice its size

// Tiled as the console has it.
std::vector<u8> Checkers(u8 dark) {
  std::vector<u8> texels(kSize * kSize);
  // Each row of eight bytes moves the pattern one texel to the right: row 0 is dark at 0, 1, 5 and
  // 6, row 1 at 1, 2, 6 and 7. The diagonals give the filter edges to follow.
  for (size_t i = 0; i < texels.size(); ++i) texels[i] = (i / 8 + i) % 5 < 2 ? dark : 250;
  return texels;
}

// The renderer is shared by the whole suite and the counters run on from test to test, so a test
// looks at their growth since SetUp.
class Upscale : public testing::Test {
 protected:
  static void SetUpTestSuite() { s_renderer = new test::TestRenderer; }
  static void TearDownTestSuite() { delete s_renderer; }
  void SetUp() override {
    before_ = ochre_get_texture_upscale_stats();
    mode0_ = mode1_ = 0;
    scale_ = 2;
  }
  // A factor of 0 turns upscaling off, so the next test doesn't inherit it.
  void TearDown() override { ochre_set_texture_upscale(0, 256, 0); }

  // Draws one frame with the texture at this address. A mode1_ other than 0 also says that smaller
  // levels follow the first one in memory.
  static Picture Draw(const std::vector<u8>& texels) {
    CommandBytes state, draw;
    s_renderer->BeginFrame();
    s_renderer->Decode(test::TexturedState(state).Bp(0x80, mode0_).Bp(0x84, mode1_));
    GXBindRawTextureMemory(0, texels.data(), kSize, kSize, GX_TF_I8, mode1_ != 0);
    s_renderer->Decode(test::TexturedRectangle(draw, 0, 0, kSize, kSize, scale_));
    s_renderer->EndFrame();
    return s_renderer->FrameBuffer();
  }
  // Until nothing is pending.
  static Picture DrawLong(const std::vector<u8>& texels) {
    // The first draw makes the request, without which nothing would be pending yet. The loop goes
    // on drawing for up to 1000 turns of 5 ms, and the last draw shows the finished texture.
    Draw(texels);
    for (u32 i = 0; i < 1000 && ochre_get_texture_upscale_stats().pending != 0; ++i) {
      Draw(texels);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return Draw(texels);
  }
  u64 Upscaled() const { return ochre_get_texture_upscale_stats().upscaled - before_.upscaled; }
  u64 Reused() const { return ochre_get_texture_upscale_stats().reused - before_.reused; }
  u64 Skipped() const { return ochre_get_texture_upscale_stats().skipped - before_.skipped; }

  static inline test::TestRenderer* s_renderer;
  static inline u32 mode0_, mode1_;
  static inline f32 scale_;
  OchreTextureUpscaleStats before_;
};

TEST_F(Upscale, ATextureGrowsWhileItIsDrawn) {
  // Copies have the same bytes at other addresses, so each one is a new texture to the renderer
  // until its contents are compared.
  const std::vector<u8> texels = Checkers(10), elsewhere = texels, later = Checkers(20);
  const Picture small = Draw(texels);
  EXPECT_EQ(Upscaled(), 0u) << "off";

  ochre_set_texture_upscale(2, 256, 0);
  EXPECT_EQ(Draw(elsewhere), small) << "the game's own image at first";
  const Picture large = DrawLong(elsewhere);
  EXPECT_EQ(Upscaled(), 1u);
  EXPECT_GT(ochre_get_texture_upscale_stats().gpuCacheBytes, 0u);

  // The source is read back from the picture: at scale 2, texel (x, y) covers the pixel (2x, 2y).
  // An I8 texel has one value for all four channels.
  std::vector<u8> source(kSize * kSize * 4), expected(source.size() * 4);
  for (u32 y = 0; y < kSize; ++y) {
    for (u32 x = 0; x < kSize; ++x)
      std::fill_n(&source[(y * kSize + x) * 4], 4, small.At(2 * x, 2 * y).r);
  }
  ochre::gfx::super_xbr_2x(source.data(), kSize, kSize, {}, expected.data());
  // The doubled texture has one texel for each pixel, so the bytes must match exactly.
  for (u32 y = 0; y < 2 * kSize; ++y) {
    for (u32 x = 0; x < 2 * kSize; ++x)
      ASSERT_EQ(large.At(x, y).r, expected[(y * 2 * kSize + x) * 4]) << x << ',' << y;
  }

  const std::vector<u8> again = texels;
  EXPECT_EQ(Draw(again), large) << "known by its contents";
  EXPECT_EQ(Reused(), 1u);
}

// The GPU chooses finer levels of a larger texture: they must be there.
TEST_F(Upscale, FromAfarTheGamesOwnLevelsShow) {
  constexpr u32 kNearestLevel = 1 << 5, kTwoLevels = 16 << 8;
  mode0_ = kNearestLevel;
  mode1_ = kTwoLevels;
  std::vector<u8> texels = Checkers(200);
  // The second level is 16 by 16, or 256 texels. Its values, 215 and 240, don't occur in the
  // first, so the picture tells which level was drawn.
  for (size_t i = 0; i < kSize * kSize / 4; ++i) texels.push_back(i % 16 < 8 ? 215 : 240);
  // Scale 1 shows the first level and 0.5 the second.
  for (const f32 scale : {1.0f, 0.5f}) {
    scale_ = scale;
    std::vector<u8> memory = texels;
    const Picture small = Draw(memory);
    ochre_set_texture_upscale(4, 256, 1);
    // The new buffer is allocated while the old one still exists, so the texture gets another
    // address.
    memory = std::vector<u8>(texels);
    EXPECT_EQ(DrawLong(memory), small) << scale;
    ochre_set_texture_upscale(0, 256, 0);
  }
  // Both scales use the same bytes, so the second turn finds the work of the first.
  EXPECT_EQ(Upscaled(), 1u);
}

TEST_F(Upscale, MemoryThatTheGameKeepsRewritingIsLeftAlone) {
  ochre_set_texture_upscale(4, 256, 0.5f);
  std::vector<u8> film = Checkers(30);
  Draw(film);
  for (const u8 dark : {40, 50, 60}) {
    // Copies into the same buffer, so the address stays and only the contents change. The change
    // to 40 is let pass, and those to 50 and 60 are the two skipped.
    std::ranges::copy(Checkers(dark), film.begin());
    Draw(film);
  }
  DrawLong(film);
  EXPECT_EQ(Skipped(), 2u) << "from the second change on";
  // The texture has a side of 32, above the limit of 16 set here.
  ochre_set_texture_upscale(4, 16, 0);
  Draw(Checkers(70));
  EXPECT_EQ(Skipped(), 3u) << "larger than wanted";
}

}  // namespace
