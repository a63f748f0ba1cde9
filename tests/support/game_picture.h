// Looks at what a program showed: the picture that OXBARROW_GPU_CAPTURE_PATH names.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>

#include "platform/types.h"
#include "tests/support/temporary_folder.h"

struct Colour {
  int red, green, blue;
};

// A BMP file kept as raw bytes, its pixels taken as 24 bits each. The other methods index without
// checks, so IsSound has to hold before they are called.
class Picture {
 public:
  explicit Picture(const std::filesystem::path& file) : bytes_(ReadFile(file)) {}
  bool IsSound() const {
    // The 54 bytes of the two headers are checked first, since the second half already reads the
    // fields at 10, 18 and 22.
    return bytes_.size() >= 54 && bytes_.size() >= Number(10) + Row() * Height();
  }
  u32 Width() const { return Number(18); }
  u32 Height() const { return Number(22); }

  // The mean of a rectangle.
  Colour Mean(u32 left, u32 top, u32 width, u32 height) const {
    f64 blue = 0, green = 0, red = 0;
    for (u32 y = top; y < top + height; ++y) {
      // Rows are stored from the bottom up: in a picture of 480 rows, y = 0 is stored row 479.
      const char* point = &bytes_[Number(10) + (Height() - 1 - y) * Row() + left * 3];
      for (u32 x = 0; x < width; ++x, point += 3) {
        // A plain char may be signed, and 200 would then count as -56.
        blue += static_cast<u8>(point[0]);
        green += static_cast<u8>(point[1]);
        red += static_cast<u8>(point[2]);
      }
    }
    const f64 points = width * height;
    return {static_cast<int>(red / points), static_cast<int>(green / points),
            static_cast<int>(blue / points)};
  }

 private:
  u32 Number(size_t at) const {
    // Copied because these offsets aren't multiples of four. The file is little-endian, as the
    // host has to be.
    u32 number;
    std::memcpy(&number, &bytes_[at], sizeof number);
    return number;
  }
  // Rows are padded to a multiple of four bytes: 939 pixels take 2817 bytes and fill 2820.
  size_t Row() const { return (Width() * 3 + 3) & ~3u; }
  std::string bytes_;
};

// The mean colour that a rectangle should have.
struct Probe {
  const char* what;
  u32 left, top, width, height;
  Colour colour;
};

inline void ExpectColours(const Picture& picture, std::span<const Probe> probes) {
  // The probes' rectangles are in pixels of a 939 by 480 picture, so another size ends the check
  // here.
  ASSERT_TRUE(picture.IsSound());
  ASSERT_EQ(picture.Width(), 939u);
  ASSERT_EQ(picture.Height(), 480u);
  for (const Probe& probe : probes) {
    const Colour is = picture.Mean(probe.left, probe.top, probe.width, probe.height),
                 was = probe.colour;
    const int difference = std::max(
        {std::abs(is.red - was.red), std::abs(is.green - was.green), std::abs(is.blue - was.blue)});
    EXPECT_LE(difference, 12) << probe.what << " is {" << is.red << ", " << is.green << ", "
                              << is.blue << "}";
  }
}
