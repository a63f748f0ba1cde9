// Requests that no game would make, to every device: each ends in an answer, and nothing is written
// outside the buffers that it names. Runs a second or two; FUZZ_SECONDS makes it longer, FUZZ_SEED
// repeats a run.
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>

#include <chrono>
#include <random>

#include "ios/ipc_registers.h"
#include "overlay/emulator_device.h"
#include "tests/network/network_console.h"

namespace {

constexpr u32 kArena = 0x80200000;  // what requests may name
constexpr u32 kArenaSize = 0x1000;
constexpr u32 kFences[] = {kArena - 0x1000, kArena + kArenaSize};  // and what they may not
constexpr u32 kFenceSize = 0x1000;
constexpr u32 kUntouched = 0xFE7CEFE7;

constexpr const char* kDevices[] = {
    "/dev/fs",
    "/dev/es",
    "/dev/sha",
    "/dev/dolphin",
    "/dev/usb/oh1/57e/305",
    "/dev/net/kd/request",
    "/dev/net/kd/time",
    "/dev/net/ncd/manage",
    "/dev/net/ip/top",
    "/dev/net/ssl",
};

u64 Setting(const char* name, u64 otherwise) {
  const char* const value = getenv(name);
  return value ? strtoull(value, nullptr, 10) : otherwise;
}

// A network with nobody in it but this process: random requests must not reach anybody.
bool LeaveTheNetwork() {
  if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
  const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
  ifreq loopback{};
  std::string("lo").copy(loopback.ifr_name, IFNAMSIZ - 1);
  loopback.ifr_flags = IFF_UP;
  const bool up = ioctl(socket, SIOCSIFFLAGS, &loopback) == 0;
  close(socket);
  return up;
}

class AnyRequest : public NetworkConsole {
 protected:
  u32 Upto(u32 limit) { return static_cast<u32>(random_()) % limit; }
  template <typename List>
  auto OneOf(const List& list) {
    return std::data(list)[Upto(static_cast<u32>(std::size(list)))];
  }

  u32 Number() {
    constexpr u32 kEdges[] = {0,      1,      2,          4,          8,          0x7FFFFFFF,
                              0xFFFF, 0x1009, 0x80000000, 0xFFFFFFFE, 0xFFFFFFFF, 0x7F000001};
    return Upto(3) == 0 ? OneOf(kEdges) : Upto(33);
  }
  // In the arena, or where no buffer can be.
  Buffer AnyBuffer() {
    constexpr Buffer kBad[] = {{0, 0},           {0, 8},           {0x97FFFFFC, 64},
                               {0xCD000000, 16}, {0xFFFFFFF0, 32}, {0x98000000, 0xFFFFFFFF}};
    if (Upto(12) == 0) return OneOf(kBad);
    constexpr u32 kSizes[] = {0, 1, 2, 4, 8, 12, 16, 20, 24, 30, 60, 64, 76, 384, 1024};
    const u32 size = OneOf(kSizes);
    return {kArena + Upto(kArenaSize - size), size};
  }

  void FillArena() {
    for (u32 at = 0; at < kArenaSize; at += 4) Memory::Write32(kArena + at, Number());
    if (Upto(8) == 0) PutText(kArena + Upto(64), OneOf(kDevices));
  }

  // False: the request ends the game, as an unknown one should.
  bool Ask(u32 fd) {
    FillArena();
    const Buffer input = AnyBuffer(), output = AnyBuffer();
    try {
      if (Upto(3) == 0) {
        Request(kIoctl, fd, {Upto(33), input.address, input.length, output.address, output.length});
        return true;
      }
      const u32 count = Upto(8), inputs = Upto(count + 1);
      const u32 array = Upto(4) == 0 ? kArena + Upto(64) : kArena;  // may overlap its buffers
      for (u32 i = 0; i < 33; ++i) {                                // the count may lie
        const Buffer buffer = AnyBuffer();
        PutWords(array + i * 8, {buffer.address, buffer.length});
      }
      Submit(kPacket, kIoctlv, fd,
             {Upto(50), Upto(50) == 0 ? Number() : inputs, count - inputs, array});
      // A read of the Bluetooth module may stay open: closing it takes it back.
      if (KelvaneIpcWorkInFlight()) TakeReply(kPacket, kIoctlv);
      return true;
    } catch (const Memory::AccessViolation& violation) {
      EXPECT_EQ(violation.address, kControl) << violation.what();
      return false;
    }
  }

  static bool FencesStand() {
    for (const u32 fence : kFences) {
      for (u32 at = 0; at < kFenceSize; at += 4) {
        if (Memory::Read32(fence + at) != kUntouched) return false;
      }
    }
    return true;
  }

  std::mt19937 random_;
};

TEST_F(AnyRequest, EndsInAnAnswer) {
  if (!LeaveTheNetwork()) GTEST_SKIP() << "this system gives no process a network of its own";
  AttachIosDevice(EmulatorDevice());
  const u64 seed = Setting("FUZZ_SEED", std::random_device()());
  random_.seed(static_cast<u32>(seed));
  SCOPED_TRACE("FUZZ_SEED=" + std::to_string(seed));
  for (const u32 fence : kFences) {
    for (u32 at = 0; at < kFenceSize; at += 4) Memory::Write32(fence + at, kUntouched);
  }

  const auto end =
      std::chrono::steady_clock::now() + std::chrono::seconds(Setting("FUZZ_SECONDS", 2));
  u64 requests = 0;
  std::string log;
  while (std::chrono::steady_clock::now() < end && !HasFailure()) {
    testing::internal::CaptureStderr();
    const u32 fd = static_cast<u32>(Open(OneOf(kDevices)));
    for (u32 i = 0; i < 50 && !HasFailure(); ++i, ++requests) {
      Ask(fd);
      EXPECT_TRUE(FencesStand());
    }
    Request(kClose, fd, {});
    log = testing::internal::GetCapturedStderr();
  }
  if (HasFailure()) std::fprintf(stderr, "%s", log.c_str());
  std::printf("%llu requests, seed %llu\n", static_cast<unsigned long long>(requests),
              static_cast<unsigned long long>(seed));
}

}  // namespace
