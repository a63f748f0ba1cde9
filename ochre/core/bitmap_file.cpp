/*
 * Builds a complete BMP image in memory, or takes raw bytes as they are, and hands the whole to
 * platform::ReplaceFile, whose result converts to false on success.
 */
#include "ochre/core/bitmap_file.h"

#include <cstring>

#include "platform/atomic_file.h"

namespace ochre {
namespace {

constexpr u32 kHeaderSize = 54;

template <class T>
void Put(std::string& bytes, size_t offset, T value) {
  // Copied bytewise, since offsets such as 2 and 10 are not aligned for four-byte values.
  std::memcpy(bytes.data() + offset, &value, sizeof(value));
}

}  // namespace

bool write_bmp(const std::string& path, const u8* pixels, u32 width, u32 height, u32 bytesPerRow,
               bool swapRedBlue) {
  // Without the alpha channel: what the game leaves there would hide the picture in many viewers.
  const u64 row = (u64{width} * 3 + 3) / 4 * 4;
  const u64 size = kHeaderSize + row * height;
  // The header stores the file size in 32 bits, so a larger picture is refused.
  if (width == 0 || height == 0 || size > ~u32{0}) return false;
  // The zeros also serve as row padding: 5 pixels take 15 bytes in a row of 16.
  std::string file(size, '\0');
  file[0] = 'B';
  file[1] = 'M';
  Put(file, 2, static_cast<u32>(size));
  Put(file, 10, kHeaderSize);
  Put(file, 14, u32{40});
  Put(file, 18, width);
  Put(file, 22, height);
  Put(file, 26, u16{1});
  Put(file, 28, u16{24});
  Put(file, 34, static_cast<u32>(row * height));
  const u32 red = swapRedBlue ? 2 : 0;
  for (u32 y = 0; y < height; ++y) {
    const u8* from = pixels + u64{y} * bytesPerRow;
    // BMP rows run from the bottom up when the height is positive.
    char* to = file.data() + kHeaderSize + row * (height - 1 - y);
    for (u32 x = 0; x < width; ++x, from += 4, to += 3) {
      to[0] = static_cast<char>(from[2 - red]);
      to[1] = static_cast<char>(from[1]);
      to[2] = static_cast<char>(from[red]);
    }
  }
  return !platform::ReplaceFile(path, file);
}

bool write_bytes(const std::string& path, const u8* bytes, u64 size) {
  return !platform::ReplaceFile(path, {reinterpret_cast<const char*>(bytes), size});
}

}  // namespace ochre
