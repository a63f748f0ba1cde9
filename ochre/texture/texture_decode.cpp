/*
 * Converts levels of tiled guest data into linear rows. convert_texture settles the level count,
 * checks the size of the data and then runs the decoder that the format table names, in that order
 * because the decoding loops step through the source without looking for its end.
 * convert_texture_palette builds on it: convert_texture yields 16-bit indices, convert_tlut yields
 * colours, and a table lookup joins the two. Unusable data comes back as a result without bytes,
 * and shortened data with a lower level count, so callers go by the result and not by what they
 * asked for.
 */
#include "ochre/texture/texture_decode.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "ochre/core/log.h"
#include "ochre/texture/arbitrary_mips.h"
#include "ochre/texture/tile_decoders.h"
#include "ochre/texture/tile_layout.h"

namespace ochre::gfx {
namespace {

constexpr Module Log{"ochre::gfx"};

// One level, one row of tiles after the other.
template <class Decoder>
void DecodeLevel(const u8* source, u8* out, u32 width, u32 height) {
  constexpr u32 kAcross = Decoder::kTileWidth, kDown = Decoder::kTileHeight;
  const size_t pitch = size_t{width} * Decoder::kTexelBytes;
  for (u32 top = 0; top < height; top += kDown) {
    u8* rowOut = out + top * pitch;
    const u32 rows = std::min(kDown, height - top);
    for (u32 x = 0; x < width; x += kAcross, source += Decoder::kTileBytes) {
      u8* tileOut = rowOut + size_t{x} * Decoder::kTexelBytes;
      if (rows == kDown && x + kAcross <= width) {
        Decoder::Tile(source, tileOut, pitch);
        continue;
      }
      // Decoding a cut-off tile in place would spill into the next row or past the buffer. It goes
      // to scratch first and just its visible part is copied: with 4-texel tiles and a width of
      // 10, the tile at x = 8 gives 2 texels a row.
      constexpr size_t kScratchPitch = kAcross * Decoder::kTexelBytes;
      alignas(32) u8 scratch[kScratchPitch * kDown];
      Decoder::Tile(source, scratch, kScratchPitch);
      const size_t visible = size_t{std::min(kAcross, width - x)} * Decoder::kTexelBytes;
      for (u32 y = 0; y < rows; ++y) {
        std::memcpy(tileOut + y * pitch, scratch + y * kScratchPitch, visible);
      }
    }
  }
}

template <class Decoder>
ByteBuffer DecodeTiled(u32 width, u32 height, u32 mipCount, ArrayRef<u8> data) {
  size_t size = 0;
  for (u32 level = 0; level < mipCount; ++level) {
    size += size_t{mip_size(width, level)} * mip_size(height, level) * Decoder::kTexelBytes;
  }
  ByteBuffer result(size);
  const u8* source = data.data();
  u8* out = result.data();
  for (u32 level = 0; level < mipCount; ++level) {
    const u32 w = mip_size(width, level), h = mip_size(height, level);
    DecodeLevel<Decoder>(source, out, w, h);
    // The two pointers move by different measures: the source by whole tiles, as DecodeLevel
    // consumed them, the output by visible texels. With 4x4 tiles of 32 bytes, a 10x10 level takes
    // 9 tiles, 288 bytes, and gives 400 bytes of RGBA8.
    source += level_bytes({Decoder::kTileWidth, Decoder::kTileHeight, Decoder::kTileBytes}, w, h);
    out += size_t{w} * h * Decoder::kTexelBytes;
  }
  return result;
}

// One byte a texel, untiled.
ByteBuffer DecodeLinearGrey(u32 width, u32 height, u32 mipCount, ArrayRef<u8> data) {
  size_t texels = 0;
  for (u32 level = 0; level < mipCount; ++level) {
    texels += size_t{mip_size(width, level)} * mip_size(height, level);
  }
  ByteBuffer result(texels * 4);
  u8* out = result.data();
  // The byte goes into all four channels, alpha included: 0x80 becomes 80 80 80 80.
  for (size_t i = 0; i < texels; ++i) std::memset(out + 4 * i, data[i], 4);
  return result;
}

struct TextureFormat {
  u32 gxFormat;
  ByteBuffer (*decode)(u32 width, u32 height, u32 mipCount, ArrayRef<u8> data);  // null: as it is
};
// Depth formats borrow the decoder of the colour format with the same texel size. needs_decoding
// reads this table too, so an entry decides both the decoder and whether the factory converts at
// all.
constexpr TextureFormat kFormats[] = {
    {GX_TF_I4, DecodeTiled<TextureDecoderI4>},
    {GX_TF_I8, DecodeTiled<TextureDecoderI8>},
    {GX_TF_IA4, DecodeTiled<TextureDecoderIA4>},
    {GX_TF_IA8, DecodeTiled<TextureDecoderIA8>},
    {GX_TF_RGB565, DecodeTiled<TextureDecoderRGB565>},
    {GX_TF_RGB5A3, DecodeTiled<TextureDecoderRGB5A3>},
    {GX_TF_RGBA8, DecodeTiled<TextureDecoderRGBA8>},
    {GX_TF_C4, DecodeTiled<TextureDecoderC4>},
    {GX_TF_C8, DecodeTiled<TextureDecoderC8>},
    {GX_TF_C14X2, DecodeTiled<TextureDecoderC14X2>},
    {GX_TF_CMPR, DecodeTiled<TextureDecoderCMPR>},
    {GX_TF_Z8, DecodeTiled<TextureDecoderI8>},
    {GX_TF_Z16, DecodeTiled<TextureDecoderIA8>},
    {GX_TF_Z24X8, DecodeTiled<TextureDecoderRGBA8>},
    {GX_TF_R8_PC, DecodeLinearGrey},
    {GX_TF_RGBA8_PC, nullptr},
};

const TextureFormat& FindFormat(u32 gxFormat) {
  for (const TextureFormat& format : kFormats) {
    if (format.gxFormat == gxFormat) return format;
  }
  Log.fatal("RequiredTextureDataSize: unknown texture format {}", gxFormat);
}

// Bytes of the first `mipCount` levels in guest memory, or nothing when 64 bits cannot count them.
std::optional<u64> RequiredTextureDataSize(u32 gxFormat, u32 width, u32 height, u32 mipCount) {
  // The layout is dereferenced unchecked; convert_texture lets FindFormat stop unknown formats
  // first.
  const TileLayout tile = *tile_layout(gxFormat);
  u64 total = 0;
  for (u32 level = 0; level < mipCount; ++level) {
    const u32 w = mip_size(width, level), h = mip_size(height, level);
    // Widened before rounding up, so a size near 2^32 does not wrap: 10 texels in tiles of 4 give
    // 13 / 4 = 3. Both counts stay below 2^32 and their product fits in 64 bits; the bytes per
    // tile and the running sum are what can overflow.
    const u64 across = (u64{w} + tile.width - 1) / tile.width;
    const u64 down = (u64{h} + tile.height - 1) / tile.height;
    u64 bytes;
    if (__builtin_mul_overflow(across * down, u64{tile.bytes}, &bytes) ||
        __builtin_add_overflow(total, bytes, &total)) {
      return std::nullopt;
    }
  }
  return total;
}

}  // namespace

// The bit width of the longer side: 640x480 gives 10, for 640 down to 1. The 1u keeps the result
// at least 1 for an empty size, because std::clamp, which takes this as its upper bound, needs one
// that is not below the lower.
u32 full_mip_count(u32 width, u32 height) {
  return static_cast<u32>(std::bit_width(std::max({width, height, 1u})));
}

bool needs_decoding(u32 gxFormat) {
  for (const TextureFormat& format : kFormats) {
    if (format.gxFormat == gxFormat) return format.decode != nullptr;
  }
  return false;
}

ConvertedTexture convert_texture(u32 gxFormat, u32 width, u32 height, u32 mipCount,
                                 ArrayRef<u8> data) {
  const u32 requested = mipCount;
  mipCount = std::clamp(mipCount, 1u, full_mip_count(width, height));
  if (mipCount != requested) {
    Log.report(OCHRE_LOG_WARNING, "convert_texture: clamping mip count {} to {} for {}x{} texture",
               requested, mipCount, width, height);
  }
  const auto invalid = [&] {
    Log.report(OCHRE_LOG_WARNING, "convert_texture: invalid {}x{} texture with {} mip levels",
               width, height, mipCount);
    return ConvertedTexture{};
  };
  if (width == 0 || height == 0) return invalid();

  const TextureFormat& format = FindFormat(gxFormat);
  const std::optional<u64> required = RequiredTextureDataSize(gxFormat, width, height, mipCount);
  if (!required) return invalid();
  if (data.size() < *required) {
    Log.report(OCHRE_LOG_WARNING,
               "convert_texture: invalid data size {} for {}x{} texture with {} mip levels "
               "(expected at least {} bytes)",
               data.size(), width, height, mipCount, *required);
    // The whole levels are still good; the rest of the chain stays empty.
    while (mipCount > 0 &&
           data.size() < *RequiredTextureDataSize(gxFormat, width, height, mipCount)) {
      // Fewer levels need no more bytes, so a size that could be counted above can be counted here
      // too. With 4x4 tiles of 32 bytes, 8x8 with two levels needs 128 + 32 = 160; given 150
      // bytes, one level remains.
      --mipCount;
    }
    if (mipCount == 0) return {};
  }
  if (format.decode == nullptr) return {};

  ConvertedTexture result;
  result.data = format.decode(width, height, mipCount, data);
  const bool indices = is_palette_format(gxFormat);
  // Must agree with host_format, which chose the format of the texture that receives these bytes.
  result.format = indices ? wgpu::TextureFormat::R16Sint : wgpu::TextureFormat::RGBA8Unorm;
  result.width = width;
  result.height = height;
  result.mipCount = mipCount;
  // Indices are numbers, not shades, so comparing their levels says nothing;
  // convert_texture_palette runs the check on the colours instead.
  result.hasArbitraryMips =
      !indices && mipCount > 1 && arb_mip_check(width, height, mipCount, result.data);
  return result;
}

ConvertedTexture convert_tlut(u32 gxFormat, u32 entryCount, ArrayRef<u8> data) {
  const u64 required = u64{entryCount} * 2;
  if (data.size() < required) {
    Log.report(OCHRE_LOG_WARNING,
               "convert_tlut: invalid data size {} for {} entries (expected at least {} bytes)",
               data.size(), entryCount, required);
    return {};
  }
  // Palettes have no tiles, but 16 entries are exactly one 4x4 tile whose rows lie end to end.
  void (*decodeTile)(const u8*, u8*, size_t);
  switch (gxFormat) {
    case GX_TF_IA8: decodeTile = TextureDecoderIA8::Tile; break;
    case GX_TF_RGB565: decodeTile = TextureDecoderRGB565::Tile; break;
    case GX_TF_RGB5A3: decodeTile = TextureDecoderRGB5A3::Tile; break;
    default: Log.fatal("convert_tlut: unsupported tlut format {}", gxFormat);
  }
  ConvertedTexture result;
  result.format = wgpu::TextureFormat::RGBA8Unorm;
  result.width = entryCount;
  result.height = 1;
  result.data = ByteBuffer(size_t{entryCount} * 4);
  for (u32 i = 0; i < entryCount; i += 16) {
    const u32 entries = std::min(entryCount - i, 16u);
    // The decoder works on a full tile of 32 bytes, so a short last group is copied into a zeroed
    // one. With 20 entries the second round copies 4 entries, 8 bytes, decodes 16 and keeps 4
    // colours, 16 bytes.
    u8 source[32] = {}, colors[64];
    std::memcpy(source, data.data() + 2 * i, 2 * entries);
    decodeTile(source, colors, 16);
    std::memcpy(result.data.data() + 4 * i, colors, 4 * entries);
  }
  return result;
}

u32 tlut_texture_format(GXTlutFmt format) {
  switch (format) {
    case GX_TL_IA8: return GX_TF_IA8;
    case GX_TL_RGB565: return GX_TF_RGB565;
    case GX_TL_RGB5A3: return GX_TF_RGB5A3;
  }
  Log.fatal("tlut_texture_format: unsupported tlut format GXTlutFmt({})", static_cast<u32>(format));
}

ConvertedTexture convert_texture_palette(u32 gxFormat, u32 width, u32 height, u32 mipCount,
                                         ArrayRef<u8> data, GXTlutFmt tlutFormat, u16 entryCount,
                                         ArrayRef<u8> palette) {
  if (!is_palette_format(gxFormat)) return {};
  const ConvertedTexture indices = convert_texture(gxFormat, width, height, mipCount, data);
  if (indices.data.empty()) return {};
  const ConvertedTexture colors =
      convert_tlut(tlut_texture_format(tlutFormat), entryCount, palette);
  if (colors.data.empty()) return {};

  // An index has at most 14 bits. Padding the palette with transparent entries up to the largest
  // index of the format saves a comparison for every texel.
  const u32 indexLimit = gxFormat == GX_TF_C4 ? 16 : gxFormat == GX_TF_C8 ? 256 : 16384;
  std::vector<u32> table(indexLimit);
  // Entries that the format cannot address are cut off, and a shorter palette leaves zeros behind
  // it: C8 with 16 entries keeps 240 transparent ones.
  std::memcpy(table.data(), colors.data.data(), size_t{std::min<u32>(entryCount, indexLimit)} * 4);

  ConvertedTexture result;
  result.format = wgpu::TextureFormat::RGBA8Unorm;
  result.width = width;
  result.height = height;
  // Taken from the indices, since convert_texture may have lowered the count.
  result.mipCount = indices.mipCount;
  const size_t texels = indices.data.size() / 2;
  result.data = ByteBuffer(texels * 4);
  const u8* source = indices.data.data();
  u8* out = result.data.data();
  for (size_t i = 0; i < texels; ++i) {
    u16 index;
    std::memcpy(&index, source + 2 * i, 2);
    std::memcpy(out + 4 * i, &table[index], 4);
  }
  result.hasArbitraryMips =
      result.mipCount > 1 && arb_mip_check(width, height, result.mipCount, result.data);
  return result;
}

}  // namespace ochre::gfx
