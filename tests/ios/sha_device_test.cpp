/*
 * Sends SHA-1 requests to /dev/sha through the guest's registers and reads context and digest back
 * from guest memory. Code 0 starts a message, code 1 adds to it and code 2 ends it, with the state
 * kept per descriptor.
 */
#include "small_console.h"

namespace {

class ShaDeviceTest : public SmallConsole {
 protected:
  static constexpr u32 kContext = kOutput, kDigest = kOutput + 0x40;
  s32 Hash(u32 fd, u32 code, std::string_view data, u32 contextSize = 28) {
    PutText(kInput, data);
    const u32 size = static_cast<u32>(data.size());
    return Request(kIoctlv, fd,
                   {code, 1, 2, Vectors({{kInput, size}, {kContext, contextSize}, {kDigest, 20}})});
  }
};

TEST_F(ShaDeviceTest, HashesPieceByPiece) {
  constexpr u64 kAbc = 0xA9993E364706816A, kNothing = 0xDA39A3EE5E6B4B0D;
  const u32 fd = Open("/dev/sha"), other = Open("/dev/sha");
  EXPECT_EQ(Hash(fd, 1, "lost"), 0);
  EXPECT_EQ(Hash(fd, 0, ""), 0);
  EXPECT_EQ(Memory::Read64(kDigest), kNothing);
  EXPECT_EQ(Hash(fd, 1, "a"), 0);
  EXPECT_EQ(Hash(other, 1, "x"), 0);

  // Clearing the digest shows that refused requests write nothing. None of them may add its "y"
  // either, or the "bc" below wouldn't complete "abc".
  Memory::Write64(kDigest, 0);
  EXPECT_EQ(Hash(fd, 1, "y", 24), -101);
  EXPECT_EQ(Hash(fd, 3, "y"), -101);
  EXPECT_EQ(Request(kIoctlv, fd, {1, 2, 1, Vectors({{kInput, 1}, {kContext, 28}, {kDigest, 20}})}),
            -101);
  EXPECT_EQ(Memory::Read64(kDigest), 0u);

  EXPECT_EQ(Hash(fd, 1, "bc"), 0);
  EXPECT_EQ(Memory::Read64(kDigest), kAbc);
  // Three bytes don't fill a 64-byte block, so the fifth state word still has SHA-1's initial
  // value. The length behind it counts bits: 3 * 8 = 24.
  EXPECT_EQ(Memory::Read32(kContext + 16), 0xC3D2E1F0u);
  EXPECT_EQ(Memory::Read64(kContext + 20), 24u);
  EXPECT_EQ(Hash(fd, 2, ""), 0);
  EXPECT_EQ(Memory::Read64(kDigest), kAbc);
  EXPECT_EQ(Hash(fd, 1, "abc"), 0);  // a new message
  EXPECT_EQ(Memory::Read64(kDigest), kAbc);
  EXPECT_EQ(Request(kIoctl, fd, {0, 0, 0, 0, 0}), -101);
  EXPECT_EQ(Request(kClose, fd, {}), 0);
}

}  // namespace
