// Instruction helpers that reach guest memory, special registers and the clock.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <thread>

#include "cpu/time_base.h"
#include "embedded_image.h"
#include "guest_memory.h"
#include "ppc_helpers.h"

namespace {

constexpr u32 kBuffer = 0x80100000;

class PpcMemory : public testing::Test {
 protected:
  static void SetUpTestSuite() { Memory::Init(Memory::Config::WiiDefaults()); }
  void SetUp() override {
    for (u32 i = 0; i < 64; ++i) Memory::Write8(kBuffer + i, static_cast<u8>(i + 1));
  }

  CpuContext context{};
  CpuContextScope scope{&context};
};

TEST_F(PpcMemory, LoadsStringsAcrossTheLastRegister) {
  PPC_Lswi(30, kBuffer, 10);
  EXPECT_EQ(context.gpr[30], 0x01020304u);
  EXPECT_EQ(context.gpr[31], 0x05060708u);
  EXPECT_EQ(context.gpr[0], 0x090A0000u) << "left-justified";
  EXPECT_EQ(context.gpr[1], 0u);

  PPC_Lswi(4, kBuffer, 0);
  EXPECT_EQ(context.gpr[11], 0x1D1E1F20u) << "0 means 32";
  EXPECT_EQ(context.gpr[12], 0u);

  context.xer = 0xFFFFFF80;
  context.gpr[20] = 7;
  PPC_Lswx(20, kBuffer);
  EXPECT_EQ(context.gpr[20], 7u) << "a count of 0 in XER loads nothing";
}

TEST_F(PpcMemory, StoresStrings) {
  context.gpr[31] = 0xAABBCCDD;
  context.gpr[0] = 0xEEFF0011;
  context.xer = 6;
  PPC_Stswx(31, kBuffer);
  EXPECT_EQ(Memory::Read64(kBuffer), 0xAABBCCDDEEFF0708u);
}

TEST_F(PpcMemory, ReservationIsExactAndSpentByAnyAttempt) {
  context.xer = kXerSummaryOverflow;
  EXPECT_EQ(PPC_Lwarx(kBuffer), 0x01020304u);
  EXPECT_EQ(PPC_Stwcx(kBuffer + 4, 9), 0u);
  EXPECT_EQ(context.cr >> 28, 1u);
  EXPECT_EQ(PPC_Stwcx(kBuffer, 9), 0u);
  EXPECT_EQ(Memory::Read32(kBuffer), 0x01020304u);
  PPC_Lwarx(kBuffer);
  EXPECT_EQ(PPC_Stwcx(kBuffer, 9), 1u);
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

  EXPECT_EQ(memset_zero_32(kBuffer + 8), 0u);
  EXPECT_EQ(Memory::Read8(kBuffer + 7), 8u);
  EXPECT_EQ(Memory::Read64(kBuffer + 8) | Memory::Read64(kBuffer + 32), 0u);
  EXPECT_EQ(Memory::Read8(kBuffer + 40), 41u);
  EXPECT_THROW(memset_zero_32(0x70000000), Memory::AccessViolation);
}

TEST_F(PpcMemory, SpecialRegisters) {
  struct Held {
    u32 spr;
    const u32& field;
  };
  const Held held[] = {{1, context.xer},      {8, context.lr},     {9, context.ctr},
                       {26, context.srr0},    {27, context.srr1},  {912, context.gqr[0]},
                       {919, context.gqr[7]}, {920, context.hid2}, {1008, context.hid0},
                       {1009, context.hid1}};
  for (const Held& h : held) {
    PPC_WriteSpr(h.spr, 0x1000 + h.spr);
    EXPECT_EQ(h.field, 0x1000 + h.spr) << h.spr;
    EXPECT_EQ(PPC_ReadSpr(h.spr), 0x1000 + h.spr) << h.spr;
    const CpuContextScope none(nullptr);
    PPC_WriteSpr(h.spr, 5);
    EXPECT_EQ(PPC_ReadSpr(h.spr), 0u) << h.spr;
  }
  struct Access {
    u32 spr;
    int warnings;  // of two reads
  };
  for (const Access& a : {Access{287, 0}, Access{22, 0}, Access{1019, 1}, Access{3000, 2}}) {
    testing::internal::CaptureStderr();
    PPC_ReadSpr(a.spr);
    PPC_ReadSpr(a.spr);
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), a.warnings) << log;
  }
  EXPECT_EQ(PPC_ReadSpr(287), 0x00087200u);
  PPC_WriteSpr(1019, 5);
  EXPECT_EQ(PPC_ReadSpr(1019), 5u);
}

TEST_F(PpcMemory, LockedCacheTransfers) {
  constexpr u32 kEnabled = 0x10000000, kStart = 2, kLoad = 0x10;
  struct Refusal {
    u32 hid2, upper, lower;
    const char* reason;
  };
  const Refusal refusals[] = {
      {kEnabled, 0x00100000, 0x3020 | kStart, "Kelvane LC DMA exceeds 16 KiB locked cache"},
      {0, 0x00100000, 0x3000 | kStart, "Kelvane LC DMA requires enabled locked cache"},
      {kEnabled, 0x80100000, kStart, "Kelvane LC DMA memory range is not resident RAM"},
      {kEnabled, 0x0F000000, kStart, "Kelvane LC DMA memory range is not resident RAM"},
  };
  for (const Refusal& r : refusals) {
    context.hid2 = r.hid2;
    PPC_WriteSpr(922, r.upper);
    try {
      PPC_WriteSpr(923, r.lower);
      ADD_FAILURE() << r.reason;
    } catch (const std::runtime_error& error) {
      EXPECT_STREQ(error.what(), r.reason);
    }
  }

  context.hid2 = kEnabled;
  constexpr u32 kPhysical = kBuffer - 0x80000000;
  PPC_WriteSpr(922, kPhysical);
  PPC_WriteSpr(923, 0x3FE0 | (1 << 2) | kLoad);
  EXPECT_EQ(Memory::Read32(0xE0003FE0), 0u) << "nothing happens without the trigger";
  PPC_WriteSpr(923, 0x3FE0 | (1 << 2) | kLoad | kStart);
  EXPECT_EQ(PPC_ReadSpr(923), 0x3FE0u | (1 << 2) | kLoad);
  EXPECT_EQ(std::memcmp(Memory::GetPointer(0xE0003FE0, 32), Memory::GetPointer(kBuffer, 32), 32),
            0);

  PPC_WriteSpr(922, (kPhysical + 0x1000) | 1);  // four lines more
  PPC_WriteSpr(923, 0x3F40 | (2 << 2) | kStart);
  EXPECT_EQ(Memory::Read32(kBuffer + 0x1000 + 0xA0), 0x01020304u);
  EXPECT_EQ(Memory::Read32(kBuffer + 0x1000 + 0xC0), 0u);
}

TEST(TimeBase, RunsAt60MHzFromLocalTime) {
  EXPECT_EQ(TimeBaseTicks(1'000'000'000), kTimeBaseTicksPerSecond);
  EXPECT_EQ(TimeBaseTicks(4000 * 7 + 17), 243u * 7 + 1);
  // A century: the plain product would overflow.
  EXPECT_EQ(TimeBaseTicks(3'155'760'000'000'000'000), 3'155'760'000u * kTimeBaseTicksPerSecond);

  struct Date {
    int year, month, day, hour;
    u64 seconds;
  };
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
  EXPECT_GE(PPC_Mftb() - before, 121'500u);
  const std::time_t now = std::time(nullptr);
  const u64 ticks = (u64{PPC_Mftbu()} << 32) | PPC_Mftb();
  EXPECT_NEAR(static_cast<f64>(ticks / kTimeBaseTicksPerSecond),
              static_cast<f64>(LocalSecondsSince2000(*std::localtime(&now))), 2);
}

TEST_F(PpcMemory, EmbeddedSectionsAreCopiedOnce) {
  const u8 bytes[4] = {1, 2, 3, 4};
  const EmbeddedSection sections[] = {{"_init", kBuffer, bytes, 4}, {"lost", 0x70000000, bytes, 4}};
  EXPECT_FALSE(EmbeddedSectionsLoaded());
  testing::internal::CaptureStdout();
  LoadEmbeddedSections(sections, 2);
  Memory::Write32(kBuffer, 0x55);
  LoadEmbeddedSections(sections, 2);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "[runtime] Initializing embedded data sections...\n"
            "[runtime]   Loaded _init (4 bytes) @ 0x80100000\n");
  EXPECT_EQ(Memory::Read32(kBuffer), 0x55u);
  EXPECT_TRUE(EmbeddedSectionsLoaded());
}

}  // namespace
