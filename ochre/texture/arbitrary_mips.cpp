/*
 * Estimates whether a texture's smaller levels carry content of their own instead of being plain
 * reductions of level 0. arb_mip_check halves level 0 step by step with a 2x2 mean, measures how
 * far each stored level is from the result and compares the average with a threshold. Rows are
 * processed four output texels at a time with AVX2, and a scalar loop finishes the remainder with
 * the same rounding. schedule_arbitrary_mip_check decodes a compressed texture on a background
 * thread and stores the resulting flag.
 */
#include "ochre/texture/arbitrary_mips.h"

#include <immintrin.h>

#include <cmath>
#include <utility>
#include <vector>

#include "ochre/core/job_threads.h"
#include "ochre/core/log.h"
#include "ochre/texture/texture_decode.h"
#include "ochre/texture/tile_layout.h"

namespace ochre::gfx {
namespace {

constexpr Module Log{"ochre::gfx"};

// Mean score above which a chain counts as arbitrary: percent of the channel range.
constexpr f32 kArbitraryScore = 15.0f;

struct MipLevel {
  const u8* texels;  // RGBA8
  u32 width;
  u32 height;
};

// Rounded mean of 2x2 texels for four neighbours at once. `row0` and `row1` hold eight texels each.
__m128i HalveEight(__m256i row0, __m256i row1) {
  // Brings the same channel of two neighbours side by side, so that one instruction adds them.
  const __m256i pairUp = _mm256_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15,  //
                                          0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15);
  const __m256i ones = _mm256_set1_epi8(1);
  // Four bytes add up to at most 1020, which fits 16 bits with the rounding 2 added: 10, 11, 11
  // and 12 give (44 + 2) >> 2 = 11.
  const __m256i sums =
      _mm256_add_epi16(_mm256_maddubs_epi16(_mm256_shuffle_epi8(row0, pairUp), ones),
                       _mm256_maddubs_epi16(_mm256_shuffle_epi8(row1, pairUp), ones));
  const __m256i means = _mm256_srli_epi16(_mm256_add_epi16(sums, _mm256_set1_epi16(2)), 2);
  // The 256-bit steps work within their 128-bit halves, so packing the low half before the high
  // one restores the texel order.
  return _mm_packus_epi16(_mm256_castsi256_si128(means), _mm256_extracti128_si256(means, 1));
}

// Squared channel differences of four texels, as four partial sums.
__m128i SquaredDifference(__m128i a, __m128i b) {
  // Saturating subtraction yields zero in one direction, so the OR is the absolute difference: 100
  // against 130 gives 0 | 30.
  const __m128i difference = _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
  const __m128i low = _mm_cvtepu8_epi16(difference);
  const __m128i high = _mm_unpackhi_epi8(difference, _mm_setzero_si128());
  return _mm_add_epi32(_mm_madd_epi16(low, low), _mm_madd_epi16(high, high));
}

// Writes row `y` of the halved `source` to `out` and returns how far `stored` is from it.
u64 HalveAndCompareRow(const MipLevel& source, const MipLevel& stored, u8* out, u32 y) {
  const size_t pitch = size_t{source.width} * 4;
  // Clamping repeats the last row when the source has no second one, as with a height of 1.
  const u8* row0 = source.texels + std::min(2 * y, source.height - 1) * pitch;
  const u8* row1 = source.texels + std::min(2 * y + 1, source.height - 1) * pitch;
  const u8* expected = stored.texels + size_t{y} * stored.width * 4;
  out += size_t{y} * stored.width * 4;

  u64 total = 0;
  u32 x = 0;
  __m128i sums = _mm_setzero_si128();
  // Eight source texels must remain for a load to stay inside the row. A source width of 10 gives
  // one step here and leaves the fifth output texel to the scalar loop.
  for (; x + 4 <= stored.width && 2 * x + 8 <= source.width; x += 4) {
    const __m128i halved =
        HalveEight(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(row0 + 8 * x)),
                   _mm256_loadu_si256(reinterpret_cast<const __m256i*>(row1 + 8 * x)));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 4 * x), halved);
    const __m128i texels = _mm_loadu_si128(reinterpret_cast<const __m128i*>(expected + 4 * x));
    // A step adds at most 4 * 255 * 255 = 260100 to a lane, so 32 bits suffice for 16512 steps, or
    // 66048 output texels; the row total is 64 bits wide.
    sums = _mm_add_epi32(sums, SquaredDifference(texels, halved));
  }
  alignas(16) u32 lanes[4];
  _mm_store_si128(reinterpret_cast<__m128i*>(lanes), sums);
  for (const u32 lane : lanes) total += lane;

  for (; x < stored.width; ++x) {
    const u32 left = std::min(2 * x, source.width - 1) * 4;
    const u32 right = std::min(2 * x + 1, source.width - 1) * 4;
    for (u32 c = 0; c < 4; ++c) {
      const u32 mean =
          (row0[left + c] + row0[right + c] + row1[left + c] + row1[right + c] + 2) >> 2;
      out[4 * x + c] = static_cast<u8>(mean);
      const s32 difference = static_cast<s32>(expected[4 * x + c]) - static_cast<s32>(mean);
      total += static_cast<u64>(difference * difference);
    }
  }
  return total;
}

}  // namespace

bool arb_mip_check(u32 width, u32 height, u32 mipCount, ArrayRef<u8> data) {
  if (mipCount <= 1) return false;
  const u32 largest = full_mip_count(width, height);
  if (mipCount > largest) {
    Log.report(OCHRE_LOG_WARNING,
               "arb_mip_check: mip count {} exceeds the {} levels supported by {}x{}", mipCount,
               largest, width, height);
    return false;
  }
  std::vector<MipLevel> levels;
  size_t end = 0;
  for (u32 i = 0; i < mipCount; ++i) {
    const MipLevel level{data.data() + end, mip_size(width, i), mip_size(height, i)};
    end += size_t{level.width} * level.height * 4;
    // Checked before the level is kept, so the comparison never reads past the data.
    if (data.size() < end) {
      Log.report(OCHRE_LOG_WARNING, "arb_mip_check: expected at least {} bytes, got {}", end,
                 data.size());
      return false;
    }
    levels.push_back(level);
  }

  // Each level is compared with level 0 halved again and again, never with the game's own levels.
  MipLevel reference = levels[0];
  ByteBuffer current, previous;
  f32 score = 0;
  for (u32 i = 1; i < mipCount; ++i) {
    const MipLevel& stored = levels[i];
    const u64 texels = u64{stored.width} * stored.height;
    // `reference` points into the buffer written in the previous pass. The swap makes that one
    // `previous`, so the new level is not written over its own source. As levels shrink, both
    // buffers can be reused after the first two passes.
    std::swap(current, previous);
    if (current.size() < texels * 4) current = ByteBuffer(texels * 4);
    u64 total = 0;
    for (u32 y = 0; y < stored.height; ++y)
      total += HalveAndCompareRow(reference, stored, current.data(), y);
    // Root mean square difference, from the channel range to percent.
    score += static_cast<f32>(std::sqrt(static_cast<f64>(total) / static_cast<f64>(texels * 4)) *
                              0.390625);
    reference = {current.data(), stored.width, stored.height};
  }
  // Averages over the compared levels. A uniform difference of 64 scores 64 * 100 / 256 = 25;
  // together with a second level at 3 the mean is 14, and the chain counts as ordinary.
  return score / static_cast<f32>(mipCount - 1) > kArbitraryScore;
}

void schedule_arbitrary_mip_check(const TexturePtr& texture, ArrayRef<u8> data) {
  static JobThreads checker("Mipmap check", 1, platform::ThreadPriority::BelowNormal);
  // The job owns a copy of the bytes, since it may run after the caller's data is gone, and holds
  // only a weak reference, so a waiting check does not keep the texture alive.
  checker.Add([checked = std::weak_ptr(texture), bytes = std::vector<u8>(data.begin(), data.end()),
               width = texture->width, height = texture->height, mipCount = texture->mipCount] {
    if (checked.expired()) return;
    const ConvertedTexture decoded = convert_texture(GX_TF_CMPR, width, height, mipCount, bytes);
    // Locked again because the texture may have been released during decoding.
    if (const TexturePtr living = checked.lock())
      living->hasArbitraryMips = decoded.hasArbitraryMips;
  });
}

}  // namespace ochre::gfx
