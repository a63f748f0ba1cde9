// A player's pictures in place of the game's textures, from the folder to the screen.
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "gx/gx_texture.h"
#include "ochre/core/render_target.h"
#include "ochre/replacement/dds_file.h"
#include "ochre/stream/stream_control.h"
#include "ochre/texture/texture_budget.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/ochre/support/textured_commands.h"
#include "tests/support/temporary_folder.h"

namespace {

using namespace ochre::gfx;
namespace fs = std::filesystem;
using test::Color;
using test::CommandBytes;

constexpr Color kRed{255, 0, 0, 255}, kGreen{0, 255, 0, 255}, kBlue{0, 0, 255, 255},
    kWhite{255, 255, 255, 255};

// Writes a square picture of one colour and makes the folders above it. A failed ASSERT leaves
// only this function: the test that called it goes on.
void WriteImage(const fs::path& file, u32 size, Color color) {
  fs::create_directories(file.parent_path());
  std::vector<u8> pixels;
  for (u32 i = 0; i < size * size; ++i)
    pixels.insert(pixels.end(), {color.r, color.g, color.b, color.a});
  ASSERT_TRUE(dds::write_rgba8_dds(file, size, size, pixels));
}

constexpr u32 kSize = 32;

using Load = std::function<void()>;  // a texture into map 0

// Textures of one colour each, side by side, the last at half its size.
class Textures {
 public:
  // Each object has a renderer of its own on the folder, so building another one stands for
  // starting the game again.
  Textures(const std::string& folder, const std::vector<Load>& loads)
      : renderer_({.folder = folder, .textureReplacements = true}), loads_(loads) {}

  // What the frame shows of them.
  std::vector<Color> Draw() {
    CommandBytes state;
    renderer_.BeginFrame();
    renderer_.Decode(test::TexturedState(state));
    for (u32 i = 0; i < loads_.size(); ++i) {
      loads_[i]();
      // The loads go through the GX fifo, while the rectangles are handed to the renderer
      // directly. Draining here puts load i before draw i; all of them share map 0, so a late load
      // would show in the wrong rectangle.
      ochre::gx::fifo::drain();
      CommandBytes draw;
      renderer_.Decode(test::TexturedRectangle(draw, static_cast<f32>(kSize * i), 0, kSize, kSize,
                                               i + 1 == loads_.size() ? 0.5f : 1));
    }
    renderer_.EndFrame();
    const test::Picture picture = renderer_.FrameBuffer();
    std::vector<Color> shown;
    // Eight pixels in from the left and the top lies inside even a rectangle of half the size.
    // Texture 2 is read at x = 32 * 2 + 8 = 72.
    for (u32 i = 0; i < loads_.size(); ++i) shown.push_back(picture.At(kSize * i + 8, 8));
    return shown;
  }

  // Until the files have been read.
  std::vector<Color> DrawUntil(const std::vector<Color>& wanted) {
    // The minute is only a bound for failure. The last picture is returned either way, so that the
    // caller's comparison can print what was shown instead.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    std::vector<Color> shown = Draw();
    while (shown != wanted && std::chrono::steady_clock::now() < end) shown = Draw();
    return shown;
  }

 private:
  test::TestRenderer renderer_;
  std::vector<Load> loads_;
};

std::vector<Load> Greys(const std::vector<u8>& greys) {
  std::vector<Load> loads;
  for (const u8 grey : greys) {
    // I8 takes one byte a texel, and a grey of 10 is expected on the screen as 10 in all four
    // channels. The loader shares ownership of the texels, so the pointer given to GX stays valid
    // as long as the loader exists.
    const auto texels = std::make_shared<std::vector<u8>>(kSize * kSize, grey);
    loads.push_back(
        [texels] { GXBindRawTextureMemory(0, texels->data(), kSize, kSize, GX_TF_I8, 0); });
  }
  return loads;
}

TEST(TexturePack, ADumpedTexturePaintedOverShowsAtTheNextStart) {
  const TemporaryFolder folder;
  const fs::path dumps = folder / "texture_dumps", pack = folder / "texture_replacements";
  const std::vector<Load> greys = Greys({10, 20, 30});
  const std::vector<Color> original{{10, 10, 10, 10}, {20, 20, 20, 20}, {30, 30, 30, 30}};
  // Without a pack the game's own textures show, and this run leaves the dumps that are read next.
  // The renderer is gone by the end of the statement.
  EXPECT_EQ(Textures(folder.Path(), greys).Draw(), original);

  // In the order of the greys.
  std::vector<fs::path> names(greys.size());
  for (const fs::path& file : fs::directory_iterator(dumps)) {
    const auto image = dds::load_dds_file(file, 32);
    ASSERT_TRUE(image) << file;
    // The first byte of a dump is its grey: 10, 20 and 30 give the places 0, 1 and 2. Any other
    // grey from 40 up, or one below 10, where the subtraction wraps, makes at() throw.
    names.at(image->data.data()[0] / 10u - 1) = file.filename();
  }
  // Neither the subfolder nor twice the width of the game's texture may keep this picture from
  // being used.
  WriteImage(pack / "deep" / names[0], 64, kRed);
  // A file that can't be read leaves the game's own texture in place, which is why the second
  // colour of `painted` is the original.
  WriteFile(pack / names[1], "damaged");
  WriteImage(pack / names[2], 32, kWhite);
  // The last texture is drawn small enough to sample level 1, so green has to show and not the
  // white of level 0. The wrongly sized level 2 must not cost the picture its good levels.
  WriteImage(pack / (names[2].stem().string() + "_mip1.dds"), 16, kGreen);
  WriteImage(pack / (names[2].stem().string() + "_mip2.dds"), 16, kRed);  // should have 8
  // The link leads back to the pack itself: a search that followed it blindly would go round in
  // circles.
  fs::create_directory_symlink(pack, pack / "deep" / "again");
  const std::vector<Color> painted{kRed, original[1], kGreen};
  EXPECT_EQ(Textures(folder.Path(), greys).DrawUntil(painted), painted);

  // A large picture holds nothing up: the game's own shows until it is read.
  fs::remove(pack / names[1]);  // dumps never overwrite
  WriteImage(pack / names[1], 4096, kWhite);
  Textures large(folder.Path(), greys);
  EXPECT_EQ(large.Draw()[1], original[1]);
  const std::vector<Color> all{kRed, kWhite, kGreen};
  EXPECT_EQ(large.DrawUntil(all), all);
}

// Texels that are all entry 2 of a palette with this colour there, and anything around it.
Load Indexed(GXTexFmt format, u16 color, u16 others, bool fromObject = true) {
  // C4 packs two texels into a byte, so 0x22 is entry 2 twice. The buffer has room for two bytes a
  // texel, as C14X2 needs; the other formats read only its beginning.
  const u8 low = format == GX_TF_C4 ? 0x22 : 2;
  const auto texels = std::make_shared<std::vector<u8>>(kSize * kSize * 2, low);
  // The index has 14 bits. Setting the two above it gives 0xC002, which must still mean entry 2.
  for (u32 i = 0; format == GX_TF_C14X2 && i < texels->size(); i += 2) (*texels)[i] = 0xC0;
  const auto palette = std::make_shared<std::vector<u8>>();
  for (const u16 entry : {others, others, color, others})
    palette->insert(palette->end(), {static_cast<u8>(entry >> 8), static_cast<u8>(entry)});
  return [=] {
    // Both ways bind the same texels and colours to map 0, but this one does it without a palette
    // object.
    if (!fromObject) {
      GXBindRawTextureMemory(0, texels->data(), kSize, kSize, format, 0);
      GXBindRawTexturePalette(0, palette->data(), GX_TL_RGB5A3, 4, 1);
      return;
    }
    GXTlutObj colors;
    GXInitTlutObj(&colors, palette->data(), GX_TL_RGB5A3, 4);
    // The texture refers to its palette by slot, so this 7 and the one given to GXInitTexObjCI
    // must agree.
    GXLoadTlut(&colors, 7);
    GXTexObj texture;
    GXInitTexObjCI(&texture, texels->data(), kSize, kSize, format, GX_CLAMP, GX_CLAMP, false, 7);
    GXLoadTexObj(&texture, GX_TEXMAP0);
  };
}

TEST(TexturePack, TexturesInOtherColoursAreOthers) {
  const TemporaryFolder folder;
  const fs::path dumps = folder / "texture_dumps";
  // RGB5A3 with the top bit set is opaque with five bits a channel: 0xFC00 has all red bits set,
  // 0x83E0 all green ones.
  constexpr u16 kRedEntry = 0xFC00, kGreenEntry = 0x83E0;
  const auto draw = [&](u16 others, const std::vector<Color>& wanted) {
    Textures textures(
        folder.Path(),
        {Indexed(GX_TF_C4, kRedEntry, others), Indexed(GX_TF_C8, kRedEntry, others),
         Indexed(GX_TF_C8, kGreenEntry, others), Indexed(GX_TF_C14X2, kRedEntry, others),
         Indexed(GX_TF_C8, kGreenEntry, others, false)});
    return textures.DrawUntil(wanted);
  };
  const std::vector<Color> original{kRed, kRed, kGreen, kRed, kGreen};
  EXPECT_EQ(draw(0x8000, original), original);

  fs::path green;
  for (const fs::path& file : fs::directory_iterator(dumps)) {
    const auto image = dds::load_dds_file(file, kSize);
    ASSERT_TRUE(image) << file;
    // Byte 1 is the green channel, 255 in the green texture and 0 in the red ones.
    if (image->data.data()[1] == 255) green = file.filename();
  }
  WriteImage(folder / "texture_replacements" / green, kSize, kWhite);
  std::string withoutObject = green.string();
  // The sixteen digits before the last underscore are the palette's hash. Zeros there name the
  // same texels with a palette that came without an object.
  withoutObject.replace(withoutObject.rfind('_') - 16, 16, 16, '0');
  WriteImage(folder / "texture_replacements" / withoutObject, kSize, kBlue);
  const std::vector<Color> painted{kRed, kRed, kWhite, kRed, kBlue};
  EXPECT_EQ(draw(0x9234, painted), painted) << "entries that the texture doesn't use have changed";
  // Five textures were drawn in two runs, yet there are four files: the one bound without an
  // object isn't dumped, and changing unused entries adds none.
  EXPECT_EQ(std::distance(fs::directory_iterator(dumps), {}), 4) << "no object, no name";
}

TEST(TextureBudget, DropsWhatWasNotSampledForLongest) {
  // Null handles will do, since only the bookkeeping is tested and nothing is drawn.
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
  // The second texture was last used around frame 1001, so it is the one to go: 100 - 50 + 1
  // leaves 51 bytes.
  first->lastUse = 1999;
  EXPECT_TRUE(kept.Add(3, texture(), 1));
  EXPECT_EQ(kept.Find(1), first);
  EXPECT_EQ(kept.Find(2), nullptr);
  EXPECT_EQ(kept.bytes(), 51u);
  // More than the whole budget can never fit, so the request is refused and the first texture
  // stays.
  EXPECT_FALSE(kept.Add(4, texture(), 101));
  EXPECT_FALSE(first->dropped);
}

}  // namespace
