// Textures in guest memory, as draws show them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

#include "gx/gx_texture.h"
#include "ochre/stream/stream_control.h"
#include "ochre/texture/texture_decode.h"
#include "ochre/texture/tile_layout.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/ochre/support/textured_commands.h"

namespace {

using namespace ochre::gfx;
using test::Color;
using test::CommandBytes;
using test::Picture;

// Equal seeds give equal bytes, so a test that needs different contents has to pass a different
// seed.
std::vector<u8> RandomBytes(size_t size, u32 seed) {
  std::mt19937 random(seed);
  std::vector<u8> bytes(size);
  for (u8& byte : bytes) byte = static_cast<u8>(random());
  return bytes;
}

// One renderer serves all tests of the suite. Register values and bound textures can outlast a
// test, so each test sends its own state before it draws.
class Sampling : public testing::Test {
 protected:
  static void SetUpTestSuite() { s_renderer = new test::TestRenderer; }
  static void TearDownTestSuite() { delete s_renderer; }
  static inline test::TestRenderer* s_renderer;
};

// Neither side is a multiple of a tile side, so every draw also covers tiles that are cut at the
// right and bottom edges.
constexpr u16 kWidth = 37, kHeight = 21;

// Valid only for textures that are kWidth wide and have four bytes per texel, since the row length
// is not taken from the texture.
Color TexelOf(const ConvertedTexture& texture, u32 x, u32 y) {
  Color color;
  std::memcpy(&color, texture.data.data() + (y * kWidth + x) * 4, 4);
  return color;
}

// Compares exactly, with no tolerance. A failed ASSERT leaves only this helper, so the calling
// test goes on to its next rectangle and can report several formats.
void ExpectTexture(const Picture& picture, const ConvertedTexture& expected, u32 left, u32 top,
                   u32 format) {
  for (u32 y = 0; y < kHeight; ++y) {
    for (u32 x = 0; x < kWidth; ++x) {
      ASSERT_EQ(picture.At(left + x, top + y), TexelOf(expected, x, y))
          << "format " << format << " drawn at " << left << " texel " << x << ',' << y;
    }
  }
}

TEST_F(Sampling, EveryFormatShowsItsTexels) {
  constexpr u32 kFormats[] = {GX_TF_I4,     GX_TF_I8,     GX_TF_IA4,   GX_TF_IA8,
                              GX_TF_RGB565, GX_TF_RGB5A3, GX_TF_RGBA8, GX_TF_C4,
                              GX_TF_C8,     GX_TF_C14X2,  GX_TF_CMPR};
  const std::vector<u8> palette = RandomBytes(2 * 256, 3);
  // Keeps each format's bytes alive until the comparison. When the outer vector grows, the inner
  // ones are moved and their storage stays in place, so pointers bound earlier remain valid.
  std::vector<std::vector<u8>> memory;
  CommandBytes state;
  s_renderer->BeginFrame();
  s_renderer->Decode(test::TexturedState(state));
  for (const u32 format : kFormats) {
    const u32 index = static_cast<u32>(memory.size());
    memory.push_back(RandomBytes(level_bytes(*tile_layout(format), kWidth, kHeight), format));
    GXBindRawTextureMemory(0, memory.back().data(), kWidth, kHeight, format, 0);
    // The random 14-bit indices of GX_TF_C14X2 mostly lie beyond these 256 entries, so that
    // rectangle also covers out-of-range lookups.
    if (is_palette_format(format)) GXBindRawTexturePalette(0, palette.data(), GX_TL_RGB5A3, 256, 1);
    CommandBytes draw;
    // Rectangles are 40 pixels apart and 37 wide, so neighbours cannot overlap.
    s_renderer->Decode(
        test::TexturedRectangle(draw, static_cast<f32>(40 * index), 5, kWidth, kHeight));
  }
  s_renderer->EndFrame();
  const Picture picture = s_renderer->FrameBuffer();
  test::Show(picture, "texture_formats");
  for (u32 i = 0; i < memory.size(); ++i) {
    const u32 format = kFormats[i];
    // The expected picture comes from the CPU conversion of the same bytes, for palette formats
    // with the colours already filled in.
    const ConvertedTexture expected =
        is_palette_format(format) ? convert_texture_palette(format, kWidth, kHeight, 1, memory[i],
                                                            GX_TL_RGB5A3, 256, palette)
                                  : convert_texture(format, kWidth, kHeight, 1, memory[i]);
    ExpectTexture(picture, expected, 40 * i, 5, format);
  }
}

// Games overwrite textures in place and tell the hardware only that its cache is stale. Draws
// recorded before must keep the old picture.
TEST_F(Sampling, RewrittenMemoryShowsInTheNextDrawOnly) {
  std::vector<u8> memory = RandomBytes(level_bytes(*tile_layout(GX_TF_RGB565), kWidth, kHeight), 1);
  const ConvertedTexture before = convert_texture(GX_TF_RGB565, kWidth, kHeight, 1, memory);
  CommandBytes first, second;
  s_renderer->BeginFrame();
  s_renderer->Decode(test::TexturedState(first));
  GXBindRawTextureMemory(0, memory.data(), kWidth, kHeight, GX_TF_RGB565, 0);
  s_renderer->Decode(test::TexturedRectangle(second, 0, 0, kWidth, kHeight));
  // Address, size and format stay the same and only the contents change, so a cache that looks at
  // the binding alone would draw the old texels again.
  std::ranges::copy(RandomBytes(memory.size(), 2), memory.begin());
  const ConvertedTexture after = convert_texture(GX_TF_RGB565, kWidth, kHeight, 1, memory);
  CommandBytes third;
  // This register write is the only hint of the change, as the texture is not bound again. It
  // travels in the same bytes as the draw and must take effect before it.
  third.Bp(0x66, 0x1000);
  s_renderer->Decode(test::TexturedRectangle(third, 100, 0, kWidth, kHeight));
  // The frame ends long after the overwrite, so the first draw must have taken its texels when it
  // was decoded.
  s_renderer->EndFrame();
  const Picture picture = s_renderer->FrameBuffer();
  ExpectTexture(picture, before, 0, 0, GX_TF_RGB565);
  ExpectTexture(picture, after, 100, 0, GX_TF_RGB565);
}

// What callers do with texture and palette objects between two draws of one frame.
TEST_F(Sampling, ObjectsShowTheirLatestTexelsAndColors) {
  // Opaque RGB5A3 entries, high byte first: 0xFC00, 0x83E0 and 0x801F each have the top bit and
  // one full five-bit channel set.
  constexpr u8 kRed[] = {0xFC, 0x00}, kGreen[] = {0x83, 0xE0}, kBlue[] = {0x80, 0x1F};
  // One 8x4 tile of palette indices each: texels selects entry 0 everywhere and others entry 1. A
  // palette of 32 bytes has 16 entries, of which paint sets the first two.
  std::vector<u8> texels(32, 0), others(32, 1), colors(32), moreColors(32);
  std::vector<u8> linear(8 * 4 * 4, 0x40);
  const auto paint = [](std::vector<u8>& palette, const u8* first, const u8* second) {
    std::copy_n(first, 2, palette.begin());
    std::copy_n(second, 2, palette.begin() + 2);
  };
  GXTexObj texture{}, plain{};
  GXTlutObj palette{}, secondPalette{};
  // Sets the object up again on each call and loads it into the palette slot given by name, which
  // the texture refers to by the same number.
  const auto loadPalette = [](GXTlutObj& object, std::vector<u8>& entries, u32 name) {
    GXInitTlutObj(&object, entries.data(), GX_TL_RGB5A3, 16);
    GXLoadTlut(&object, name);
  };
  const auto loadTexture = [](GXTexObj& object) {
    GXInitTexObjFilter(&object, GX_NEAR, GX_NEAR);
    GXLoadTexObj(&object, GX_TEXMAP0);
  };

  // The steps build on one another, so their order matters. Each change runs just before its own
  // draw, not when the table is made, and expected is the colour on screen after it.
  struct Step {
    const char* name;
    std::function<void()> change;
    Color expected;
  };
  const Color red{255, 0, 0, 255}, green{0, 255, 0, 255}, blue{0, 0, 255, 255};
  const Step steps[] = {
      {"first load",
       [&] {
         // All texels hold index 0, so the texture shows the first painted colour, here red,
         // through slot 3.
         paint(colors, kRed, kGreen);
         loadPalette(palette, colors, 3);
         GXInitTexObjCI(&texture, texels.data(), 8, 4, GX_TF_C8, GX_CLAMP, GX_CLAMP, false, 3);
         loadTexture(texture);
       },
       red},
      {"other colours in the same memory",
       [&] {
         // Only the palette is loaded again. The texture keeps its binding and must still turn to
         // the new entry 0.
         paint(colors, kBlue, kGreen);
         loadPalette(palette, colors, 3);
       },
       blue},
      {"other texels",
       [&] {
         // The new texels hold index 1, which picks green from the palette painted in the step
         // before.
         GXInitTexObjData(&texture, others.data());
         loadTexture(texture);
       },
       green},
      {"texels rewritten",
       [&] {
         // The size stays 32, so the vector keeps its storage and the new indices appear at the
         // same address. No object is loaded again; the invalidation alone must bring them in.
         others.assign(32, 0);
         GXInvalidateTexAll();
       },
       blue},
      {"another palette slot",
       [&] {
         // The other slot has red in entry 0 while slot 3 still leads to blue, so the result shows
         // which slot was used.
         paint(moreColors, kRed, kGreen);
         loadPalette(secondPalette, moreColors, 5);
         GXInitTexObjTlut(&texture, 5);
         loadTexture(texture);
       },
       red},
      {"palette repointed",
       [&] {
         // Slot 5 now reads from colors, whose entry 0 is still blue.
         GXInitTlutObjData(&secondPalette, colors.data());
         GXLoadTlut(&secondPalette, 5);
       },
       blue},
      {"palette and texture gone, and their memory used again",
       [&] {
         // Destroying the objects does not undo their loads: the draw still finds the texture and
         // slot 5, and entry 0 of the repainted memory is now green.
         GXDestroyTlutObj(&secondPalette);
         GXDestroyTexObj(&texture);
         paint(colors, kGreen, kRed);
       },
       green},
      {"the host's own format",
       [&] {
         // Has no palette, so a leftover palette binding would show as a wrong colour. Each
         // channel is simply 0x40.
         GXInitTexObj(&plain, linear.data(), 8, 4, GX_TF_RGBA8_PC, GX_CLAMP, GX_CLAMP, false);
         loadTexture(plain);
       },
       {0x40, 0x40, 0x40, 0x40}},
      {"back to the palette",
       [&] {
         // Slot 3 was last loaded in the second step and still leads to colors, which now starts
         // with green.
         GXInitTexObjCI(&texture, texels.data(), 8, 4, GX_TF_C8, GX_CLAMP, GX_CLAMP, false, 3);
         loadTexture(texture);
       },
       green},
  };
  CommandBytes state;
  s_renderer->BeginFrame();
  s_renderer->Decode(test::TexturedState(state));
  f32 x = 0;
  for (const Step& step : steps) {
    step.change();
    // The GX calls made by the step have to be processed before the draw, which goes to the
    // renderer directly.
    ochre::gx::fifo::drain();
    CommandBytes draw;
    s_renderer->Decode(test::TexturedRectangle(draw, x, 0, 8, 4));
    x += 10;
  }
  s_renderer->EndFrame();
  const Picture picture = s_renderer->FrameBuffer();
  // Samples the middle of each 8x4 rectangle. They start 10 pixels apart, so the point is four
  // pixels from the left edge.
  for (u32 i = 0; i < std::size(steps); ++i)
    EXPECT_EQ(picture.At(i * 10 + 4, 2), steps[i].expected) << steps[i].name;
}

// Drawn at half and a quarter of its size, a texture shows its own smaller levels.
TEST_F(Sampling, SmallDrawsShowTheLowerLevels) {
  // The largest level is given in sixteenths, so 2 * 16 permits the levels 0 to 2.
  constexpr u32 kNearestLevel = 1 << 5, kThreeLevels = 2 * 16 << 8;
  std::vector<u8> memory;
  // Each level is a single grey of four times its side: 128, 64 and 32. The sides are whole tiles,
  // so a level takes exactly size * size bytes.
  for (const u32 size : {32u, 16u, 8u})
    memory.resize(memory.size() + size * size, static_cast<u8>(size * 4));
  CommandBytes state;
  s_renderer->BeginFrame();
  s_renderer->Decode(test::TexturedState(state).Bp(0x80, kNearestLevel).Bp(0x84, kThreeLevels));
  GXBindRawTextureMemory(0, memory.data(), 32, 32, GX_TF_I8, kTexObjMipmapped);
  for (const u32 size : {32u, 16u, 8u}) {
    CommandBytes draw;
    // The left edge, size * 4, is also the grey that the level should show. The scale is 1, 0.5 or
    // 0.25, so each rectangle should need exactly one level.
    s_renderer->Decode(test::TexturedRectangle(draw, size * 4.0f, 0, 32, 32, size / 32.0f));
  }
  s_renderer->EndFrame();
  const Picture picture = s_renderer->FrameBuffer();
  for (const u32 size : {32u, 16u, 8u}) EXPECT_EQ(picture.At(size * 4 + 3, 3).r, size * 4) << size;
}

// The register for the largest level counts levels that lie behind the end of guest memory.
u64 GenerationUpTo(const void* end, const void* data, u64 size) {
  return static_cast<const u8*>(data) + size <= end ? 1 : ~u64{0};
}
// Lives outside the test because the hook's lambda captures nothing and can reach the end only
// through a static.
const u8* s_memoryEnd;

TEST_F(Sampling, LevelsBehindTheEndOfGuestMemoryAreLeftOut) {
  // Exactly the first two of six levels: an over-read of a heap block ends the test under a
  // checker, and the texture must still show.
  const u64 size =
      level_bytes(*tile_layout(GX_TF_I8), 32, 32) + level_bytes(*tile_layout(GX_TF_I8), 16, 16);
  // Exactly 1024 + 256 bytes, so reading even one byte of the third level leaves the block.
  const std::vector<u8> memory = RandomBytes(size, 7);
  s_memoryEnd = memory.data() + size;
  ochre_set_guest_write_hooks(
      [](const void* data, u64 length) { return GenerationUpTo(s_memoryEnd, data, length); },
      nullptr);
  CommandBytes state, draw;
  s_renderer->BeginFrame();
  s_renderer->Decode(test::TexturedState(state));
  GXBindRawTextureMemory(0, memory.data(), 32, 32, GX_TF_I8, kTexObjMipmapped);
  // 0x50 in the upper byte is 80 sixteenths, which is level 5. The chain from 32x32 down to 1x1
  // thus claims six levels.
  draw.Bp(0x84, 0x5000);
  s_renderer->Decode(test::TexturedRectangle(draw, 0, 0, 32, 32));
  s_renderer->EndFrame();
  // Taken out before the test ends, because the hook compares against an address that dies with
  // memory.
  ochre_set_guest_write_hooks(nullptr, nullptr);
  const Picture picture = s_renderer->FrameBuffer();
  // Tiles are 8 texels wide and hold 32 bytes, so texel 7 is still byte 7 while texel 8 is the
  // first byte of the second tile.
  EXPECT_EQ(picture.At(7, 0).r, memory[7]);
  EXPECT_EQ(picture.At(8, 0).r, memory[32]);
}

}  // namespace
