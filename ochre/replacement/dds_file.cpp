/*
 * Loads the largest level of a DDS file and writes plain RGBA8 ones. Loading goes from strict to
 * costly: the header is checked, its format code is looked up, the claimed size is compared with
 * the file's, and then memory is taken and the pixels are read. Whatever fails on the way yields
 * an empty result. The headers are copied as raw bytes in both directions, so the structs must
 * match the file's layout exactly and the machine must be little-endian.
 */
#include "ochre/replacement/dds_file.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <string>

#include "ochre/texture/texture_factory.h"
#include "platform/atomic_file.h"

namespace ochre::gfx::dds {
namespace {

// The file's start; all numbers are little-endian.
struct DDSHeader {
  u32 magic;
  u32 size;
  u32 flags;
  u32 height;
  u32 width;
  u32 pitch;
  u32 depth;
  u32 mipCount;
  u32 reserved[11];
  u32 pixelFormatSize;
  u32 pixelFlags;
  u32 fourCC;
  u32 bitCount;
  u32 masks[4];  // red, green, blue, alpha
  u32 caps;
  u32 caps2;
  u32 unused[3];
};
// The magic's 4 bytes and the 124 that `size` states. A field added or resized here would shift
// everything read after it.
static_assert(sizeof(DDSHeader) == 128);

// Follows the header when its code is "DX10".
struct DX10Header {
  u32 format;  // DXGI_FORMAT
  u32 dimension;
  u32 miscFlag;
  u32 arraySize;
  u32 miscFlags2;
};
static_assert(sizeof(DX10Header) == 20);

// The first letter lands in the lowest byte, as a little-endian read of the file's text does: "DDS
// " becomes 0x20534444. The parameter's length of 5 counts the terminator, so a literal must have
// four letters.
constexpr u32 FourCC(const char (&text)[5]) {
  return static_cast<u32>(text[0]) | static_cast<u32>(text[1]) << 8 |
         static_cast<u32>(text[2]) << 16 | static_cast<u32>(text[3]) << 24;
}

constexpr u32 kMagic = FourCC("DDS ");
constexpr u32 kHeaderSize = 124;
constexpr u32 kPixelFormatSize = 32;
constexpr u32 kHasFourCC = 0x4, kHasColors = 0x40, kHasAlpha = 0x1;
constexpr u32 kCubeMap = 0x200, kVolume = 0x200000;
constexpr u32 kTexture2D = 3;

// As bytes in the file: red, green, blue, alpha. In the other table blue and red change places.
constexpr u32 kRgbaMasks[4] = {0x000000FF, 0x0000FF00, 0x00FF0000, 0xFF000000};
constexpr u32 kBgraMasks[4] = {0x00FF0000, 0x0000FF00, 0x000000FF, 0xFF000000};

struct FormatCode {
  u32 code;
  wgpu::TextureFormat format;
};
constexpr FormatCode kFourCCs[] = {
    {FourCC("DXT1"), wgpu::TextureFormat::BC1RGBAUnorm},
    {FourCC("DXT5"), wgpu::TextureFormat::BC3RGBAUnorm},
    {FourCC("ATI2"), wgpu::TextureFormat::BC5RGUnorm},
};
// Just the linear codes. The sRGB variants have codes of their own, which are not found here, so
// such files are refused.
constexpr FormatCode kDxgiFormats[] = {
    {28, wgpu::TextureFormat::RGBA8Unorm},   {87, wgpu::TextureFormat::BGRA8Unorm},
    {71, wgpu::TextureFormat::BC1RGBAUnorm}, {77, wgpu::TextureFormat::BC3RGBAUnorm},
    {83, wgpu::TextureFormat::BC5RGUnorm},   {98, wgpu::TextureFormat::BC7RGBAUnorm},
};

template <size_t N>
std::optional<wgpu::TextureFormat> Find(const FormatCode (&table)[N], u32 code) {
  const FormatCode* row = std::ranges::find(table, code, &FormatCode::code);
  if (row == std::end(table)) return {};
  return row->format;
}

// False also when the file ends within the record, or was never opened. T must be plain data
// without padding.
template <class T>
bool Read(std::istream& file, T& record) {
  return static_cast<bool>(file.read(reinterpret_cast<char*>(&record), sizeof(record)));
}

// The limit on both sides comes before any size is computed from them. Cube maps and volumes are
// refused, as the loader reads a single 2D image.
bool IsValid(const DDSHeader& header, u32 largestSide) {
  return header.magic == kMagic && header.size == kHeaderSize &&
         header.pixelFormatSize == kPixelFormatSize && header.width != 0 && header.height != 0 &&
         header.width <= largestSide && header.height <= largestSide &&
         (header.caps2 & (kCubeMap | kVolume)) == 0;
}

// Leaves the file at its pixels.
std::optional<wgpu::TextureFormat> ReadFormat(std::istream& file, const DDSHeader& header) {
  if ((header.pixelFlags & kHasFourCC) != 0) {
    if (header.fourCC != FourCC("DX10")) return Find(kFourCCs, header.fourCC);
    // These 20 bytes lie between header and pixels, so reading them moves the pixels' start from
    // 128 to 148.
    DX10Header extension;
    if (!Read(file, extension) || extension.dimension != kTexture2D || extension.arraySize != 1)
      return {};
    return Find(kDxgiFormats, extension.format);
  }
  // The masks must match in all four channels; a 32-bit file with an empty alpha mask is refused.
  if ((header.pixelFlags & kHasColors) == 0 || header.bitCount != 32) return {};
  if (std::ranges::equal(header.masks, kRgbaMasks)) return wgpu::TextureFormat::RGBA8Unorm;
  if (std::ranges::equal(header.masks, kBgraMasks)) return wgpu::TextureFormat::BGRA8Unorm;
  return {};
}

}  // namespace

std::optional<ConvertedTexture> load_dds_file(const std::filesystem::path& path, u32 largestSide) {
  std::ifstream file(path, std::ios::binary);
  DDSHeader header;
  if (!Read(file, header) || !IsValid(header, largestSide)) return {};
  const std::optional<wgpu::TextureFormat> format = ReadFormat(file, header);
  if (!format) return {};

  // A small file may claim to be huge: look before taking the memory.
  const u64 size = calc_texture_size(*format, header.width, header.height, 1);
  std::error_code error;
  const u64 fileSize = std::filesystem::file_size(path, error);
  // tellg() is where the pixels begin. A 2 x 2 RGBA8 image needs 128 + 16 = 144 bytes; more is
  // fine, since smaller levels may follow. The error code keeps a failed size query from throwing.
  if (error || fileSize < static_cast<u64>(file.tellg()) + size) return {};
  ConvertedTexture texture{
      .format = *format, .width = header.width, .height = header.height, .data = ByteBuffer(size)};
  if (!file.read(reinterpret_cast<char*>(texture.data.data()), static_cast<std::streamsize>(size)))
    return {};
  return texture;
}

// `pixels` must hold width * height * 4 bytes in rows without gaps: the length is not compared
// with the header.
bool write_rgba8_dds(const std::filesystem::path& path, u32 width, u32 height,
                     ArrayRef<u8> pixels) {
  constexpr u32 kWrittenFlags = 0x100F;  // size, pitch and pixel format are given
  constexpr u32 kTextureCaps = 0x1000;
  // Fields not named here become 0, among them `caps2`, so IsValid() accepts the result and the
  // masks lead ReadFormat() back to RGBA8.
  DDSHeader header{.magic = kMagic,
                   .size = kHeaderSize,
                   .flags = kWrittenFlags,
                   .height = height,
                   .width = width,
                   .pitch = width * 4,
                   .mipCount = 1,
                   .pixelFormatSize = kPixelFormatSize,
                   .pixelFlags = kHasColors | kHasAlpha,
                   .bitCount = 32,
                   .caps = kTextureCaps};
  std::ranges::copy(kRgbaMasks, header.masks);
  std::string file(reinterpret_cast<const char*>(&header), sizeof(header));
  file.append(reinterpret_cast<const char*>(pixels.data()), pixels.size());
  const std::error_code error = platform::CreateFileExclusively(path, file);
  // A file that exists already counts as success, so dumping the same texture twice is no error.
  return !error || error == std::errc::file_exists;
}

}  // namespace ochre::gfx::dds
