/*
 * Builds the settings file in one zero-filled buffer: a mark, the entry count, a table of
 * big-endian offsets, the entries, and a closing mark in the last four bytes. One pass over the
 * entries moves two cursors, slot through the table and position through the entries. Whatever
 * lies between the last entry and the closing mark stays zero.
 */
#include "config/console_settings_image.h"

#include <algorithm>
#include <stdexcept>

#include "platform/big_endian.h"

namespace WiiSysconf {
namespace {

constexpr size_t kFileSize = 0x4000;
constexpr size_t kTrailer = kFileSize - 4;
constexpr size_t kCount = 4;
constexpr size_t kOffsets = 6;
constexpr size_t kLongestName = 32;
// The header byte and the longest length field, whatever the entry's type needs.
constexpr size_t kLargestOverhead = 3;

enum EntryType { kBigArray = 1, kSmallArray = 2 };

}  // namespace

std::vector<u8> Build(const std::vector<Entry>& entries) {
  std::vector<u8> image(kFileSize);
  const auto put = [&image](size_t& position, const auto& bytes) {
    std::copy(bytes.begin(), bytes.end(), image.begin() + static_cast<std::ptrdiff_t>(position));
    position += bytes.size();
  };
  size_t position = 0;
  put(position, std::string("SCv0"));
  StoreBigEndian<u16>(&image[kCount], static_cast<u16>(entries.size()));

  size_t slot = kOffsets;
  // The table has one offset more than there are entries, for where the last one ends: with two
  // entries the first starts at 6 + 2 * 3 = 12.
  position = kOffsets + 2 * (entries.size() + 1);
  for (const Entry& entry : entries) {
    if (entry.name.empty() || entry.name.size() > kLongestName) {
      throw std::invalid_argument("SYSCONF entry name");
    }
    if (position + entry.name.size() + entry.data.size() + kLargestOverhead > kTrailer) {
      throw std::length_error("SYSCONF entries exceed the file");
    }
    StoreBigEndian<u16>(&image[slot], static_cast<u16>(position));
    slot += 2;
    // The name's length is stored less one, so that 32 fits the lower five bits: type 3 with a
    // 6-byte name gives 0x65.
    image[position++] = static_cast<u8>(entry.type << 5 | (entry.name.size() - 1));
    put(position, entry.name);
    // Also stored less one: 300 bytes in a big array give 299, written as 0x01 0x2B.
    const size_t length = entry.data.size() - 1;
    if (entry.type == kBigArray) image[position++] = static_cast<u8>(length >> 8);
    if (entry.type == kBigArray || entry.type == kSmallArray) {
      image[position++] = static_cast<u8>(length);
    }
    put(position, entry.data);
  }
  StoreBigEndian<u16>(&image[slot], static_cast<u16>(position));
  position = kTrailer;
  put(position, std::string("SCed"));
  return image;
}

}  // namespace WiiSysconf
