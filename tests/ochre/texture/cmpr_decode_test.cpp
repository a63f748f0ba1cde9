// The GPU's decoder against the processor's.
#include "ochre/texture/cmpr_decode.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "ochre/texture/texture_decode.h"
#include "ochre/texture/texture_factory.h"
#include "ochre/texture/tile_layout.h"
#include "tests/ochre/support/test_renderer.h"

namespace {

using namespace ochre::gfx;

std::vector<u8> RandomBytes(size_t size) {
  // Seeded with the size, so equal sizes give equal bytes. The test relies on this when it makes
  // the same data again for the processor's decoder.
  std::mt19937 random(static_cast<u32>(size));
  std::vector<u8> bytes(size);
  for (u8& byte : bytes) byte = static_cast<u8>(random());
  return bytes;
}

TEST(CmprDecode, EveryTexelEqualsTheProcessors) {
  struct Size {
    u32 width, height, levels, bytes;
  };
  // CMPR stores 8 x 8 texels in 32 bytes and rounds each level up to whole tiles. 37 x 21 takes 5
  // * 3 tiles, or 480 bytes; 100 x 50 with three levels takes 91 + 28 + 8 = 127 tiles, or 4064
  // bytes.
  constexpr Size kSizes[] = {{8, 8, 1, 32},      {1, 1, 1, 32},        {37, 21, 1, 480},
                             {100, 50, 3, 4064}, {256, 128, 9, 21952}, {9, 300, 2, 3040}};
  test::TestRenderer renderer;
  std::vector<TexturePtr> textures;
  renderer.BeginFrame();
  for (const auto& [width, height, levels, bytes] : kSizes) {
    textures.push_back(new_dynamic_texture_2d(width, height, levels, GX_TF_CMPR, "test",
                                              tex_cmpr_decode::kTargetUsage));
    // Data one byte short must be refused as a whole.
    EXPECT_FALSE(tex_cmpr_decode::queue(textures.back(), RandomBytes(bytes - 1)));
    EXPECT_TRUE(tex_cmpr_decode::queue(textures.back(), RandomBytes(bytes)));
  }
  // The queued decoding belongs to the open frame, so the textures are read only after it has
  // ended.
  renderer.EndFrame();
  EXPECT_FALSE(tex_cmpr_decode::queue(textures[0], RandomBytes(32))) << "no frame is open";
  for (size_t i = 0; i < textures.size(); ++i) {
    const auto& [width, height, levels, bytes] = kSizes[i];
    const ConvertedTexture expected =
        convert_texture(GX_TF_CMPR, width, height, levels, RandomBytes(bytes));
    // The expected levels lie one after another without gaps, four bytes per texel; the pointer
    // moves on by one level each round.
    const u8* texels = expected.data.data();
    for (u32 level = 0; level < levels; ++level) {
      const test::Picture picture = test::ReadTexture(textures[i]->texture, level);
      // Stops the test on a wrong size, before the comparison could run past the expected data.
      ASSERT_EQ(picture.pixels.size(), mip_size(width, level) * mip_size(height, level));
      EXPECT_EQ(std::memcmp(picture.pixels.data(), texels, picture.pixels.size() * 4), 0)
          << width << 'x' << height << " level " << level;
      texels += picture.pixels.size() * 4;
    }
  }
}

}  // namespace
