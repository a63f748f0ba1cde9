// Images whose headers lie. Every number in them is replaced by the worst ones, one at a time.
#include <gtest/gtest.h>

#include "sample/tool/big_endian_bytes.h"
#include "sample/tool/disc_image.h"
#include "tests/vod/disc_images.h"
#include "tests/vod/image_fuzz.h"

namespace {

using disc_images::Bytes;

// Describes each image once, then puts one bad number after another over its headers and lets the
// reader try the result. TryImage takes a DiscError as a proper refusal, so only another
// exception, or a crash, fails the test.
TEST(HostileImages, NoNumberDoesHarm) {
  const DiscFile files[] = {{"a", {1, 2, 3}}};
  const Bytes plain = BuildDiscImage(files), hashed = disc_images::Pressed(plain, false);
  struct Form {
    const char* name;
    Bytes image;
    u64 begin, end;  // of its headers
  };
  const Form forms[] = {
      {"partition table", plain, 0x40000, 0x40028},
      {"partition", plain, disc_images::kPartition + 0x2A0, disc_images::kPartition + 0x2C0},
      {"hashed partition", hashed, disc_images::kPartition + 0x2A0,
       disc_images::kPartition + 0x2C0},
      {"WBFS", disc_images::Wbfs(plain), 0, 16},
      {"CISO", disc_images::Ciso(plain), 4, 24},
      {"WIA", disc_images::Wia(plain, &hashed, {}), 4, 0x48 + 0xDC + 0x30 + 0x18},
      {"RVZ", disc_images::Wia(plain, &hashed, {.rvz = true, .chunkSize = 0x20000, .packed = true}),
       4, 0x48 + 0xDC + 0x30 + 0x18},
  };
  int tried = 0;
  for (const Form& form : forms) {
    SCOPED_TRACE(form.name);
    const Bytes whole = DescribeImage(form.image);
    for (u64 place = form.begin; place < form.end; place += 4) {
      // Among them are 0, a cluster's size, and the largest numbers before a sign bit or before a
      // shift by two overflows 32 bits.
      for (const u32 value :
           {0u, 1u, 0x00008000u, 0x3FFFFFFFu, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu}) {
        BigEndianBytes piece;  // a later piece of the description covers the first one
        // Each try starts from the whole description again, so only one number is wrong at a time.
        piece.PutAt(0, whole);
        piece.Put<u32>(static_cast<u32>(place));
        piece.Put<u16>(4);
        piece.Put<u32>(value);
        EXPECT_NO_THROW(TryImage(piece.Bytes())) << std::hex << place << " = " << value;
        ++tried;
      }
    }
  }
  // The ranges above have 215 places, which makes 1505 tries. This fails if they shrink to almost
  // nothing.
  EXPECT_GT(tried, 1000);
}

}  // namespace
