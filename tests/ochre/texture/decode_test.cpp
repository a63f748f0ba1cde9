// Every texture format against a decoder that reads one texel at a time, and back through the
// encoder of framebuffer copies.
#include "ochre/texture/texture_decode.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "ochre/copy/guest_encoding.h"
#include "ochre/texture/arbitrary_mips.h"
#include "ochre/texture/decode_pool.h"
#include "ochre/texture/tile_layout.h"

namespace ochre::gfx {
namespace {

using Color = std::array<u8, 4>;

// A fixed seed gives the same bytes on each run, so a mismatch can be reproduced from the seed
// alone.
std::vector<u8> RandomBytes(size_t size, u32 seed) {
  std::mt19937 random(seed);
  std::vector<u8> bytes(size);
  for (u8& byte : bytes) byte = static_cast<u8>(random());
  return bytes;
}

// Works from the top bit down. Five bits 10110 are placed at shift 3 as 10110000, then at shift -2
// as 101, giving 10110101. Three bits need the shifts 5, 2 and -1. The largest value becomes 255
// for each width used here, and 0 stays 0.
u32 Widen(u32 value, u32 bits) {  // repeats the bits until eight are full
  u32 result = 0;
  for (s32 shift = 8 - static_cast<s32>(bits); shift > -static_cast<s32>(bits);
       shift -= static_cast<s32>(bits)) {
    result |= shift >= 0 ? value << shift : value >> -shift;
  }
  return result & 0xFF;
}

Color Make(u32 r, u32 g, u32 b, u32 a) {
  return {static_cast<u8>(r), static_cast<u8>(g), static_cast<u8>(b), static_cast<u8>(a)};
}

// Expects no more than 16 bits in v, because red is taken by the shift alone, without a mask.
Color From565(u32 v) {
  return Make(Widen(v >> 11, 5), Widen(v >> 5 & 63, 6), Widen(v & 31, 5), 255);
}

// The top bit chooses the layout: set means five bits per colour and opaque, clear means three
// bits of alpha and four per colour. 0x39BD has it clear, so alpha 3 widens to 0x6D and the
// colours 9, B and D become 0x99, 0xBB and 0xDD.
Color From5A3(u32 v) {
  if (v & 0x8000) return Make(Widen(v >> 10 & 31, 5), Widen(v >> 5 & 31, 5), Widen(v & 31, 5), 255);
  return Make(Widen(v >> 8 & 15, 4), Widen(v >> 4 & 15, 4), Widen(v & 15, 4),
              Widen(v >> 12 & 7, 3));
}

// Guest memory holds the high byte first. Building the value from single bytes keeps the result
// independent of the host's byte order.
u32 Big16(const u8* bytes) { return u32{bytes[0]} << 8 | bytes[1]; }

// A tile is 8x8 texels in four blocks of 4x4, eight bytes each, ordered left to right and then
// down. Texel (5, 6) lies in block 3 at byte 24; its row is byte 30 of the tile and its entry sits
// in bits 5 and 4 of that byte.
Color CmprTexel(const u8* tile, u32 x, u32 y) {
  const u8* block = tile + 8 * (y / 4 * 2 + x / 4);
  const u32 c0 = Big16(block), c1 = Big16(block + 2);
  const Color a = From565(c0), b = From565(c1);
  // Two bits per texel with the leftmost texel in the highest pair, hence the falling shift 6, 4,
  // 2, 0.
  const u32 entry = block[4 + y % 4] >> (6 - 2 * (x % 4)) & 3;
  if (entry < 2) return entry == 0 ? a : b;
  Color mixed;
  for (u32 i = 0; i < 4; ++i) {
    // The raw 16-bit values are compared, not the widened colours. Their order selects the block's
    // mode: a greater first colour gives two blends in eighths, anything else gives the midpoint
    // for both remaining entries.
    if (c0 <= c1)
      mixed[i] = static_cast<u8>((a[i] + b[i]) / 2);
    else if (entry == 2)
      mixed[i] = static_cast<u8>((5 * a[i] + 3 * b[i]) / 8);
    else
      mixed[i] = static_cast<u8>((3 * a[i] + 5 * b[i]) / 8);
  }
  // Only alpha is cleared. The colour channels keep the midpoint, so a decoder that writes black
  // here fails the comparison.
  if (c0 <= c1 && entry == 3) mixed[3] = 0;
  return mixed;
}

// Texel (x, y) of a tile whose texels lie in rows of `width`.
Color ExpectedTexel(u32 format, const u8* tile, u32 width, u32 x, u32 y) {
  const u32 i = y * width + x;
  // The first texel of a pair is in the high half of the byte. This is read for every format,
  // which is harmless because i / 2 never lies beyond i.
  const u32 nibble = tile[i / 2] >> (i % 2 == 0 ? 4 : 0) & 15;
  switch (format) {
    // Multiplying by 17 repeats a nibble in both halves of a byte: 9 becomes 0x99 and 15 becomes
    // 255.
    case GX_TF_I4: return Make(nibble * 17, nibble * 17, nibble * 17, nibble * 17);
    case GX_TF_I8:
    case GX_TF_Z8: return Make(tile[i], tile[i], tile[i], tile[i]);
    case GX_TF_IA4: {
      const u32 grey = (tile[i] & 15u) * 17;
      return Make(grey, grey, grey, (tile[i] >> 4) * 17u);
    }
    case GX_TF_IA8:
    // Alpha comes first in memory and the intensity second, so the two bytes change places on the
    // way to RGBA.
    case GX_TF_Z16: return Make(tile[2 * i + 1], tile[2 * i + 1], tile[2 * i + 1], tile[2 * i]);
    case GX_TF_RGB565: return From565(Big16(tile + 2 * i));
    case GX_TF_RGB5A3: return From5A3(Big16(tile + 2 * i));
    case GX_TF_RGBA8:
    // The tile has two halves of 32 bytes, the first with alpha and red pairs, the second with
    // green and blue. Texel 5 takes alpha and red from bytes 10 and 11, green and blue from bytes
    // 42 and 43.
    case GX_TF_Z24X8:
      return Make(tile[2 * i + 1], tile[32 + 2 * i], tile[32 + 2 * i + 1], tile[2 * i]);
    case GX_TF_CMPR: return CmprTexel(tile, x, y);
    // Palette formats yield the index itself, low byte first, in the first two channels.
    // ExpectedChain copies just those two.
    case GX_TF_C4: return Make(nibble, 0, 0, 0);
    case GX_TF_C8: return Make(tile[i], 0, 0, 0);
    // The index is stored high byte first and its top two bits are dropped: the bytes C1 23 give
    // index 0x0123, written as 23 01.
    case GX_TF_C14X2: return Make(tile[2 * i + 1], tile[2 * i] & 0x3F, 0, 0);
    case GX_TF_R8_PC: return Make(tile[0], tile[0], tile[0], tile[0]);
  }
  return {};
}

// Texels are visited in plain row order and the tile of each is looked up, so the output is
// tightly packed rows, level after level, with none of the padding that cut tiles carry in the
// source.
std::vector<u8> ExpectedChain(u32 format, u32 width, u32 height, u32 mips, const u8* data) {
  const TileLayout tile = *tile_layout(format);
  std::vector<u8> out;
  for (u32 level = 0; level < mips; ++level) {
    const u32 w = mip_size(width, level), h = mip_size(height, level);
    // A cut tile still takes its full space in memory, so the count rounds up: 17 texels in tiles
    // 8 wide need 3 tiles per row.
    const u32 across = (w + tile.width - 1) / tile.width;
    for (u32 y = 0; y < h; ++y) {
      for (u32 x = 0; x < w; ++x) {
        const u8* source = data + (size_t{y / tile.height} * across + x / tile.width) * tile.bytes;
        const Color texel =
            ExpectedTexel(format, source, tile.width, x % tile.width, y % tile.height);
        out.insert(out.end(), texel.begin(), texel.begin() + (is_palette_format(format) ? 2 : 4));
      }
    }
    // Moves on by whole tiles, padding included, because that is where the next level starts.
    data += level_bytes(tile, w, h);
  }
  return out;
}

// Sums the levels with the library's own layout functions, which ExpectedChain uses as well. The
// tests therefore check how texels are read, while a changed tile size would move both sides at
// once.
u64 ChainBytes(u32 format, u32 width, u32 height, u32 mips) {
  u64 size = 0;
  for (u32 i = 0; i < mips; ++i)
    size += level_bytes(*tile_layout(format), mip_size(width, i), mip_size(height, i));
  return size;
}

std::vector<u8> Bytes(const ByteBuffer& buffer) {
  return {buffer.data(), buffer.data() + buffer.size()};
}

// A format added here also needs a case in ExpectedTexel, which otherwise falls through to
// all-zero texels.
constexpr u32 kDecodedFormats[] = {GX_TF_I4,     GX_TF_I8,    GX_TF_IA4, GX_TF_IA8,   GX_TF_RGB565,
                                   GX_TF_RGB5A3, GX_TF_RGBA8, GX_TF_C4,  GX_TF_C8,    GX_TF_C14X2,
                                   GX_TF_CMPR,   GX_TF_Z8,    GX_TF_Z16, GX_TF_Z24X8, GX_TF_R8_PC};

TEST(TextureDecode, EveryFormatGivesTheBytesOfATexelwiseDecoder) {
  struct Shape {
    u32 width, height, mips;
  };
  // Whole tiles, cut tiles on both sides, thin chains.
  constexpr Shape kShapes[] = {{8, 8, 1},  {5, 3, 1},  {1, 1, 1},
                               {17, 9, 5}, {64, 2, 7}, {203, 131, 8}};
  for (const u32 format : kDecodedFormats) {
    for (const Shape& shape : kShapes) {
      const u64 size = ChainBytes(format, shape.width, shape.height, shape.mips);
      // Format and width both enter the seed, so a shape does not repeat the bytes of another
      // shape in the same format.
      const std::vector<u8> data = RandomBytes(size, format * 977 + shape.width);
      const ConvertedTexture result =
          convert_texture(format, shape.width, shape.height, shape.mips, data);
      EXPECT_EQ(Bytes(result.data),
                ExpectedChain(format, shape.width, shape.height, shape.mips, data.data()))
          << "format " << format << ' ' << shape.width << 'x' << shape.height;
      EXPECT_EQ(result.mipCount, shape.mips);
      EXPECT_EQ(result.format, is_palette_format(format) ? wgpu::TextureFormat::R16Sint
                                                         : wgpu::TextureFormat::RGBA8Unorm);
    }
  }
}

// The block encoding is where a wrong comparison hides behind random data: equal colours count as
// "not greater".
TEST(TextureDecode, CmprBlockWithEqualColoursHasATransparentEntry) {
  std::vector<u8> tile(32, 0);
  for (u32 block = 0; block < 4; ++block) {
    // Only the high bytes are set, so both colours read 0xF800, which is full red with no green or
    // blue.
    tile[8 * block] = tile[8 * block + 2] = 0xF8;  // red, twice
    // The top row uses the entries 0, 1, 2 and 3 from left to right. The first two are red, entry
    // 2 is the midpoint of red and red, and entry 3 is the same red with alpha 0.
    tile[8 * block + 4] = 0b00'01'10'11;
  }
  const ConvertedTexture result = convert_texture(GX_TF_CMPR, 4, 1, 1, tile);
  EXPECT_EQ(Bytes(result.data),
            (std::vector<u8>{255, 0, 0, 255, 255, 0, 0, 255, 255, 0, 0, 255, 255, 0, 0, 0}));
}

TEST(TextureDecode, ShortDataGivesTheWholeLevelsOnly) {
  // The first two levels take 1024 and 256 bytes. The third level requested below would need
  // another tile of 64 bytes, so the chain must stop at two.
  const std::vector<u8> data = RandomBytes(ChainBytes(GX_TF_RGBA8, 16, 16, 2), 1);
  const ConvertedTexture full = convert_texture(GX_TF_RGBA8, 16, 16, 3, data);
  EXPECT_EQ(full.mipCount, 2u);
  EXPECT_EQ(full.data.size(), (16u * 16 + 8 * 8) * 4);
  // One byte less than level 0 needs: a level is converted whole or not at all, and without level
  // 0 the result is empty.
  EXPECT_TRUE(convert_texture(GX_TF_RGBA8, 16, 16, 1, ArrayRef<u8>(data).first(1023)).data.empty());
  EXPECT_TRUE(convert_texture(GX_TF_RGBA8, 0, 16, 1, data).data.empty());
  // Rounded up to whole tiles these sides come to 2^64 bytes, which wraps to 0 in 64 bits. A plain
  // size check would then accept the data, so the conversion has to notice the overflow.
  EXPECT_TRUE(convert_texture(GX_TF_I8, 0xFFFFFFFF, 0xFFFFFFFF, 1, data).data.empty());
  // Host data needs no conversion, which is no failure.
  EXPECT_TRUE(convert_texture(GX_TF_RGBA8_PC, 4, 4, 1, data).data.empty());
  EXPECT_DEATH(convert_texture(7, 4, 4, 1, data), "unknown texture format 7");
}

TEST(TextureDecode, PalettesAndIndicesBeyondThem) {
  const std::vector<u8> palette = RandomBytes(2 * 100, 5);
  // 13x9 texels in tiles of 8x4 take 2 by 3 tiles of 32 bytes. Random indices run up to 255, so
  // many of them fall beyond the 100 palette entries.
  const std::vector<u8> indices = RandomBytes(32 * 6, 6);
  for (const auto& [tlut, gxFormat] : {std::pair{GX_TL_IA8, GX_TF_IA8},
                                       {GX_TL_RGB565, GX_TF_RGB565},
                                       {GX_TL_RGB5A3, GX_TF_RGB5A3}}) {
    const ConvertedTexture colors = convert_tlut(tlut_texture_format(tlut), 100, palette);
    const ConvertedTexture filled =
        convert_texture_palette(GX_TF_C8, 13, 9, 1, indices, tlut, 100, palette);
    const std::vector<u8> plain = ExpectedChain(GX_TF_C8, 13, 9, 1, indices.data());
    ASSERT_EQ(filled.data.size(), 13u * 9 * 4);
    for (u32 i = 0; i < 100; ++i) {
      // A palette entry has the same bits as a texel of the matching texture format, so it is
      // decoded as texel 0 of a tile that begins at the entry.
      const Color entry = ExpectedTexel(gxFormat, palette.data() + 2 * i, 4, 0, 0);
      ASSERT_EQ(0, std::memcmp(colors.data.data() + 4 * i, entry.data(), 4)) << i;
    }
    for (u32 i = 0; i < 13 * 9; ++i) {
      // ExpectedChain gives two bytes per index, low byte first. The high byte is 0 for this
      // format and can be passed over.
      const u32 index = plain[2 * i];
      // An index beyond the palette must give transparent black rather than a read past its end.
      const Color entry =
          index < 100 ? ExpectedTexel(gxFormat, palette.data() + 2 * index, 4, 0, 0) : Color{};
      ASSERT_EQ(0, std::memcmp(filled.data.data() + 4 * i, entry.data(), 4)) << index;
    }
  }
  // 101 entries need 202 bytes and the palette has 200.
  EXPECT_TRUE(convert_tlut(GX_TF_IA8, 101, palette).data.empty());
  EXPECT_DEATH(tlut_texture_format(static_cast<GXTlutFmt>(3)),
               "unsupported tlut format GXTlutFmt\\(3\\)");
}

// What a copy writes to guest memory must be the texture that the game reads back.
TEST(GuestEncoding, DecodedTexturesEncodeToTheSameBytes) {
  // GX_TF_CMPR is not in the list because encoded_size gives 0 for it. The palette formats are not
  // either, as they decode to indices instead of colours.
  constexpr GXTexFmt kFormats[] = {GX_TF_I4,     GX_TF_I8,    GX_TF_IA4, GX_TF_IA8, GX_TF_RGB565,
                                   GX_TF_RGB5A3, GX_TF_RGBA8, GX_TF_Z8,  GX_TF_Z16, GX_TF_Z24X8};
  for (const GXTexFmt format : kFormats) {
    // 24x16 fills whole tiles in each of these formats. With a cut tile the random padding would
    // be lost in decoding and could not come back.
    std::vector<u8> data = RandomBytes(efb_ram::encoded_size(format, 24, 16), format);
    if (format == GX_TF_RGB5A3) {
      // The largest translucent alpha is stored as opaque, with more colour bits: not the same
      // bytes.
      for (size_t i = 0; i < data.size(); i += 2) {
        // Clearing bit 5 turns alpha 7 into alpha 5 and leaves the colour nibbles alone: 0x7A
        // becomes 0x5A. The loop steps by two because only the high byte of a texel holds the
        // alpha.
        if ((data[i] & 0xF0) == 0x70) data[i] &= 0x5F;
      }
    }
    const ConvertedTexture decoded = convert_texture(format, 24, 16, 1, data);
    // The filler makes bytes that the encoder leaves unwritten show up as differences.
    std::vector<u8> encoded(data.size(), 0xCD);
    ASSERT_TRUE(efb_ram::encode(encoded.data(), encoded.size(), format, 24, 16, decoded.data.data(),
                                24, 16, 24 * 4, efb_ram::HostPixelOrder::RGBA));
    EXPECT_EQ(encoded, data) << "format " << format;
  }
}

TEST(GuestEncoding, PacksOneTexelAsEachFormatSays) {
  struct Case {
    GXTexFmt format;
    std::vector<u8> bytes;
  };
  const Color texel = Make(0x9A, 0xBC, 0xDE, 0x78);
  // In RGB565 the channels shrink to 19, 47 and 27, which pack to 0x9DFB. In RGB5A3 alpha 0x78
  // keeps its top three bits, 3, and the colours one nibble each, giving 0x39BD. The four-bit
  // formats repeat the nibble 9 because two texels share a byte.
  const Case cases[] = {
      {GX_CTF_R4, {0x99}},         {GX_CTF_Z4, {0x99}},          {GX_CTF_A8, {0x9A}},
      {GX_CTF_Z8L, {0x9A}},        {GX_CTF_RA4, {0x79}},         {GX_CTF_RG8, {0x78, 0x9A}},
      {GX_CTF_Z16L, {0x78, 0x9A}}, {GX_TF_RGB565, {0x9D, 0xFB}}, {GX_TF_RGB5A3, {0x39, 0xBD}},
  };
  for (const Case& c : cases) {
    for (const auto order : {efb_ram::HostPixelOrder::RGBA, efb_ram::HostPixelOrder::BGRA}) {
      Color source = texel;
      // Swapping red and blue in the source keeps the colour the same, so both host orders must
      // give identical guest bytes.
      if (order == efb_ram::HostPixelOrder::BGRA) std::swap(source[0], source[2]);
      std::vector<u8> out(32);
      ASSERT_TRUE(efb_ram::encode(out.data(), 32, c.format, 1, 1, source.data(), 1, 1, 4, order));
      // The texel repeats over the whole tile.
      for (size_t i = 0; i < out.size(); ++i)
        ASSERT_EQ(out[i], c.bytes[i % c.bytes.size()]) << c.format;
    }
  }
}

TEST(GuestEncoding, SizesResamplingAndRefusals) {
  // Sizes count whole tiles: 10x10 covers 2 by 2 tiles of 8x8, which is 4 times 32 bytes. The
  // RGBA8 size is 160 by 120 tiles of 64 bytes.
  EXPECT_EQ(efb_ram::encoded_size(GX_TF_I4, 10, 10), 128u);
  EXPECT_EQ(efb_ram::encoded_size(GX_TF_RGBA8, 640, 480), 1228800u);
  EXPECT_EQ(efb_ram::encoded_size(GX_TF_CMPR, 8, 8), 0u);

  std::vector<u8> source(8 * 8 * 4);
  // Red holds the texel's own number, row times 8 plus column, so each output byte tells which
  // source texel was picked.
  for (u32 i = 0; i < 64; ++i) source[4 * i] = static_cast<u8>(i);
  std::vector<u8> out(32, 0xEE);
  // The output is one byte short of a tile here, and in the next call the row pitch is one byte
  // short of eight texels.
  EXPECT_FALSE(efb_ram::encode(out.data(), 31, GX_TF_I8, 4, 4, source.data(), 8, 8, 32,
                               efb_ram::HostPixelOrder::RGBA));
  EXPECT_FALSE(efb_ram::encode(out.data(), 32, GX_TF_I8, 4, 4, source.data(), 8, 8, 31,
                               efb_ram::HostPixelOrder::RGBA));
  // A refusal must come before the first write, so the filler is still intact.
  EXPECT_EQ(out, std::vector<u8>(32, 0xEE));
  // Half size takes columns and rows 1, 3, 5, 7; beyond column 3 the last one repeats.
  ASSERT_TRUE(efb_ram::encode(out.data(), 32, GX_TF_I8, 4, 4, source.data(), 8, 8, 32,
                              efb_ram::HostPixelOrder::RGBA));
  for (u32 y = 0; y < 4; ++y) {
    for (u32 x = 0; x < 8; ++x) {
      // For x = 2, y = 1 the source is row 3, column 5, which is number 29. For x = 6, y = 0 the
      // column stays at 7 and the result is 15.
      EXPECT_EQ(out[8 * y + x], (2 * y + 1) * 8 + 2 * std::min(x, 3u) + 1);
    }
  }
}

TEST(DecodePool, SplitsEvenlyAndPassesExceptionsOn) {
  // Zero still has to give one worker, and a large count is capped.
  EXPECT_EQ(DecodePool::WorkerCountFor(0), 1u);
  EXPECT_EQ(DecodePool::WorkerCountFor(8), 4u);
  EXPECT_EQ(DecodePool::WorkerCountFor(64), 6u);

  DecodePool pool(2);
  for (const u32 count : {1u, 2u, 3u, 10u, 1000u}) {
    // Pieces run at the same time, so the counters are atomic. They are read right after run
    // returns, which therefore may not happen before the last piece is done.
    std::vector<std::atomic<u32>> visits(count);
    std::atomic<u32> pieces{0};
    pool.run(count, [&](u32 first, u32 end) {
      ++pieces;
      for (u32 i = first; i < end; ++i) ++visits[i];
    });
    // Two workers make at most three pieces, and a count below three gives one piece per item, so
    // no piece is empty.
    EXPECT_EQ(pieces, std::min(count, 3u));
    for (const auto& visit : visits) ASSERT_EQ(visit, 1u);
  }
  // The pool must outlive a failing piece: a dead worker or a lost count would hang the next run.
  for (u32 i = 0; i < 50; ++i) {
    // A count of 3 gives pieces that start at 0, 1 and 2, so exactly one of them throws. The
    // exception has to reach the caller of run instead of ending the thread it was raised on.
    EXPECT_THROW(pool.run(3,
                          [](u32 first, u32) {
                            if (first == 1) throw std::runtime_error("piece");
                          }),
                 std::runtime_error);
  }
}

TEST(ArbitraryMips, ToldFromPlainDownscales) {
  // Level 0 random; the others halved from it, texel by texel.
  std::vector<u8> chain = RandomBytes(256 * 256 * 4, 9);
  // Byte offset of the level above the one being built; begin takes its place once the level is
  // complete.
  size_t previous = 0;
  for (u32 level = 1; level < 9; ++level) {
    const u32 size = 256 >> level;
    const size_t begin = chain.size();
    for (u32 i = 0; i < size * size * 4; ++i) {
      const u32 x = i / 4 % size, y = i / 4 / size, c = i % 4;
      // The level above is 2 * size texels wide, and c selects the channel. Both pointers are
      // taken anew for each byte because push_back may move the vector's storage.
      const u8* top = chain.data() + previous + (size_t{2 * y} * 2 * size + 2 * x) * 4 + c;
      const u8* bottom = top + 2 * size * 4;
      // Adding 2 before the division rounds the mean to the nearest value instead of downwards.
      chain.push_back(static_cast<u8>((top[0] + top[4] + bottom[0] + bottom[4] + 2) / 4));
    }
    previous = begin;
  }
  EXPECT_FALSE(arb_mip_check(256, 256, 9, chain));
  // 15 is the limit of the mean score; an offset of 40 scores 15.6, one of 37 scores 14.5.
  const auto shifted = [](u8 offset) {
    // An 8x8 level of plain 100 followed by a 4x4 level that is brighter by the offset, 320 bytes
    // in all. Downscaling level 0 would give 100 again, so the offset is the whole difference.
    std::vector<u8> data(8 * 8 * 4, 100);
    data.resize(data.size() + 4 * 4 * 4, static_cast<u8>(100 + offset));
    return data;
  };
  EXPECT_TRUE(arb_mip_check(8, 8, 2, shifted(40)));
  EXPECT_FALSE(arb_mip_check(8, 8, 2, shifted(37)));
  EXPECT_FALSE(arb_mip_check(4, 4, 4, shifted(40)));  // more levels than the size allows
  EXPECT_FALSE(arb_mip_check(8, 8, 3, shifted(40)));  // data for two levels only
}

TEST(ArbitraryMips, TheBackgroundCheckSetsTheFlagOfALivingTexture) {
  std::vector<u8> white(32, 0), data;
  // Four bytes of 0xFF set both colours of a block to white. The index bytes stay 0 and pick the
  // first colour, so the whole 8x8 level is white.
  for (u32 block = 0; block < 4; ++block) std::fill_n(white.begin() + 8 * block, 4, 0xFF);
  data = white;
  data.resize(64);  // the lower level is black
  const auto make = [] {
    return std::make_shared<TextureRef>(nullptr, nullptr, nullptr, 8, 8,
                                        wgpu::TextureFormat::RGBA8Unorm, 2, GX_TF_CMPR);
  };
  // The temporary is released at the end of this statement. The check queued for it has to cope
  // with that and must not keep the next one from running.
  schedule_arbitrary_mip_check(make(), data);  // gone before its turn
  const TexturePtr texture = make();
  schedule_arbitrary_mip_check(texture, data);
  // Stops as soon as the flag is seen and gives up after 5000 sleeps of a millisecond, so a check
  // that never runs fails the test instead of hanging it.
  for (u32 i = 0; i < 5000 && !texture->hasArbitraryMips; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_TRUE(texture->hasArbitraryMips);
}

}  // namespace
}  // namespace ochre::gfx
