/*
 * Turns an image's colours into the byte layouts of the console's textures. The uncompressed
 * encoders walk the image through ForEachTexel and hand each colour to a lambda, which rounds the
 * channels and appends or places the bytes, so the order of the walk is part of the result. The
 * compressed encoder works on blocks of sixteen texels instead and clamps coordinates, so that
 * levels smaller than a tile still fill one.
 */
#include "tool/art/texture_encoding.h"

#include <algorithm>

#include "ochre/include/gx/gx_enums.h"
#include "ochre/texture/tile_layout.h"
#include "tool/big_endian_bytes.h"

namespace {

// Clamps before rounding to the nearest step, so a channel outside 0 to 1 can't spill into its
// neighbour's bits. With 31 steps, 0.5 gives 15.5 and becomes 16.
u32 Level(f32 value, u32 steps) {
  return static_cast<u32>(std::lround(std::clamp(value, 0.0f, 1.0f) * static_cast<f32>(steps)));
}

u16 PackRGB565(const Colour& c) {
  return static_cast<u16>(Level(c.red, 31) << 11 | Level(c.green, 63) << 5 | Level(c.blue, 31));
}

Colour UnpackRGB565(u16 value) {
  return {static_cast<f32>(value >> 11) / 31, static_cast<f32>(value >> 5 & 63) / 63,
          static_cast<f32>(value & 31) / 31, 1};
}

// Visits the texels tile by tile, in the order in which they are stored.
template <typename Store>
void ForEachTexel(const Image& image, GXTexFmt format, Store store) {
  // Whole tiles are visited, also past the edge: a width of 10 with tiles 8 wide would ask for x
  // up to 15.
  const auto tile = ochre::gfx::tile_layout(format).value();
  for (u32 top = 0; top < image.Height(); top += tile.height) {
    for (u32 left = 0; left < image.Width(); left += tile.width) {
      for (u32 y = top; y < top + tile.height; ++y) {
        for (u32 x = left; x < left + tile.width; ++x) store(image.At(x, y));
      }
    }
  }
}

// Squared, with green counting double. No root is needed because distances are only compared;
// alpha plays no part.
f32 Distance(const Colour& a, const Colour& b) {
  const f32 red = a.red - b.red, green = a.green - b.green, blue = a.blue - b.blue;
  return red * red + 2 * green * green + blue * blue;
}

// Four by four texels: two colours and for each texel which mixture of them. The ends are the pair
// of texels that lie farthest apart.
void PutCompressedBlock(BigEndianBytes& bytes, const Image& image, u32 left, u32 top) {
  Colour texels[16];
  for (u32 i = 0; i < 16; ++i) {
    texels[i] = image.At(std::min(left + i % 4, image.Width() - 1),
                         std::min(top + i / 4, image.Height() - 1));
  }
  u32 first = 0, second = 0;
  // Below any distance, so the first pair, texel 0 with itself, is taken even in a block of one
  // colour.
  f32 widest = -1;
  for (u32 a = 0; a < 16; ++a) {
    for (u32 b = a; b < 16; ++b) {
      const f32 distance = Distance(texels[a], texels[b]);
      if (distance > widest) widest = distance, first = a, second = b;
    }
  }
  u16 high = PackRGB565(texels[first]), low = PackRGB565(texels[second]);
  // The order of the ends selects the decoder's mode: only with the greater value first does it
  // offer two opaque mixtures.
  if (high < low) std::swap(high, low);
  // Equal ends would mean a transparent mixture; then every texel takes the first colour.
  const Colour a = UnpackRGB565(high), b = UnpackRGB565(low);
  const Colour mixtures[4] = {a, b, Mix(a, b, 3.0f / 8), Mix(a, b, 5.0f / 8)};
  u32 choices = 0;
  for (const Colour& texel : texels) {
    u32 best = 0;
    for (u32 i = 1; high != low && i < 4; ++i) {
      if (Distance(texel, mixtures[i]) < Distance(texel, mixtures[best])) best = i;
    }
    // Two bits a texel, the first texel ending up on top: choice 1 followed by fifteen zeros gives
    // 0x40000000.
    choices = choices << 2 | best;
  }
  bytes.Put(high);
  bytes.Put(low);
  bytes.Put(choices);
}

}  // namespace

// The top bit tells three-bit alpha with four-bit colours from opaque five-bit colours.
u16 PackRGB5A3(const Colour& c) {
  // Alpha is judged after rounding: 0.95 gives 6.65, so 7, and counts as opaque, whereas 0.5 gives
  // 4 and leaves the top bit clear.
  if (Level(c.alpha, 7) == 7) {
    return static_cast<u16>(0x8000 | Level(c.red, 31) << 10 | Level(c.green, 31) << 5 |
                            Level(c.blue, 31));
  }
  return static_cast<u16>(Level(c.alpha, 7) << 12 | Level(c.red, 15) << 8 |
                          Level(c.green, 15) << 4 | Level(c.blue, 15));
}

std::vector<u8> EncodeI4(const Image& image) {
  std::vector<u8> bytes;
  bool high = true;
  ForEachTexel(image, GX_TF_I4, [&](const Colour& c) {
    if (high)
      bytes.push_back(static_cast<u8>(Level(c.red, 15) << 4));
    else
      bytes.back() = static_cast<u8>(bytes.back() | Level(c.red, 15));
    high = !high;
  });
  return bytes;
}

std::vector<u8> EncodeC8(const Image& image) {
  std::vector<u8> bytes;
  ForEachTexel(image, GX_TF_C8,
               [&](const Colour& c) { bytes.push_back(static_cast<u8>(Level(c.red, 255))); });
  return bytes;
}

std::vector<u8> EncodeIA8(const Image& image) {
  BigEndianBytes bytes;
  ForEachTexel(image, GX_TF_IA8, [&](const Colour& c) {
    bytes.Put(static_cast<u8>(Level(c.alpha, 255)));
    bytes.Put(static_cast<u8>(Level(c.red, 255)));
  });
  return bytes.Bytes();
}

std::vector<u8> EncodeRGB5A3(const Image& image) {
  BigEndianBytes bytes;
  ForEachTexel(image, GX_TF_RGB5A3, [&](const Colour& c) { bytes.Put(PackRGB5A3(c)); });
  return bytes.Bytes();
}

// A tile stores all its alpha and red values before its green and blue ones.
std::vector<u8> EncodeRGBA8(const Image& image) {
  BigEndianBytes bytes;
  u32 texel = 0;
  ForEachTexel(image, GX_TF_RGBA8, [&](const Colour& c) {
    // A tile takes 64 bytes. Texel 17 is the second of tile 1: its alpha and red go to 66 and 67,
    // its green and blue to 98 and 99.
    const size_t place = texel / 16 * 64 + texel % 16 * 2;
    bytes.PutAt(place, static_cast<u8>(Level(c.alpha, 255)));
    bytes.PutAt(place + 1, static_cast<u8>(Level(c.red, 255)));
    bytes.PutAt(place + 32, static_cast<u8>(Level(c.green, 255)));
    bytes.PutAt(place + 33, static_cast<u8>(Level(c.blue, 255)));
    ++texel;
  });
  return bytes.Bytes();
}

std::vector<u8> EncodeCMPRWithMipmaps(const Image& image) {
  BigEndianBytes bytes;
  for (Image level = image;; level = level.Half()) {
    for (u32 top = 0; top < level.Height(); top += 8) {
      for (u32 left = 0; left < level.Width(); left += 8) {
        for (u32 block = 0; block < 4; ++block)
          PutCompressedBlock(bytes, level, left + block % 2 * 4, top + block / 2 * 4);
      }
    }
    // Tested after writing, so the level of one texel is stored too, as a full tile of four
    // blocks.
    if (level.Width() == 1 && level.Height() == 1) return bytes.Bytes();
  }
}
