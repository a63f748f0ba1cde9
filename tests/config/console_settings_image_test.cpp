/*
 * Builds settings images with WiiSysconf::Build and checks them byte by byte. An image has a fixed
 * size, with a mark at each end; behind the first come a big-endian count, the offsets of the
 * entries, one more offset for their end, and the entries themselves. Names and data that don't
 * fit must raise an exception.
 */
#include "config/console_settings_image.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "platform/big_endian.h"

namespace {

u16 Word(const std::vector<u8>& image, size_t offset) { return LoadBigEndian<u16>(&image[offset]); }

std::string Bytes(const std::vector<u8>& image, size_t offset, size_t size) {
  return {reinterpret_cast<const char*>(&image[offset]), size};
}

TEST(ConsoleSettingsImage, PacksEntriesBehindTheirOffsets) {
  const auto image = WiiSysconf::Build({{"IPL.AR", 3, {1}},
                                        {"IPL.SND", 3, {2}},
                                        {"IPL.LNG", 3, {1}},
                                        {"T2", 2, {7, 8}},
                                        {"T1", 1, {9}}});
  ASSERT_EQ(image.size(), 0x4000u);
  EXPECT_EQ(Bytes(image, 0, 4), "SCv0");
  EXPECT_EQ(Bytes(image, 0x3FFC, 4), "SCed");
  EXPECT_EQ(Word(image, 4), 5);
  // Five entries and the end need six words: 6 + 2 * 6 = 18. IPL.AR takes 1 + 6 + 1 = 8 bytes, so
  // the next starts at 26.
  const size_t offsets[] = {18, 26, 35, 44, 50, 56};
  for (size_t i = 0; i < std::size(offsets); ++i)
    EXPECT_EQ(Word(image, 6 + 2 * i), offsets[i]) << i;
  // The first byte is the type shifted left by 5 plus the name's length less one: 3 * 32 + 5 =
  // 0x65. Five bits thus limit names to 32 characters. Type 2 stores its data size less one in one
  // byte, type 1 in two.
  EXPECT_EQ(Bytes(image, 18, 8), "\x65IPL.AR\x01");
  EXPECT_EQ(Bytes(image, 44, 6), std::string("\x41T2\x01\x07\x08", 6));
  EXPECT_EQ(Bytes(image, 50, 6), std::string("\x21T1\0\0\x09", 6));
}

TEST(ConsoleSettingsImage, RefusesWhatHasNoRoom) {
  EXPECT_EQ(Word(WiiSysconf::Build({}), 6), 8);
  EXPECT_NO_THROW(WiiSysconf::Build({{std::string(32, 'n'), 3, {1}}}));
  EXPECT_THROW(WiiSysconf::Build({{std::string(33, 'n'), 3, {1}}}), std::invalid_argument);
  EXPECT_THROW(WiiSysconf::Build({{"", 3, {1}}}), std::invalid_argument);
  // 10 bytes in front, then the name, the data and three more up to 16380.
  EXPECT_NO_THROW(WiiSysconf::Build({{"n", 1, std::vector<u8>(16366)}}));
  EXPECT_THROW(WiiSysconf::Build({{"n", 1, std::vector<u8>(16367)}}), std::length_error);
}

}  // namespace
