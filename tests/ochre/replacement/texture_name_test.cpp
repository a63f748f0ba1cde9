/*
 * Checks the link between a replacement file's name and the texture key it stands for, in both
 * directions. A table of names goes through parse_replacement_filename, where an empty key means
 * that the name is refused, and two keys go through format_replacement_filename, one of them back
 * again. The stream operator prints a key as its file name.
 */
#include "ochre/replacement/texture_name.h"

#include <gtest/gtest.h>

#include <ostream>

namespace ochre::gfx::texture_replacement {

std::ostream& operator<<(std::ostream& out, const RuntimeTextureKey& key) {
  return out << format_replacement_filename(key);
}

namespace {

constexpr u64 kHash = 0x0123456789ABCDEF;

TEST(TextureName, TellsWhichTextureAFileReplaces) {
  constexpr RuntimeTextureKey kPlain{kHash, 0, 64, 32, false, 5};
  // 064 reads as 64, and of twenty hash digits the last sixteen count. 4294967296 is 2^32, one
  // past the largest 32-bit value.
  constexpr struct {
    const char* name;
    std::optional<RuntimeTextureKey> key;
  } kCases[] = {
      {"tex1_64x32_0123456789abcdef_5.png", kPlain},
      {"tex1_64x32_0123456789ABCDEF_5.PNG", kPlain},
      {"tex1_064x32_m_ffff0123456789abcdef_5_arb.dds", kPlain},
      {"tex1_64x64_m_$_14_arb.dds", RuntimeTextureKey{kAnyData, 0, 64, 64, false, 14}},
      {"tex1_8x8_1_$_9.dds", RuntimeTextureKey{1, kAnyPalette, 8, 8, true, 9}},
      {"tex1_8x8_m_1_2_9.dds", RuntimeTextureKey{1, 2, 8, 8, true, 9}},
      {"TEX1_64x32_0123456789abcdef_5.png", {}},
      {"tex1_64X32_0123456789abcdef_5.png", {}},
      {"tex1_64x32_0123456789abcdef_5.tga", {}},
      {"tex1_64x32_0123456789abcdef.png", {}},
      {"tex1_64x32__5.png", {}},
      {"tex1_+64x32_1_5.png", {}},
      {"tex1_4294967296x32_1_5.png", {}},
      {"tex1_64x32_0x12_5.png", {}},
      {"tex1_8x8_1_2_9_arb.dds", {}},
      {"tex1_8x8_m_1_2_9_arb.dds", {}},
      {"tex1_.png", {}},
      {"tex1", {}},
      {"", {}},
  };
  for (const auto& c : kCases) EXPECT_EQ(parse_replacement_filename(c.name), c.key) << c.name;

  // A palette hash of 0 must not come back as "no palette".
  const RuntimeTextureKey indexed{kHash, 0, 8, 8, true, 9};
  EXPECT_EQ(format_replacement_filename(kPlain), "tex1_64x32_0123456789abcdef_5.dds");
  EXPECT_EQ(parse_replacement_filename(format_replacement_filename(indexed)), indexed);
}

}  // namespace
}  // namespace ochre::gfx::texture_replacement
