// The network devices that only tell or set something, and how all of them are opened and asked.
#include <chrono>

#include "config/user_config.h"
#include "ios/console_settings.h"
#include "tests/network/network_console.h"

namespace {

class NetworkControl : public NetworkConsole {
 protected:
  s32 AskScalar(u32 fd, u32 code, u32 inputSize, u32 outputSize) {
    return Request(kIoctl, fd, {code, kInput, inputSize, kOutput, outputSize});
  }
  // The words of the answer, over memory that was full of ones.
  std::vector<u32> Answer(u32 fd, u32 code, u32 size) {
    // One word more than the answer is filled and read back, so a device that writes past the
    // given size changes the last ~0.
    for (u32 at = 0; at < size + 4; at += 4) Memory::Write32(kOutput + at, ~0u);
    EXPECT_EQ(AskScalar(fd, code, 0, size), 0);
    std::vector<u32> words;
    for (u32 at = 0; at < size + 4; at += 4) words.push_back(Memory::Read32(kOutput + at));
    return words;
  }
};

TEST_F(NetworkControl, ManagesTheConnection) {
  using Words = std::vector<u32>;
  constexpr u32 kOnes = ~0u;
  const u32 fd = static_cast<u32>(Open("/dev/net/kd/request"));
  EXPECT_EQ(Answer(fd, 4, 12), (Words{0, 1, 2, kOnes}));
  // A buffer too small for the whole answer gets just the leading 0: here with 8 bytes instead of
  // 12, and for code 15 with 12 instead of 16.
  EXPECT_EQ(Answer(fd, 4, 8), (Words{0, kOnes, kOnes}));
  EXPECT_EQ(Answer(fd, 6, 8), (Words{0, 0, kOnes}));
  EXPECT_EQ(Answer(fd, 15, 16), (Words{0, 1, 0x56524B52, 1, kOnes}));
  EXPECT_EQ(Answer(fd, 15, 12), (Words{0, kOnes, kOnes, kOnes}));
  const u32 socket = NewSocket();
  // Code 7 also closes the sockets of the game, so closing this one afterwards finds none and
  // gives -8.
  EXPECT_EQ(Answer(fd, 7, 4), (Words{0, kOnes}));
  EXPECT_EQ(Socket(3, {socket}), -8);
}

TEST_F(NetworkControl, KeepsTheGamesClock) {
  const u32 fd = static_cast<u32>(Open("/dev/net/kd/time"));
  const auto hostNow = [] {
    return static_cast<u64>(std::chrono::system_clock::now().time_since_epoch() /
                            std::chrono::seconds(1));
  };
  const auto read = [&](u32 code) {
    EXPECT_EQ(AskScalar(fd, code, 0, 12), 0);
    // The 64-bit time follows a leading word, hence the offset of 4 and the 12 bytes.
    return Memory::Read64(kOutput + 4);
  };
  Memory::Write64(kInput, hostNow() + 3600);
  EXPECT_EQ(AskScalar(fd, 21, 8, 4), 0);
  EXPECT_NEAR(static_cast<f64>(read(20)), static_cast<f64>(hostNow() + 3600), 2);
  // Code 23 sets a difference: code 24 then gives the clock less these 1000 seconds, which is 3600
  // - 1000 = 2600 ahead of the host. The tolerance of 2 covers seconds that pass between the
  // calls.
  Memory::Write32(kInput, 1000);
  EXPECT_EQ(AskScalar(fd, 23, 4, 4), 0);
  EXPECT_NEAR(static_cast<f64>(read(24)), static_cast<f64>(hostNow() + 2600), 2);
  EXPECT_EQ(AskScalar(fd, 22, 0, 4), -9);
  // Puts the clock back to the host's time, so that the hour set above does not stay.
  Memory::Write64(kInput, hostNow());
  AskScalar(fd, 21, 8, 4);
}

TEST_F(NetworkControl, DescribesTheConsolesNetwork) {
  const u32 fd = static_cast<u32>(Open("/dev/net/ncd/manage"));
  const auto ask = [&](u32 code, std::initializer_list<Buffer> buffers) {
    EXPECT_EQ(Request(kIoctlv, fd, {code, 0, static_cast<u32>(buffers.size()), Vectors(buffers)}),
              0);
  };
  Memory::Write32(kOutput + 0x40, 7);
  ask(3, {{kOutput, 28}, {kOutput + 0x40, 8}});
  EXPECT_EQ(Text(kOutput, 28),
            std::string("\0\0\0\1\x02\x1E\x07\0\xA7\x03VRK Recompiled\0\0\0\0", 28));
  EXPECT_EQ(Memory::Read64(kOutput + 0x40), 0u);
  // 20 bytes have no room for the entry with the name: the first word falls from 1 to 0, and what
  // follows the first eight bytes is zero.
  ask(3, {{kOutput, 20}});
  EXPECT_EQ(Text(kOutput, 20), std::string("\0\0\0\0\x02\x1E\x07\0\0\0\0\0\0\0\0\0\0\0\0\0", 20));
  ask(7, {{kOutput, 8}});
  EXPECT_EQ(Memory::Read64(kOutput), 3u);
  ask(8, {{kOutput, 4}, {kOutput + 8, 6}});
  const auto& mac = RuntimeConsoleIdentity::Current().macAddress;
  EXPECT_EQ(Text(kOutput + 8, 6), std::string(mac.begin(), mac.end()));
}

TEST_F(NetworkControl, ChecksTheShapeOfRequests) {
  const u32 fd = static_cast<u32>(Open("/dev/net/ncd/manage"));
  // 20 + 13 = 33 vectors are too many. 0xFFFFFFFF + 2 wraps to 1 in 32 bits and must be refused
  // all the same.
  EXPECT_EQ(Request(kIoctlv, fd, {2, 20, 13, kPacket}), -28);
  EXPECT_EQ(Request(kIoctlv, fd, {2, 0xFFFFFFFF, 2, kPacket}), -28);
  // The array starts 8 bytes before the end of memory, which is room for one of its two vectors.
  // Address 0 is refused for one vector, but does not matter when there are none.
  EXPECT_EQ(Request(kIoctlv, fd, {2, 1, 1, 0x97FFFFF8}), -28);
  EXPECT_EQ(Request(kIoctlv, fd, {2, 1, 0, 0}), -28);
  EXPECT_EQ(Request(kIoctlv, fd, {2, 0, 0, 0}), 0);
  EXPECT_EQ(Request(kClose, fd, {}), 0);
  EXPECT_EQ(Open("/dev/net/ip/topp"), -106);
}

TEST_F(NetworkControl, StaysOffWhenThePlayerWantsIt) {
  // The fixture opened its own two devices before this. The six attempts below are all refused,
  // but the log tells it once: find and rfind meet at the same place. The request device still
  // opens.
  RuntimeConfigFile::Get().network_enabled.Set(false);
  testing::internal::CaptureStderr();
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Open("/dev/net/ip/top"), -106);
    EXPECT_EQ(Open("/dev/net/ssl"), -106);
  }
  EXPECT_GE(Open("/dev/net/kd/request"), 0);
  const std::string log = testing::internal::GetCapturedStderr();
  const std::string line =
      "[net] networking is disabled in Config.toml; online play is unavailable";
  EXPECT_NE(log.find(line), std::string::npos);
  EXPECT_EQ(log.find(line), log.rfind(line));
  // The configuration is shared by the whole process; without this, later tests would find the
  // network off.
  RuntimeConfigFile::Get().network_enabled.Set(true);
}

}  // namespace
