/*
 * Checks super_xbr_2x against a slow second implementation, and unsharp_rgba against sums worked
 * by hand. Random RGBA images go through the function and through SlowDouble, which fills a
 * doubled image in two passes that share one sampler, SlowCenter, and the bytes are then compared.
 * SlowImage wraps its coordinates, so it can only judge images that repeat on both axes. The other
 * edge modes are held to rules that need no reference: a flat image stays flat, and the old texels
 * survive at even positions.
 */
#include "ochre/upscale/super_xbr.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <vector>

namespace {

using namespace ochre::gfx;

std::vector<u8> RandomImage(u32 width, u32 height, u32 seed) {
  std::mt19937 random(seed);
  std::vector<u8> image(u64{width} * height * 4);
  for (u8& byte : image) byte = static_cast<u8>(random());
  return image;
}

std::vector<u8> Double(const std::vector<u8>& source, u32 width, u32 height, EdgeModes edges) {
  std::vector<u8> result(source.size() * 4);
  super_xbr_2x(source.data(), width, height, edges, result.data());
  return result;
}

// ---- The filter once more, texel by texel, for images that repeat

using Texel = std::array<f64, 4>;

class SlowImage {
 public:
  SlowImage(s32 width, s32 height) : width_(width), texels_(width * height), height_(height) {}
  // The remainder is taken twice because % keeps the sign of a negative coordinate. With a width
  // of 8, x = -1 gives -1, then 7, so the texel left of the first is the last one of the row.
  Texel& At(s32 x, s32 y) {
    return texels_[static_cast<size_t>((y % height_ + height_) % height_ * width_ +
                                       (x % width_ + width_) % width_)];
  }

 private:
  s32 width_;
  std::vector<Texel> texels_;
  s32 height_;
};

// The cells 0 to 15 form a 4 by 4 block, with k / 4 along one axis and k % 4 along the other. The
// new texel lies amid cells 5, 6, 9 and 10, and is taken along one of the two diagonals.
template <class CellAt>
Texel SlowCenter(CellAt cell) {
  // Brightness counts fully and alpha by half: opaque black against opaque white gives 1, and two
  // texels that differ only in alpha, by 1, give 0.5.
  const auto difference = [&](s32 a, s32 b) {
    const auto luma = [&](s32 k) {
      return 0.2126 * cell(k)[0] + 0.7152 * cell(k)[1] + 0.0722 * cell(k)[2];
    };
    return std::abs(luma(a) - luma(b)) + 0.5 * std::abs(cell(a)[3] - cell(b)[3]);
  };
  const auto change = [&](const std::array<std::array<s32, 3>, 15>& terms) {
    f64 sum = 0;
    for (const auto& [weight, a, b] : terms) sum += weight * difference(a, b);
    return sum;
  };
  // Measures change in the direction of the diagonal 3, 6, 9, 12, where neighbours are 3 apart.
  // The middle pair weighs most, and pairs two steps apart are subtracted. Two of the 15 places
  // stay zero and add nothing.
  const f64 falling = change({{{2, 2, 5},
                               {2, 5, 8},
                               {2, 7, 10},
                               {2, 10, 13},
                               {1, 3, 6},
                               {1, 9, 12},
                               {-1, 3, 9},
                               {-1, 6, 12},
                               {4, 6, 9},
                               {-1, 2, 8},
                               {-1, 7, 13},
                               {1, 1, 4},
                               {1, 11, 14}}});
  // The same pattern mirrored, in the direction of 0, 5, 10, 15, where neighbours are 5 apart.
  const f64 rising = change({{{2, 1, 6},
                              {2, 6, 11},
                              {2, 4, 9},
                              {2, 9, 14},
                              {1, 0, 5},
                              {1, 10, 15},
                              {-1, 0, 10},
                              {-1, 5, 15},
                              {4, 5, 10},
                              {-1, 4, 14},
                              {-1, 1, 11},
                              {1, 2, 7},
                              {1, 8, 13}}});
  // The diagonal with less change wins, as it runs along an edge and not across it. A tie goes to
  // 0, 5, 10, 15.
  const std::array<s32, 4> line =
      rising > falling ? std::array{3, 6, 9, 12} : std::array{0, 5, 10, 15};
  Texel result;
  for (size_t c = 0; c < 4; ++c) {
    // The four weights add up to 1, so a flat area keeps its value. The outer ones are negative
    // and can overshoot: inner cells of 1 and outer cells of 0 give 1.259, which the clamp brings
    // back to the range of the four middle cells.
    const auto [low, high] = std::minmax({cell(5)[c], cell(6)[c], cell(9)[c], cell(10)[c]});
    const f64 value = 0.629633 * (cell(line[1])[c] + cell(line[2])[c]) -
                      0.129633 * (cell(line[0])[c] + cell(line[3])[c]);
    result[c] = std::clamp(value, low, high);
  }
  return result;
}

SlowImage SlowDouble(const std::vector<u8>& bytes, s32 width, s32 height) {
  SlowImage source(width, height), result(2 * width, 2 * height);
  for (s32 y = 0; y < height; ++y) {
    for (s32 x = 0; x < width; ++x) {
      for (size_t c = 0; c < 4; ++c)
        source.At(x, y)[c] = bytes[static_cast<size_t>(y * width + x) * 4 + c] / 255.0;
    }
  }
  // The first pass puts old texels at even positions and fills the odd ones from the source, where
  // cells 5, 6, 9 and 10 are the four old texels around the new one.
  for (s32 y = 0; y < height; ++y) {
    for (s32 x = 0; x < width; ++x) {
      result.At(2 * x, 2 * y) = source.At(x, y);
      result.At(2 * x + 1, 2 * y + 1) =
          SlowCenter([&](s32 k) -> Texel& { return source.At(x + k / 4 - 1, y + k % 4 - 1); });
    }
  }
  // What remains has an odd x + y. The block is turned by 45 degrees, so cells 5, 6, 9 and 10 are
  // the direct neighbours. The sixteen cells have an even x + y and were written by the first
  // pass, which must therefore be complete.
  for (s32 y = 0; y < 2 * height; ++y) {
    for (s32 x = 1 - y % 2; x < 2 * width; x += 2) {
      result.At(x, y) = SlowCenter(
          [&](s32 k) -> Texel& { return result.At(x + k / 4 + k % 4 - 3, y + k / 4 - k % 4); });
    }
  }
  return result;
}

TEST(SuperXbr, FollowsTheEdgesThatItFinds) {
  constexpr struct { u32 width, height; } kSizes[] = {{8, 8}, {13, 9}, {160, 120}};
  for (const auto& [width, height] : kSizes) {
    const std::vector<u8> source = RandomImage(width, height, width);
    const std::vector<u8> result = Double(source, width, height, {true, true});
    SlowImage expected = SlowDouble(source, static_cast<s32>(width), static_cast<s32>(height));
    // The allowance is a whole division: none of the 1024 bytes may differ for 8 by 8, and 30 of
    // the 307200 for 160 by 120.
    u32 different = 0;
    for (u32 i = 0; i < result.size(); ++i) {
      const u32 texel = i / 4;
      const f64 value = 255 * expected.At(static_cast<s32>(texel % (2 * width)),
                                          static_cast<s32>(texel / (2 * width)))[i % 4];
      // Rounding to a byte costs up to 0.5, and the rest is room for the arithmetic.
      different += std::abs(value - result[i]) > 0.51;
    }
    // Where both diagonals change equally, rounding may choose the other one.
    EXPECT_LE(different, result.size() / 10000) << width;
  }
}

TEST(SuperXbr, InventsNothingAtTheBorders) {
  // Clamped samples must find texels that exist: a hole would show as a dark seam.
  for (const EdgeModes edges : {EdgeModes{false, false}, {true, false}, {false, true}}) {
    // At sizes 1 and 2 the 4 by 4 block is larger than the image, so samples fall outside on both
    // sides at once.
    for (const u32 size : {1u, 2u, 9u}) {
      const std::vector<u8> flat(u64{size} * size * 4, 200);
      EXPECT_EQ(Double(flat, size, size, edges), std::vector<u8>(flat.size() * 4, 200)) << size;
      const std::vector<u8> source = RandomImage(size, size, size);
      const std::vector<u8> result = Double(source, size, size, edges);
      for (u32 i = 0; i < source.size(); ++i) {
        const u32 x = i / 4 % size, y = i / 4 / size;
        ASSERT_EQ(result[(2 * y * 2 * size + 2 * x) * 4 + i % 4], source[i]) << "an old texel";
      }
    }
  }
}

TEST(Unsharp, LiftsWhatDiffersFromItsSurroundings) {
  // The byte offset of red in the centre texel: (2 * 5 + 2) * 4 = 48.
  constexpr u32 kSize = 5, kMiddle = (2 * kSize + 2) * 4;
  std::vector<u8> image(kSize * kSize * 4, 90);
  unsharp_rgba(image.data(), kSize, kSize, {}, 1);
  EXPECT_EQ(image, std::vector<u8>(image.size(), 90));
  image[kMiddle] = 180;
  image[kMiddle + 3] = 180;
  unsharp_rgba(image.data(), kSize, kSize, {}, 0.5f);
  // The 100 is the mean of nine texels, (8 * 90 + 180) / 9. The neighbour has the same mean, and
  // so becomes darker.
  EXPECT_EQ(image[kMiddle], 220);  // 180 + (180 - 100) / 2
  EXPECT_EQ(image[kMiddle + 3], 180) << "alpha";
  EXPECT_EQ(image[kMiddle + 4], 85);  // 90 + (90 - 100) / 2
}

}  // namespace
