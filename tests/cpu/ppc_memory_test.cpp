// Instruction helpers that reach guest memory and the clock.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <thread>

#include "cpu/time_base.h"
#include "guest_memory.h"
#include "ppc_helpers.h"

namespace {

constexpr u32 kBuffer = 0x80100000;

class PpcMemory : public testing::Test {
 protected:
  static void SetUpTestSuite() { Memory::Init(Memory::Config::WiiDefaults()); }
  void SetUp() override {
    // Byte i holds i + 1, so a loaded value shows which addresses it came from. Refilling before
    // each test undoes the stores of the last one.
    for (u32 i = 0; i < 64; ++i) Memory::Write8(kBuffer + i, static_cast<u8>(i + 1));
  }

  CpuContext context{};
  CpuContextScope scope{&context};
};

TEST_F(PpcMemory, LoadsStringsAcrossTheLastRegister) {
  // Ten bytes fill r31's neighbours in a circle: four in r30, four in r31 and two in r0, whose
  // rest is zeroed. r1 must stay untouched.
  PPC_Lswi(30, kBuffer, 10);
  EXPECT_EQ(context.gpr[30], 0x01020304u);
  EXPECT_EQ(context.gpr[31], 0x05060708u);
  EXPECT_EQ(context.gpr[0], 0x090A0000u) << "left-justified";
  EXPECT_EQ(context.gpr[1], 0u);

  PPC_Lswi(4, kBuffer, 0);
  EXPECT_EQ(context.gpr[11], 0x1D1E1F20u) << "0 means 32";
  EXPECT_EQ(context.gpr[12], 0u);

  // Only the low seven bits of XER are the byte count, and they are 0 here.
  context.xer = 0xFFFFFF80;
  context.gpr[20] = 7;
  PPC_Lswx(20, kBuffer);
  EXPECT_EQ(context.gpr[20], 7u) << "a count of 0 in XER loads nothing";
}

TEST_F(PpcMemory, StoresStrings) {
  context.gpr[31] = 0xAABBCCDD;
  context.gpr[0] = 0xEEFF0011;
  // Six bytes: all of r31, then the upper two of r0. The old 07 and 08 remain behind them.
  context.xer = 6;
  PPC_Stswx(31, kBuffer);
  EXPECT_EQ(Memory::Read64(kBuffer), 0xAABBCCDDEEFF0708u);
}

TEST_F(PpcMemory, ReservationIsExactAndSpentByAnyAttempt) {
  context.xer = kXerSummaryOverflow;
  EXPECT_EQ(PPC_Lwarx(kBuffer), 0x01020304u);
  EXPECT_EQ(PPC_Stwcx(kBuffer + 4, 9), 0u);
  EXPECT_EQ(context.cr >> 28, 1u);
  // The right address fails too, because the attempt at the wrong one has already used up the
  // reservation.
  EXPECT_EQ(PPC_Stwcx(kBuffer, 9), 0u);
  EXPECT_EQ(Memory::Read32(kBuffer), 0x01020304u);
  PPC_Lwarx(kBuffer);
  EXPECT_EQ(PPC_Stwcx(kBuffer, 9), 1u);
  // Equal, 2, reports the successful store, and the copied SO adds 1. After a failure SO stands
  // alone.
  EXPECT_EQ(context.cr >> 28, 3u);
  EXPECT_EQ(Memory::Read32(kBuffer), 9u);
}

TEST_F(PpcMemory, ReversedAndPartialStores) {
  EXPECT_EQ(PPC_LoadWordByteReverse(kBuffer), 0x04030201u);
  EXPECT_EQ(PPC_LoadHalfwordByteReverse(kBuffer), 0x0201u);
  PPC_StoreWordByteReverse(kBuffer, 0x11223344);
  PPC_StoreHalfwordByteReverse(kBuffer + 4, 0xFFFF5566);
  EXPECT_EQ(Memory::Read64(kBuffer), 0x4433221166550708u);
  PPC_Stfiwx(kBuffer, std::bit_cast<f64>(u64{0x1111111122222222}));
  EXPECT_EQ(Memory::Read64(kBuffer), 0x2222222266550708u);

  // The 32 bytes start at the given address, which isn't rounded down to a multiple of 32: byte 7
  // before them and byte 40 after them keep their values.
  EXPECT_EQ(memset_zero_32(kBuffer + 8), 0u);
  EXPECT_EQ(Memory::Read8(kBuffer + 7), 8u);
  EXPECT_EQ(Memory::Read64(kBuffer + 8) | Memory::Read64(kBuffer + 32), 0u);
  EXPECT_EQ(Memory::Read8(kBuffer + 40), 41u);
  EXPECT_THROW(memset_zero_32(0x70000000), Memory::AccessViolation);
}

TEST(TimeBase, RunsAt60MHzFromLocalTime) {
  EXPECT_EQ(TimeBaseTicks(1'000'000'000), kTimeBaseTicksPerSecond);
  // 4000 ns are 243 ticks. The remaining 17 ns come to 1.03 ticks, and the fraction is dropped.
  EXPECT_EQ(TimeBaseTicks(4000 * 7 + 17), 243u * 7 + 1);
  // A century: the plain product would overflow.
  EXPECT_EQ(TimeBaseTicks(3'155'760'000'000'000'000), 3'155'760'000u * kTimeBaseTicksPerSecond);

  struct Date {
    int year, month, day, hour;
    u64 seconds;
  };
  // 2000 is a leap year, so March 1 follows 31 + 29 = 60 days. A date before 2000 gives 0 instead
  // of wrapping around.
  for (const Date& d : {Date{2000, 1, 1, 0, 0}, Date{2000, 3, 1, 1, 60 * 86400 + 3600},
                        Date{2001, 1, 1, 0, 366 * 86400}, Date{1999, 12, 31, 23, 0}}) {
    std::tm local{};
    local.tm_year = d.year - 1900;
    local.tm_mon = d.month - 1;
    local.tm_mday = d.day;
    local.tm_hour = d.hour;
    EXPECT_EQ(LocalSecondsSince2000(local), d.seconds) << d.year;
  }

  const u32 before = PPC_Mftb();
  std::this_thread::sleep_for(std::chrono::milliseconds(2));
  // 2 ms at 60.75 MHz. Unsigned subtraction stays right if the lower half wraps between the
  // readings.
  EXPECT_GE(PPC_Mftb() - before, 121'500u);
  const std::time_t now = std::time(nullptr);
  const u64 ticks = (u64{PPC_Mftbu()} << 32) | PPC_Mftb();
  EXPECT_NEAR(static_cast<f64>(ticks / kTimeBaseTicksPerSecond),
              static_cast<f64>(LocalSecondsSince2000(*std::localtime(&now))), 2);
}

}  // namespace
