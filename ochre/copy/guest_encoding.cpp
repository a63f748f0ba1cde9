/*
 * Converts a linear image of four-byte texels into guest tiles. encode checks its arguments, then
 * fills the destination tile by tile: for each position Source::At picks the nearest source texel,
 * and the function chosen by PackerOf stores it in the format's layout. encoded_size and
 * supports_format rest on the same table, so a format without a packer has size 0 and encode
 * refuses it.
 */
#include "ochre/copy/guest_encoding.h"

#include <algorithm>
#include <cstring>

#include "ochre/texture/copy_formats.h"
#include "ochre/texture/tile_layout.h"

namespace ochre::gfx::efb_ram {
namespace {

struct Texel {
  u8 r, g, b, a;
};

struct Source {
  const u8* texels;
  u32 width, height, pitch;
  u32 targetWidth, targetHeight;
  HostPixelOrder order;

  // The source texel nearest to the centre of target texel (x, y). Beyond the edge the last row or
  // column repeats, which fills partial tiles.
  Texel At(u32 x, u32 y) const {
    // Needs a target of at least one texel, since 0 - 1 would wrap; encode has refused empty sizes
    // before.
    x = std::min(x, targetWidth - 1);
    y = std::min(y, targetHeight - 1);
    // Integer form of (x + 0.5) * width / targetWidth. From 640 to 320 texels, x = 0 reads column
    // 1 and x = 319 column 639; at equal sizes the result is x itself. 64 bits keep the product
    // from overflowing.
    const u64 sx = std::min(u64{width} * (2 * u64{x} + 1) / (2 * u64{targetWidth}), u64{width} - 1);
    const u64 sy =
        std::min(u64{height} * (2 * u64{y} + 1) / (2 * u64{targetHeight}), u64{height} - 1);
    const u8* texel = texels + sy * pitch + sx * 4;
    if (order == HostPixelOrder::BGRA) return {texel[2], texel[1], texel[0], texel[3]};
    return {texel[0], texel[1], texel[2], texel[3]};
  }
};

u16 PackRGB565(Texel t) { return static_cast<u16>((t.r >> 3) << 11 | (t.g >> 2) << 5 | t.b >> 3); }

u16 PackRGB5A3(Texel t) {
  // From 224 up the three alpha bits would all be set, so the texel counts as opaque and gets five
  // bits per colour. Below that a >> 5 is at most 6, which leaves bit 15 clear as the mark of the
  // other layout.
  if (t.a >= 224) return static_cast<u16>(0x8000 | (t.r >> 3) << 10 | (t.g >> 3) << 5 | t.b >> 3);
  return static_cast<u16>((t.a >> 5) << 12 | (t.r >> 4) << 8 | (t.g >> 4) << 4 | t.b >> 4);
}

void StoreBig16(u8* out, u16 value) {
  out[0] = static_cast<u8>(value >> 8);
  out[1] = static_cast<u8>(value);
}

// Each packs texel number `index` of a tile. The tile starts out zeroed.
using PackTexel = void (*)(u8* tile, u32 index, Texel texel);

// Even texels take the high half: reds 0xA7 and 0x3C give the byte 0xA3. The OR relies on the
// zeroed tile.
void PackNibble(u8* tile, u32 i, Texel t) { tile[i / 2] |= i % 2 == 0 ? t.r & 0xF0 : t.r >> 4; }
void PackByte(u8* tile, u32 i, Texel t) { tile[i] = t.r; }
void PackNibblePair(u8* tile, u32 i, Texel t) {
  tile[i] = static_cast<u8>((t.a & 0xF0) | t.r >> 4);
}
void PackBytePair(u8* tile, u32 i, Texel t) {
  tile[2 * i] = t.a;
  tile[2 * i + 1] = t.r;
}
void PackColor565(u8* tile, u32 i, Texel t) { StoreBig16(tile + 2 * i, PackRGB565(t)); }
void PackColor5A3(u8* tile, u32 i, Texel t) { StoreBig16(tile + 2 * i, PackRGB5A3(t)); }
// Alpha and red go to the first 32 bytes, green and blue to the next: texel 3 fills bytes 6, 7, 38
// and 39.
void PackSplit(u8* tile, u32 i, Texel t) {
  PackBytePair(tile, i, t);
  tile[32 + 2 * i] = t.g;
  tile[32 + 2 * i + 1] = t.b;
}

// By TexelPacking.
constexpr PackTexel kPackers[] = {nullptr,      PackNibble,   PackByte,     PackNibblePair,
                                  PackBytePair, PackColor565, PackColor5A3, PackSplit};

// Null: the console cannot copy to this format.
PackTexel PackerOf(GXTexFmt format) {
  const CopyFormat* copy = copy_format(format);
  return copy != nullptr ? kPackers[static_cast<u32>(copy->packing)] : nullptr;
}

}  // namespace

bool supports_format(GXTexFmt format) { return PackerOf(format) != nullptr; }

u64 encoded_size(GXTexFmt format, u32 width, u32 height) {
  if (width == 0 || height == 0 || !supports_format(format)) return 0;
  return level_bytes(*tile_layout(format), width, height);
}

bool encode(u8* destination, u64 destinationSize, GXTexFmt format, u32 width, u32 height,
            const u8* source, u32 sourceWidth, u32 sourceHeight, u32 sourcePitch,
            HostPixelOrder order) {
  const u64 size = encoded_size(format, width, height);
  // Everything is checked before the first write. The pitch is compared in 64 bits, where a huge
  // width times 4 cannot wrap to a small number.
  if (size == 0 || destination == nullptr || source == nullptr || sourceWidth == 0 ||
      sourceHeight == 0 || sourcePitch < u64{sourceWidth} * 4 || destinationSize < size) {
    return false;
  }
  std::memset(destination, 0, size);
  const TileLayout tile = *tile_layout(format);
  const PackTexel pack = PackerOf(format);
  const Source texels{source, sourceWidth, sourceHeight, sourcePitch, width, height, order};
  for (u32 top = 0; top < height; top += tile.height) {
    // Tiles are written whole: with tiles 8 wide, a width of 10 takes two per row, and columns 10
    // to 15 repeat column 9.
    for (u32 left = 0; left < width; left += tile.width, destination += tile.bytes) {
      for (u32 i = 0; i < u32{tile.width} * tile.height; ++i) {
        pack(destination, i, texels.At(left + i % tile.width, top + i / tile.width));
      }
    }
  }
  return true;
}

}  // namespace ochre::gfx::efb_ram
