// Decodes one whole tile of a console texture. Each type names its tile and what comes out of it:
// RGBA8 texels, or 16-bit palette indices.
//
// The console stores textures as tiles, texels in row order, two-byte values big-endian. Every
// decoder handles the whole tile in registers and stores whole texel rows. Edge tiles are cut by
// the caller.
#pragma once

#include <immintrin.h>

#include <cstddef>

#include "platform/types.h"

namespace ochre::gfx {

namespace texel {

inline __m128i Load16(const u8* source) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(source));
}
inline __m256i Load32(const u8* source) {
  return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(source));
}
inline void Store8(u8* out, __m128i value) {
  _mm_storel_epi64(reinterpret_cast<__m128i*>(out), value);
}
inline void Store16(u8* out, __m128i value) {
  _mm_storeu_si128(reinterpret_cast<__m128i*>(out), value);
}
inline void Store32(u8* out, __m256i value) {
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), value);
}

// Sixteen big-endian 16-bit values.
inline __m256i LoadBig16(const u8* source) {
  const __m256i swap = _mm256_setr_epi8(1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14,  //
                                        1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14);
  return _mm256_shuffle_epi8(Load32(source), swap);
}

// Takes a field out of sixteen values and widens it to eight bits by repeating its top bits, which
// is one multiplication: 5 bits n become floor(n * 33 / 4), 6 bits floor(n * 65 / 16), 3 bits
// floor(n * 73 / 2), 4 bits n * 17. `factor` also undoes the field's position, times 65,536.
inline __m256i WidenField(__m256i v, u16 mask, u16 factor) {
  return _mm256_mulhi_epu16(_mm256_and_si256(v, _mm256_set1_epi16(static_cast<s16>(mask))),
                            _mm256_set1_epi16(static_cast<s16>(factor)));
}
// The same for fields so low that the result stands in the low half of the product.
inline __m256i WidenLowField(__m256i v, u16 mask, u16 factor) {
  return _mm256_mullo_epi16(_mm256_and_si256(v, _mm256_set1_epi16(static_cast<s16>(mask))),
                            _mm256_set1_epi16(static_cast<s16>(factor)));
}

// The two halves of sixteen texels: R and G in one vector of 16-bit pairs, B and A in the other.
struct Texels16 {
  __m256i redGreen;
  __m256i blueAlpha;
};

inline Texels16 FromRGB565(__m256i v) {
  const __m256i red = WidenField(v, 0xF800, 264);
  const __m256i green = WidenField(v, 0x07E0, 8320);
  const __m256i blue = _mm256_srli_epi16(WidenLowField(v, 0x001F, 33), 2);
  return {_mm256_or_si256(red, _mm256_slli_epi16(green, 8)),
          _mm256_or_si256(blue, _mm256_set1_epi16(static_cast<s16>(0xFF00)))};
}

// Bit 15 chooses between opaque 5-bit colours and 4-bit colours with a 3-bit alpha.
inline Texels16 FromRGB5A3(__m256i v) {
  const __m256i red5 = WidenField(v, 0x7C00, 528);
  const __m256i green5 = WidenField(v, 0x03E0, 16896);
  const __m256i blue5 = _mm256_srli_epi16(WidenLowField(v, 0x001F, 33), 2);
  const __m256i red4 = WidenField(v, 0x0F00, 4352);
  const __m256i highGreen4 = WidenLowField(v, 0x00F0, 272);  // already in the upper byte
  const __m256i blue4 = WidenLowField(v, 0x000F, 17);
  const __m256i alpha3 = WidenField(v, 0x7000, 584);
  const __m256i isOpaque = _mm256_srai_epi16(v, 15);
  return {_mm256_blendv_epi8(_mm256_or_si256(red4, highGreen4),
                             _mm256_or_si256(red5, _mm256_slli_epi16(green5, 8)), isOpaque),
          _mm256_blendv_epi8(_mm256_or_si256(blue4, _mm256_slli_epi16(alpha3, 8)),
                             _mm256_or_si256(blue5, _mm256_set1_epi16(static_cast<s16>(0xFF00))),
                             isOpaque)};
}

// Stores a 4x4 tile.
inline void StoreRows4x4(const Texels16& texels, u8* out, size_t pitch) {
  const __m256i even = _mm256_unpacklo_epi16(texels.redGreen, texels.blueAlpha);
  const __m256i odd = _mm256_unpackhi_epi16(texels.redGreen, texels.blueAlpha);
  Store16(out, _mm256_castsi256_si128(even));
  Store16(out + pitch, _mm256_castsi256_si128(odd));
  Store16(out + 2 * pitch, _mm256_extracti128_si256(even, 1));
  Store16(out + 3 * pitch, _mm256_extracti128_si256(odd, 1));
}

// Eight bytes at the start of `row` become eight grey texels, alpha included.
inline void StoreGreyRow8(__m128i row, u8* out) {
  const __m256i spread = _mm256_setr_epi8(0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3,  //
                                          4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 7, 7, 7, 7);
  Store32(out, _mm256_shuffle_epi8(_mm256_broadcastq_epi64(row), spread));
}

// The 32 nibbles of 16 bytes, high one first, one a byte.
struct Nibbles32 {
  __m128i first;
  __m128i last;
};
inline Nibbles32 SplitNibbles(__m128i bytes) {
  const __m128i low4 = _mm_set1_epi8(15);
  const __m128i high = _mm_and_si128(_mm_srli_epi16(bytes, 4), low4);
  const __m128i low = _mm_and_si128(bytes, low4);
  return {_mm_unpacklo_epi8(high, low), _mm_unpackhi_epi8(high, low)};
}

inline __m128i NibbleToByte(__m128i v) { return _mm_or_si128(_mm_slli_epi16(v, 4), v); }

}  // namespace texel

struct TextureDecoderI4 {
  static constexpr u32 kTileWidth = 8, kTileHeight = 8, kTileBytes = 32, kTexelBytes = 4;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    for (int half = 0; half < 2; ++half, source += 16, out += 4 * pitch) {
      const texel::Nibbles32 nibbles = texel::SplitNibbles(texel::Load16(source));
      const __m128i first = texel::NibbleToByte(nibbles.first);
      const __m128i last = texel::NibbleToByte(nibbles.last);
      texel::StoreGreyRow8(first, out);
      texel::StoreGreyRow8(_mm_srli_si128(first, 8), out + pitch);
      texel::StoreGreyRow8(last, out + 2 * pitch);
      texel::StoreGreyRow8(_mm_srli_si128(last, 8), out + 3 * pitch);
    }
  }
};

struct TextureDecoderI8 {
  static constexpr u32 kTileWidth = 8, kTileHeight = 4, kTileBytes = 32, kTexelBytes = 4;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    for (int row = 0; row < 4; ++row) {
      texel::StoreGreyRow8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(source + 8 * row)),
                           out + row * pitch);
    }
  }
};

struct TextureDecoderIA4 {
  static constexpr u32 kTileWidth = 8, kTileHeight = 4, kTileBytes = 32, kTexelBytes = 4;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    // A row's nibbles lie as alpha, intensity, alpha, intensity...
    const __m256i spread =
        _mm256_setr_epi8(1, 1, 1, 0, 3, 3, 3, 2, 5, 5, 5, 4, 7, 7, 7, 6,  //
                         9, 9, 9, 8, 11, 11, 11, 10, 13, 13, 13, 12, 15, 15, 15, 14);
    for (int half = 0; half < 2; ++half, source += 16, out += 2 * pitch) {
      const texel::Nibbles32 nibbles = texel::SplitNibbles(texel::Load16(source));
      const __m256i first = _mm256_broadcastsi128_si256(texel::NibbleToByte(nibbles.first));
      const __m256i last = _mm256_broadcastsi128_si256(texel::NibbleToByte(nibbles.last));
      texel::Store32(out, _mm256_shuffle_epi8(first, spread));
      texel::Store32(out + pitch, _mm256_shuffle_epi8(last, spread));
    }
  }
};

struct TextureDecoderIA8 {
  static constexpr u32 kTileWidth = 4, kTileHeight = 4, kTileBytes = 32, kTexelBytes = 4;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    const __m256i spread =
        _mm256_setr_epi8(1, 1, 1, 0, 3, 3, 3, 2, 5, 5, 5, 4, 7, 7, 7, 6,  //
                         9, 9, 9, 8, 11, 11, 11, 10, 13, 13, 13, 12, 15, 15, 15, 14);
    for (int half = 0; half < 2; ++half, source += 16, out += 2 * pitch) {
      const __m256i rows =
          _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(texel::Load16(source)), spread);
      texel::Store16(out, _mm256_castsi256_si128(rows));
      texel::Store16(out + pitch, _mm256_extracti128_si256(rows, 1));
    }
  }
};

struct TextureDecoderRGB565 {
  static constexpr u32 kTileWidth = 4, kTileHeight = 4, kTileBytes = 32, kTexelBytes = 4;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    texel::StoreRows4x4(texel::FromRGB565(texel::LoadBig16(source)), out, pitch);
  }
};

struct TextureDecoderRGB5A3 {
  static constexpr u32 kTileWidth = 4, kTileHeight = 4, kTileBytes = 32, kTexelBytes = 4;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    texel::StoreRows4x4(texel::FromRGB5A3(texel::LoadBig16(source)), out, pitch);
  }
};

// The first half of the tile holds its alpha-red pairs, the second its green-blue pairs.
struct TextureDecoderRGBA8 {
  static constexpr u32 kTileWidth = 4, kTileHeight = 4, kTileBytes = 64, kTexelBytes = 4;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    const __m256i alphaRed = texel::Load32(source);
    const __m256i greenBlue = texel::Load32(source + 32);
    const __m256i order = _mm256_setr_epi8(1, 2, 3, 0, 5, 6, 7, 4, 9, 10, 11, 8, 13, 14, 15, 12,  //
                                           1, 2, 3, 0, 5, 6, 7, 4, 9, 10, 11, 8, 13, 14, 15, 12);
    const __m256i even = _mm256_shuffle_epi8(_mm256_unpacklo_epi16(alphaRed, greenBlue), order);
    const __m256i odd = _mm256_shuffle_epi8(_mm256_unpackhi_epi16(alphaRed, greenBlue), order);
    texel::Store16(out, _mm256_castsi256_si128(even));
    texel::Store16(out + pitch, _mm256_castsi256_si128(odd));
    texel::Store16(out + 2 * pitch, _mm256_extracti128_si256(even, 1));
    texel::Store16(out + 3 * pitch, _mm256_extracti128_si256(odd, 1));
  }
};

struct TextureDecoderC4 {
  static constexpr u32 kTileWidth = 8, kTileHeight = 8, kTileBytes = 32, kTexelBytes = 2;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    for (int half = 0; half < 2; ++half, source += 16, out += 4 * pitch) {
      const texel::Nibbles32 nibbles = texel::SplitNibbles(texel::Load16(source));
      texel::Store16(out, _mm_cvtepu8_epi16(nibbles.first));
      texel::Store16(out + pitch, _mm_cvtepu8_epi16(_mm_srli_si128(nibbles.first, 8)));
      texel::Store16(out + 2 * pitch, _mm_cvtepu8_epi16(nibbles.last));
      texel::Store16(out + 3 * pitch, _mm_cvtepu8_epi16(_mm_srli_si128(nibbles.last, 8)));
    }
  }
};

struct TextureDecoderC8 {
  static constexpr u32 kTileWidth = 8, kTileHeight = 4, kTileBytes = 32, kTexelBytes = 2;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    for (int row = 0; row < 4; ++row) {
      const __m128i indices = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(source + 8 * row));
      texel::Store16(out + row * pitch, _mm_cvtepu8_epi16(indices));
    }
  }
};

struct TextureDecoderC14X2 {
  static constexpr u32 kTileWidth = 4, kTileHeight = 4, kTileBytes = 32, kTexelBytes = 2;
  static void Tile(const u8* source, u8* out, size_t pitch) {
    const __m256i indices = _mm256_and_si256(texel::LoadBig16(source), _mm256_set1_epi16(0x3FFF));
    const __m128i top = _mm256_castsi256_si128(indices);
    const __m128i bottom = _mm256_extracti128_si256(indices, 1);
    texel::Store8(out, top);
    texel::Store8(out + pitch, _mm_srli_si128(top, 8));
    texel::Store8(out + 2 * pitch, bottom);
    texel::Store8(out + 3 * pitch, _mm_srli_si128(bottom, 8));
  }
};

// Four blocks of 4x4 texels: top left, top right, bottom left, bottom right. A block is two RGB565
// colours and sixteen 2-bit indices into the four colours derived from them.
struct TextureDecoderCMPR {
  static constexpr u32 kTileWidth = 8, kTileHeight = 8, kTileBytes = 32, kTexelBytes = 4;
  static void Tile(const u8* source, u8* out, size_t pitch);
};

}  // namespace ochre::gfx
