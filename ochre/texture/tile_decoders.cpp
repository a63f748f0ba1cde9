#include "ochre/texture/tile_decoders.h"

#include <cstring>

namespace ochre::gfx {
namespace {

// What each of a block's four colours takes of the two stored ones, in eighths: for every entry the
// weights of colour 0 and colour 1, for R, G, B and A.
struct alignas(32) BlendWeights {
  s8 entry[4][8];
};
constexpr BlendWeights kBlendWeights[2] = {
    // Colour 0 not above colour 1: the fourth entry keeps the average but is transparent.
    {{{8, 0, 8, 0, 8, 0, 8, 0},
      {0, 8, 0, 8, 0, 8, 0, 8},
      {4, 4, 4, 4, 4, 4, 4, 4},
      {4, 4, 4, 4, 4, 4, 0, 0}}},
    {{{8, 0, 8, 0, 8, 0, 8, 0},
      {0, 8, 0, 8, 0, 8, 0, 8},
      {5, 3, 5, 3, 5, 3, 5, 3},
      {3, 5, 3, 5, 3, 5, 3, 5}}},
};

u32 ColorAt(const u8* bytes) { return u32{bytes[0]} << 8 | bytes[1]; }

// `channels` holds the block's colour pairs R0 R1 G0 G1 B0 B1 A0 A1. Gives the 16 channels of its
// palette as 16-bit values.
__m256i BlendPalette(__m128i channels, const u8* block) {
  const BlendWeights& weights = kBlendWeights[ColorAt(block) > ColorAt(block + 2)];
  const __m256i sums =
      _mm256_maddubs_epi16(_mm256_broadcastq_epi64(channels),
                           _mm256_load_si256(reinterpret_cast<const __m256i*>(&weights)));
  return _mm256_srli_epi16(sums, 3);
}

// Two blocks side by side: 8x4 texels.
void StoreBlockPair(__m128i leftChannels, __m128i rightChannels, const u8* source, u8* out,
                    size_t pitch) {
  const __m256i packed = _mm256_packus_epi16(BlendPalette(leftChannels, source),
                                             BlendPalette(rightChannels, source + 8));
  const __m256 palettes =
      _mm256_castsi256_ps(_mm256_permute4x64_epi64(packed, _MM_SHUFFLE(3, 1, 2, 0)));
  int left, right;
  std::memcpy(&left, source + 4, 4);
  std::memcpy(&right, source + 12, 4);
  const __m256i indices =
      _mm256_inserti128_si256(_mm256_set1_epi32(left), _mm_set1_epi32(right), 1);
  // The selection reads the two lowest bits of each lane only, so shifting is all it takes.
  __m256i shifts = _mm256_setr_epi32(6, 4, 2, 0, 6, 4, 2, 0);
  for (int row = 0; row < 4; ++row) {
    const __m256 texels = _mm256_permutevar_ps(palettes, _mm256_srlv_epi32(indices, shifts));
    texel::Store32(out + row * pitch, _mm256_castps_si256(texels));
    shifts = _mm256_add_epi32(shifts, _mm256_set1_epi32(8));
  }
}

}  // namespace

void TextureDecoderCMPR::Tile(const u8* source, u8* out, size_t pitch) {
  // The eight stored colours, two a block, widened together.
  const __m256i tile = texel::LoadBig16(source);
  const __m256i first = _mm256_shuffle_epi32(tile, _MM_SHUFFLE(3, 1, 2, 0));
  const __m128i colors =
      _mm_unpacklo_epi64(_mm256_castsi256_si128(first), _mm256_extracti128_si256(first, 1));
  const texel::Texels16 wide = texel::FromRGB565(_mm256_castsi128_si256(colors));
  const __m128i redGreen = _mm256_castsi256_si128(wide.redGreen);
  const __m128i blueAlpha = _mm256_castsi256_si128(wide.blueAlpha);

  // Each colour is R G (or B A); bring the same channel of a block's two colours side by side.
  const __m128i pairUp = _mm_setr_epi8(0, 2, 1, 3, 4, 6, 5, 7, 8, 10, 9, 11, 12, 14, 13, 15);
  const __m128i redGreenPairs = _mm_shuffle_epi8(redGreen, pairUp);
  const __m128i blueAlphaPairs = _mm_shuffle_epi8(blueAlpha, pairUp);
  const __m128i top = _mm_unpacklo_epi32(redGreenPairs, blueAlphaPairs);
  const __m128i bottom = _mm_unpackhi_epi32(redGreenPairs, blueAlphaPairs);
  StoreBlockPair(top, _mm_srli_si128(top, 8), source, out, pitch);
  StoreBlockPair(bottom, _mm_srli_si128(bottom, 8), source + 16, out + 4 * pitch, pitch);
}

}  // namespace ochre::gfx
