/*
 * Doubles an RGBA8 image in two passes and, as a separate filter, sharpens one. super_xbr_2x turns
 * the bytes into floats with a luma beside each, fills a margin, and lets xbr_center make the
 * texel in the middle of each square of four. The second pass does the same on a lattice turned by
 * 45 degrees, built from old texels and those of the first pass. A pass reads the margin, so
 * FillMargin has to follow the writes before it. Rows are worked on in bands, which is possible
 * because no band reads what another writes in the same pass.
 */
#include "ochre/upscale/super_xbr.h"

#include <immintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <vector>

#include "ochre/texture/decode_pool.h"

namespace ochre::gfx {
namespace {

// Red, green, blue, alpha from 0 to 1.
struct Px {
  __m128 channels;
};
// What edges are found by.
struct LumaAlpha {
  f32 luma;
  f32 alpha;
};

// The remainder takes the sign of the dividend, so positions below 0 need one more size: -1 of 8
// gives -1, then 7.
s32 Wrapped(s32 position, s32 size) {
  const s32 rest = position % size;
  return rest < 0 ? rest + size : rest;
}
s32 AtEdge(s32 position, s32 size, bool repeat) {
  return repeat ? Wrapped(position, size) : std::clamp(position, 0, size - 1);
}

// With a margin all around, so that filters need not ask where the image ends.
class WorkingImage {
 public:
  // The diamond reaches three texels from its origin in every direction, the square one back and
  // two on. A wider neighbourhood needs a wider margin.
  static constexpr s32 kMargin = 3;

  // The arrays start uninitialised, so a texel holds garbage until Set or FillMargin writes it.
  // Size() uses pitch_ and height_, which therefore have to stay declared before the arrays.
  WorkingImage(u32 width, u32 height)
      : width_(static_cast<s32>(width)),
        height_(static_cast<s32>(height)),
        pitch_(width_ + 2 * kMargin),
        pixels_(std::make_unique_for_overwrite<Px[]>(Size())),
        lumas_(std::make_unique_for_overwrite<LumaAlpha[]>(Size())) {}

  s32 width() const { return width_; }
  s32 height() const { return height_; }
  ptrdiff_t pitch() const { return pitch_; }

  Px* Pixel(s32 x, s32 y) { return &pixels_[Index(x, y)]; }
  const Px* Pixel(s32 x, s32 y) const { return &pixels_[Index(x, y)]; }
  const LumaAlpha* Luma(s32 x, s32 y) const { return &lumas_[Index(x, y)]; }

  // Write texels through here and not through Pixel(), or the luma that edges are found by no
  // longer matches the colour.
  void Set(s32 x, s32 y, __m128 channels) {
    alignas(16) f32 c[4];
    _mm_store_ps(c, channels);
    pixels_[Index(x, y)].channels = channels;
    lumas_[Index(x, y)] = {0.2126f * c[0] + 0.7152f * c[1] + 0.0722f * c[2], c[3]};
  }

  // `skipsOdd`: texels whose coordinates have an odd sum hold nothing yet. Where the border's last
  // texel is such a one, its neighbour further inside stands for it.
  void FillMargin(EdgeModes edges, bool skipsOdd) {
    for (s32 y = -kMargin; y < height_ + kMargin; ++y) {
      const bool inside = y >= 0 && y < height_;
      for (s32 x = -kMargin; x < width_ + kMargin; ++x) {
        // A row of the image has margin only at its two ends, so after the left part x jumps past
        // the right border. Sources lie inside the image, which makes the order of copying
        // irrelevant.
        if (inside && x == 0) x = width_;
        s32 fromX = AtEdge(x, width_, edges.repeatX);
        s32 fromY = AtEdge(y, height_, edges.repeatY);
        // Only clamping can turn an even sum odd, since the doubled image has even sides and
        // wrapping keeps the parity. With 8 columns, (8, 0) clamps to the empty (7, 0) and moves
        // back to (6, 0); (-1, 1) clamps to (0, 1) and moves to (1, 1).
        if (skipsOdd && ((fromX + fromY) & 1) != 0) {
          if ((x + y) & 1) continue;  // nobody looks here
          // The step goes along x where x was clamped. Otherwise y must have caused the odd sum.
          const bool sideways = fromX != x && !edges.repeatX;
          s32& moved = sideways ? fromX : fromY;
          moved += moved == 0 ? 1 : -1;
        }
        pixels_[Index(x, y)] = pixels_[Index(fromX, fromY)];
        lumas_[Index(x, y)] = lumas_[Index(fromX, fromY)];
      }
    }
  }

 private:
  size_t Size() const {
    return static_cast<size_t>(pitch_) * static_cast<size_t>(height_ + 2 * kMargin);
  }
  size_t Index(s32 x, s32 y) const {
    return static_cast<size_t>((y + kMargin) * pitch_ + x + kMargin);
  }

  const s32 width_;
  const s32 height_;
  const ptrdiff_t pitch_;
  const std::unique_ptr<Px[]> pixels_;
  const std::unique_ptr<LumaAlpha[]> lumas_;
};

// Where the 16 cells of a neighbourhood lie from its origin: cell 4c + r in column c and row r.
// 5, 6, 9 and 10 surround the new texel.
struct Neighbourhood {
  ptrdiff_t cells[16];

  // Upright, from the texel above and left of the origin.
  static Neighbourhood Square(ptrdiff_t pitch) {
    Neighbourhood result;
    for (s32 c = 0; c < 4; ++c)
      for (s32 r = 0; r < 4; ++r) result.cells[4 * c + r] = (r - 1) * pitch + c - 1;
    return result;
  }
  // Turned by 45 degrees around the origin.
  static Neighbourhood Diamond(ptrdiff_t pitch) {
    // Cell 5 is the texel to the left, 6 above, 9 below and 10 to the right. Row and column offset
    // add up to 2c - 3, which is odd, so from an empty texel of the doubled image every cell lands
    // on a filled one.
    Neighbourhood result;
    for (s32 c = 0; c < 4; ++c)
      for (s32 r = 0; r < 4; ++r) result.cells[4 * c + r] = (c - r) * pitch + c + r - 3;
    return result;
  }
};

// How far the neighbourhood changes along one diagonal. Luma counts fully, alpha half.
class EdgeSearch {
 public:
  EdgeSearch(const LumaAlpha* origin, const Neighbourhood& around) {
    for (u32 k = 0; k < 16; ++k) {
      // Lane 0 gets luma, lane 1 alpha and the rest zero, so one run of the arithmetic measures
      // both.
      cells_[k] = _mm_castsi128_ps(
          _mm_loadl_epi64(reinterpret_cast<const __m128i*>(origin + around.cells[k])));
    }
  }

  // Adds up differences along the line through cells 6 and 9 and its parallels; Rising() does so
  // for 5 and 10. The larger sum marks the line that crosses an edge, so the new texel is blended
  // along the other.
  f32 Falling() const {
    return Weigh(Sum(Sum(D(2, 5), D(5, 8)), Sum(D(7, 10), D(10, 13))), Sum(D(3, 6), D(9, 12)),
                 Sum(D(3, 9), D(6, 12)), D(6, 9), Sum(D(2, 8), D(7, 13)), Sum(D(1, 4), D(11, 14)));
  }
  f32 Rising() const {
    return Weigh(Sum(Sum(D(1, 6), D(6, 11)), Sum(D(4, 9), D(9, 14))), Sum(D(0, 5), D(10, 15)),
                 Sum(D(0, 10), D(5, 15)), D(5, 10), Sum(D(4, 14), D(1, 11)),
                 Sum(D(2, 7), D(8, 13)));
  }

 private:
  static __m128 Sum(__m128 a, __m128 b) { return _mm_add_ps(a, b); }
  __m128 D(u32 a, u32 b) const {
    // Clearing the sign bit leaves the absolute difference.
    return _mm_andnot_ps(_mm_set1_ps(-0.0f), _mm_sub_ps(cells_[a], cells_[b]));
  }
  // The parameters are named after their weights. The negative ones are differences over two
  // steps: a ramp rising by 1 a step gives 8 + 2 - 4 + 4 - 4 + 2 = 8.
  static f32 Weigh(__m128 two, __m128 one, __m128 minusOne, __m128 four, __m128 minusOneToo,
                   __m128 oneToo) {
    __m128 sum = Sum(_mm_mul_ps(two, _mm_set1_ps(2)), one);
    sum = _mm_sub_ps(sum, minusOne);
    sum = Sum(sum, _mm_mul_ps(four, _mm_set1_ps(4)));
    sum = Sum(_mm_sub_ps(sum, minusOneToo), oneToo);
    const __m128 alpha = _mm_movehdup_ps(sum);
    return _mm_cvtss_f32(sum) + 0.5f * _mm_cvtss_f32(alpha);
  }

  __m128 cells_[16];
};

// The texel in the middle, made of the four on the diagonal along which less changes.
__m128 xbr_center(const Px* origin, const LumaAlpha* luma, const Neighbourhood& around) {
  // 2 * 0.629633 - 2 * 0.129633 is 1, so an even area keeps its colour.
  constexpr f32 kOuter = 0.129633f, kInner = 0.629633f;
  const auto at = [&](u32 cell) { return origin[around.cells[cell]].channels; };
  const EdgeSearch search(luma, around);
  // A tie takes cells 5 and 10.
  const bool rising = search.Rising() > search.Falling();
  const __m128 p5 = at(5), p6 = at(6), p9 = at(9), p10 = at(10);
  const __m128 inner = rising ? _mm_add_ps(p6, p9) : _mm_add_ps(p5, p10);
  const __m128 outer = rising ? _mm_add_ps(at(3), at(12)) : _mm_add_ps(at(0), at(15));
  const __m128 value =
      _mm_sub_ps(_mm_mul_ps(inner, _mm_set1_ps(kInner)), _mm_mul_ps(outer, _mm_set1_ps(kOuter)));
  // Without this, dark and light seams would run beside hard edges.
  const __m128 low = _mm_min_ps(_mm_min_ps(p5, p6), _mm_min_ps(p9, p10));
  const __m128 high = _mm_max_ps(_mm_max_ps(p5, p6), _mm_max_ps(p9, p10));
  // With inner texels of 0 and outer ones of 1 the filter gives about -0.259, which is raised to
  // the lowest of the four surrounding texels, here 0.
  return _mm_max_ps(low, _mm_min_ps(value, high));
}

__m128 FromBytes(const u8* texel) {
  s32 bytes;
  std::memcpy(&bytes, texel, 4);
  return _mm_mul_ps(_mm_cvtepi32_ps(_mm_cvtepu8_epi32(_mm_cvtsi32_si128(bytes))),
                    _mm_set1_ps(1.0f / 255));
}

// Adding 0.5 before truncating rounds to the nearest: 0.5 becomes 127.5, then 128. Texels taken
// over from the source get their old bytes back.
void ToBytes(__m128 channels, u8* texel) {
  const __m128 scaled = _mm_add_ps(_mm_mul_ps(channels, _mm_set1_ps(255)), _mm_set1_ps(0.5f));
  const __m128i words = _mm_packs_epi32(_mm_cvttps_epi32(scaled), _mm_setzero_si128());
  const s32 bytes = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
  std::memcpy(texel, &bytes, 4);
}

}  // namespace

void super_xbr_2x(const u8* source, u32 width, u32 height, EdgeModes edges, u8* destination) {
  WorkingImage original(width, height);
  for (s32 y = 0; y < original.height(); ++y) {
    for (s32 x = 0; x < original.width(); ++x, source += 4) original.Set(x, y, FromBytes(source));
  }
  original.FillMargin(edges, false);

  // First the texels between four of the original's, then those between two old and two new ones.
  WorkingImage doubled(2 * width, 2 * height);
  const u64 texels = u64{width} * height;
  const Neighbourhood square = Neighbourhood::Square(original.pitch());
  // Row y fills rows 2y and 2y + 1 of the doubled image, so bands do not meet. Texels with an odd
  // coordinate sum stay unwritten.
  parallel_for_rows(height, texels, [&](u32 first, u32 end) {
    for (s32 y = static_cast<s32>(first); y < static_cast<s32>(end); ++y) {
      for (s32 x = 0; x < original.width(); ++x) {
        const Px* origin = original.Pixel(x, y);
        doubled.Set(2 * x, 2 * y, origin->channels);
        doubled.Set(2 * x + 1, 2 * y + 1, xbr_center(origin, original.Luma(x, y), square));
      }
    }
  });
  doubled.FillMargin(edges, true);

  const Neighbourhood diamond = Neighbourhood::Diamond(doubled.pitch());
  // Results go to the destination and not back into `doubled`, so each new texel is made of
  // first-pass texels only, in whatever order the bands run.
  parallel_for_rows(2 * height, 4 * texels, [&](u32 first, u32 end) {
    // Each band finds its own start: at a width of 16, row 3 begins at byte 3 * 2 * 16 * 4 = 384.
    u8* out = destination + size_t{first} * 2 * width * 4;
    for (s32 y = static_cast<s32>(first); y < static_cast<s32>(end); ++y) {
      for (s32 x = 0; x < doubled.width(); ++x, out += 4) {
        const Px* texel = doubled.Pixel(x, y);
        const bool missing = ((x + y) & 1) != 0;
        ToBytes(missing ? xbr_center(texel, doubled.Luma(x, y), diamond) : texel->channels, out);
      }
    }
  });
}

void unsharp_rgba(u8* pixels, u32 width, u32 height, EdgeModes edges, f32 amount) {
  constexpr f32 kNinth = 1.0f / 9;
  const size_t pitch = size_t{width} * 4;
  // The image is changed in place, so neighbours are read from a copy. Otherwise some would
  // already be sharpened.
  const std::vector<u8> copy(pixels, pixels + pitch * height);
  const s32 columns = static_cast<s32>(width), rows = static_cast<s32>(height);
  parallel_for_rows(height, u64{width} * height, [&](u32 first, u32 end) {
    for (s32 y = static_cast<s32>(first); y < static_cast<s32>(end); ++y) {
      const u8* lines[3];
      for (s32 i = 0; i < 3; ++i)
        lines[i] = &copy[static_cast<size_t>(AtEdge(y + i - 1, rows, edges.repeatY)) * pitch];
      u8* out = pixels + static_cast<size_t>(y) * pitch;
      for (s32 x = 0; x < columns; ++x, out += 4) {
        // Offsets in bytes. At a border that does not repeat, the border column counts twice.
        const s32 left = AtEdge(x - 1, columns, edges.repeatX) * 4;
        const s32 right = AtEdge(x + 1, columns, edges.repeatX) * 4;
        for (s32 c = 0; c < 3; ++c) {
          s32 sum = 0;
          for (const u8* line : lines) sum += line[left + c] + line[4 * x + c] + line[right + c];
          const f32 own = lines[1][4 * x + c];
          // An own value of 180 among eight of 90 gives a sum of 900 and a mean of 100; an amount
          // of 0.5 makes it 80 * 0.5 + 180 = 220.
          const f32 value = (own - static_cast<f32>(sum) * kNinth) * amount + own;
          // Clamping comes before rounding: 255.5 still truncates to 255.
          out[c] = static_cast<u8>(std::clamp(value, 0.0f, 255.0f) + 0.5f);
        }
      }
    }
  });
}

}  // namespace ochre::gfx
