// What the readers of a pack's files accept, and what they make of it.
#include <gtest/gtest.h>
#include <png.h>

#include <cstring>
#include <vector>

#include "ochre/replacement/dds_file.h"
#include "ochre/replacement/png_file.h"
#include "tests/support/temporary_folder.h"

namespace {

using namespace ochre::gfx;
using wgpu::TextureFormat;

// The limit that the tests give both readers for an image's sides.
constexpr u32 kLargest = 1024;

// Four characters as they stand in a file, the first in the lowest byte: "DDS " becomes
// 0x20534444.
constexpr u32 Code(const char* text) {
  return static_cast<u32>(text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24);
}

// A number to write into the file, at an offset in bytes from its start.
struct Word {
  u32 offset, value;
};
// An uncompressed image of 8 x 4 texels, changed at some places.
std::string DdsFile(std::initializer_list<Word> changes, size_t size) {
  // Everything behind the first 128 bytes, the magic number and the header, stays 0x55, so texels
  // from the file can be told from zeros. The size must be at least 128, since that much is
  // cleared.
  std::string file(size, '\x55');
  std::memset(file.data(), 0, 128);
  const auto put = [&](Word word) { std::memcpy(&file[word.offset], &word.value, 4); };
  for (const Word word : {Word{0, Code("DDS ")},
                          {4, 124},
                          {12, 4},
                          {16, 8},
                          {76, 32},
                          {80, 0x41},
                          {88, 32},
                          {92, 0xFF},
                          {96, 0xFF00},
                          {100, 0xFF0000},
                          {104, 0xFF000000}})
    put(word);
  // Written last, so that a change wins over the default at the same offset.
  for (const Word word : changes) put(word);
  return file;
}

TEST(DdsFile, KnownKindsAreReadAndOthersRefused) {
  // kCompressed replaces the flags, so that the code at offset 84 decides and not the masks. With
  // DX10 a second header of 20 bytes follows, and the texels begin at 148 instead of 128.
  constexpr Word kCompressed{80, 4}, kDx10{84, Code("DX10")}, k2D{132, 3}, kOne{140, 1};
  // The sizes are just enough, or one byte less: 8 x 4 texels of 4 bytes make 128 + 128 = 256.
  // DXT1 has two blocks of 8 bytes, so 144; BC7 has two of 16 behind both headers, so 180. The 140
  // bytes of the longer header's case end within the second header.
  const struct {
    const char* what;
    std::string file;
    TextureFormat format;  // undefined: refused
  } kCases[] = {
      {"RGBA", DdsFile({}, 256), TextureFormat::RGBA8Unorm},
      {"seven levels in the file", DdsFile({{28, 7}}, 500), TextureFormat::RGBA8Unorm},
      {"BGRA", DdsFile({{92, 0xFF0000}, {100, 0xFF}}, 256), TextureFormat::BGRA8Unorm},
      {"ABGR masks", DdsFile({{92, 0xFF000000}, {104, 0xFF}}, 256), TextureFormat::Undefined},
      {"24 bits", DdsFile({{88, 24}}, 256), TextureFormat::Undefined},
      {"one byte short", DdsFile({}, 255), TextureFormat::Undefined},
      {"DXT1", DdsFile({kCompressed, {84, Code("DXT1")}}, 144), TextureFormat::BC1RGBAUnorm},
      {"DXT1, short", DdsFile({kCompressed, {84, Code("DXT1")}}, 143), TextureFormat::Undefined},
      {"DXT3", DdsFile({kCompressed, {84, Code("DXT3")}}, 500), TextureFormat::Undefined},
      {"BC7", DdsFile({kCompressed, kDx10, {128, 98}, k2D, kOne}, 180),
       TextureFormat::BC7RGBAUnorm},
      {"sRGB", DdsFile({kCompressed, kDx10, {128, 29}, k2D, kOne}, 500), TextureFormat::Undefined},
      {"array", DdsFile({kCompressed, kDx10, {128, 28}, k2D, {140, 6}}, 2000),
       TextureFormat::Undefined},
      {"header of a longer one", DdsFile({kCompressed, kDx10}, 140), TextureFormat::Undefined},
      {"cube map", DdsFile({{112, 0x200}}, 500), TextureFormat::Undefined},
      {"huge", DdsFile({{12, 0xFFFFFFFF}, {16, 0xFFFFFFFF}}, 256), TextureFormat::Undefined},
      {"nothing", "", TextureFormat::Undefined},
  };
  const TemporaryFolder folder;
  for (const auto& c : kCases) {
    WriteFile(folder / "image.dds", c.file);
    const auto image = dds::load_dds_file(folder / "image.dds", kLargest);
    ASSERT_EQ(image.has_value(), c.format != TextureFormat::Undefined) << c.what;
    if (!image) continue;
    EXPECT_EQ(image->format, c.format) << c.what;
    EXPECT_EQ(image->width, 8u);
    EXPECT_EQ(image->height, 4u);
    // The last byte comes from the file too, so the image was read to its end.
    EXPECT_EQ(image->data.data()[image->data.size() - 1], 0x55) << c.what;
  }
}

TEST(DdsFile, WhatWasDumpedReadsBackAndIsNeverOverwritten) {
  const TemporaryFolder folder;
  const std::filesystem::path file = folder / "dump.dds";
  const std::vector<u8> pixels{1, 2, 3, 4, 5, 6, 7, 8}, others(8, 9);
  EXPECT_TRUE(dds::write_rgba8_dds(file, 2, 1, pixels));
  // Reports success as well, but leaves the file that is there: the first pixels are read back
  // below.
  EXPECT_TRUE(dds::write_rgba8_dds(file, 2, 1, others));
  const auto image = dds::load_dds_file(file, kLargest);
  ASSERT_TRUE(image);
  EXPECT_EQ(std::vector(image->data.data(), image->data.data() + image->data.size()), pixels);
  // The parent is a file and not a folder, so nothing can be created below it.
  EXPECT_FALSE(dds::write_rgba8_dds(folder / "dump.dds/below.dds", 2, 1, pixels));
}

std::string PngFile(u32 format, u32 width, u32 height, const void* pixels,
                    const void* colors = nullptr) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = width;
  image.height = height;
  image.format = format;
  // Only the formats with a colour map have entries, and the palette of these tests has two.
  image.colormap_entries = colors != nullptr ? 2 : 0;
  png_alloc_size_t size = 0;
  // The first pass only measures, the second fills the string. The zeros keep 16-bit samples as
  // they are and let libpng work out the length of a row from the width.
  png_image_write_get_memory_size(image, size, 0, pixels, 0, colors);
  std::string file(size, '\0');
  png_image_write_to_memory(&image, file.data(), &size, 0, pixels, 0, colors);
  return file;
}

// Texels come out as red, green, blue and alpha, with 255 where the file has no alpha. Of 16 bits
// the upper eight remain, so the grey 0x1234 becomes 0x12 in all three colours. The indices 1, 0
// take the second palette entry first, 4, 5, 6, 7, with its own alpha.
TEST(PngFile, EveryKindBecomesRgba8) {
  constexpr u16 kGrey16[] = {0x1234, 0xABCD};
  constexpr u8 kColors[] = {10, 20, 30, 40, 50, 60};
  constexpr u8 kPalette[] = {1, 2, 3, 255, 4, 5, 6, 7}, kIndices[] = {1, 0};
  // The truncated file keeps its signature and header, 33 bytes in all, but ends before the pixels
  // are complete. So it has to be refused although its size can be read.
  const struct {
    const char* what;
    std::string file;
    std::vector<u8> pixels;  // of 2 x 1 texels; none: refused
  } kCases[] = {
      {"16-bit grey",
       PngFile(PNG_FORMAT_LINEAR_Y, 2, 1, kGrey16),
       {0x12, 0x12, 0x12, 255, 0xAB, 0xAB, 0xAB, 255}},
      {"colours", PngFile(PNG_FORMAT_RGB, 2, 1, kColors), {10, 20, 30, 255, 40, 50, 60, 255}},
      {"palette",
       PngFile(PNG_FORMAT_RGBA_COLORMAP, 2, 1, kIndices, kPalette),
       {4, 5, 6, 7, 1, 2, 3, 255}},
      {"truncated", PngFile(PNG_FORMAT_RGB, 2, 1, kColors).substr(0, 50), {}},
      {"wider than allowed",
       PngFile(PNG_FORMAT_GRAY, kLargest + 1, 1, std::string(kLargest + 1, 'a').data()),
       {}},
      {"nothing", "", {}},
  };
  const TemporaryFolder folder;
  for (const auto& c : kCases) {
    WriteFile(folder / "image.png", c.file);
    const auto image = png::load_png_file(folder / "image.png", kLargest);
    // An empty list stands for a refusal; it stops here if the reader decides otherwise, as there
    // would be no image to look at below.
    ASSERT_EQ(image.has_value(), !c.pixels.empty()) << c.what;
    if (!image) continue;
    EXPECT_EQ(image->width, 2u);
    EXPECT_EQ(image->height, 1u);
    EXPECT_EQ(std::vector(image->data.data(), image->data.data() + image->data.size()), c.pixels)
        << c.what;
  }
  // A file that isn't there gives no image either, just like one that can't be read.
  EXPECT_FALSE(png::load_png_file(folder / "absent.png", kLargest));
}

}  // namespace
