// What the game finds out about its console, and what it does to caches and interrupts.
#include <gtest/gtest.h>

#include "drifmoor/os/functions.h"
#include "interrupts/interrupts.h"
#include "tests/drifmoor/guest/program.h"
#include "tests/interrupts/console_registers.h"
#include "tests/interrupts/device_doubles.h"

namespace {

// Gives each test its own registers as the current ones and a fixed r13, from which the library's
// small data is addressed.
class DrifmoorServices : public ConsoleRegisters {
 protected:
  void SetUp() override {
    ConsoleRegisters::SetUp();
    // The record is global, so what an earlier test left in it would count here too.
    g_devices = {};
    registers_.gpr[13] = 0x806801C0;
  }
  CpuContext registers_{};
  const CpuContextScope scope_{&registers_};
};

TEST_F(DrifmoorServices, TellTheConsoleByItsMemory) {
  // 64 MiB, then 128 MiB below; the larger memory sets one more bit in the answer.
  Memory::Write32(0x80003118, 0x04000000);
  EXPECT_EQ(OS__GetConsoleType_8019f33c(), 0x12u);
  Memory::Write32(0x80003118, 0x08000000);
  EXPECT_EQ(OS__GetConsoleType_8019f33c(), 0x10000012u);
}

TEST_F(DrifmoorServices, RememberThePowerCallback) {
  EXPECT_EQ(Call(OSSetPowerCallback_801ab75c, {0}), 0u);
  EXPECT_EQ(Call(OSSetPowerCallback_801ab75c, {0x80401000}), 0u);
  // Each call returns the callback it replaces, so removing this one gives its address back.
  EXPECT_EQ(Call(OSSetPowerCallback_801ab75c, {0}), 0x80401000u);
  // Still set although the callback has been removed again.
  EXPECT_EQ(Memory::Read32(0x806801C0 - 0x62B8), 0x801ABC0Cu);
}

TEST_F(DrifmoorServices, ReadNothingButZerosFromTheExternalBus) {
  constexpr u32 kBuffer = 0x80600000;
  for (const u32 type : {0u, 1u, 2u}) {
    // Eight bytes of ones around a request for four: zeros show what was written, and the
    // remaining ones that nothing went past the end.
    Memory::Write64(kBuffer, ~0ull);
    EXPECT_EQ(EXIImm_80167f68(0, kBuffer, 4, type), 1u);
    // Type 1 leaves the buffer alone. For the others the first four bytes, the upper half in
    // big-endian order, become zero.
    EXPECT_EQ(Memory::Read64(kBuffer), type == 1 ? ~0ull : 0xFFFFFFFFull) << type;
  }
}

TEST_F(DrifmoorServices, TellTheRendererOfRewrittenLines) {
  constexpr u32 kHere = 0x80600000;
  constexpr u32 kThere = 0x80610000;
  // Flushes and stores report whole lines of 32 bytes: the one byte at 0x1F gives 32, and 0x21
  // bytes from 0x20 on reach into a second line and give 64.
  const struct {
    const char* what;
    void (*run)();
    u32 start, length;  // 0: nothing
  } cases[] = {
      {"one byte", [] { DCFlushRange_801a162c(kHere + 0x1F, 1); }, kHere, 32},
      {"two lines", [] { DCStoreRange_801a165c(kHere + 0x20, 0x21); }, kHere + 0x20, 64},
      {"nothing", [] { DCInvalidateRange_801a1600(kHere, 0); }, 0, 0},
      {"no memory", [] { DCFlushRange_801a162c(0x81A00000, 32); }, 0, 0},
      {"zeros",
       [] {
         // Begins 4 bytes into a line and so touches two, which are both cleared in full.
         Call(DCZeroRange_HLE_801a16e4, {kHere + 4, 32});
       },
       kHere, 64},
      {"128 blocks",
       [] {
         // 0x80 blocks of 32 bytes are 4096 bytes.
         Call(LCLoadBlocks_HLE_801a1894, {kThere, kHere, 0x80});
       },
       kThere, 4096},
      {"a block",
       [] {
         // Only the low seven bits count: 0x81 means 1 block, while 0x80, where they are all 0,
         // means 128.
         Call(LCStoreBlocks_HLE_801a18b8, {kThere, kHere, 0x81});
       },
       kThere, 32},
      {"bytes",
       [] {
         // 4097 bytes need 129 blocks. One transfer holds at most 128, so there are 2, but the
         // report names the exact length.
         EXPECT_EQ(Call(LCStoreData_HLE_801a18dc, {kThere, kHere, 4097}), 2u);
       },
       kThere, 4097},
      {"no bytes",
       [] {
         EXPECT_EQ(Call(LCStoreData_HLE_801a18dc, {kThere, kHere, 0}), 0u);
       },
       0, 0},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    g_devices.rewritten.clear();
    // Written anew for each row, because the row with the zeros clears it and later rows copy it
    // to kThere.
    Memory::Write32(kHere + 8, 0x12345678);
    row.run();
    // One report for each call, however many lines or transfers it covers.
    ASSERT_EQ(g_devices.rewritten.size(), row.length != 0 ? 1u : 0u);
    if (row.length == 0) continue;
    EXPECT_EQ(g_devices.rewritten[0].address, row.start);
    EXPECT_EQ(g_devices.rewritten[0].length, row.length);
    if (row.start == kThere) {
      EXPECT_EQ(Memory::Read32(kThere + 8), 0x12345678u);
    }
  }
  // The loop stores only at kHere + 8, so nothing there has refilled this word since it was
  // cleared.
  EXPECT_EQ(Memory::Read32(kHere + 4), 0u);
}

TEST_F(DrifmoorServices, TellOnceOfAlarmsThatNeverRing) {
  testing::internal::CaptureStderr();
  for (int i = 0; i < 3; ++i) PPCMtdec_8012e594();
  const std::string log = testing::internal::GetCapturedStderr();
  const size_t line = log.find("alarm, which can never ring");
  EXPECT_NE(line, log.npos) << log;
  // Searches from one character further on, so that it can only find a second message.
  EXPECT_EQ(log.find("alarm, which can never ring", line + 1), log.npos) << log;
}

TEST_F(DrifmoorServices, SetInterruptsUp) {
  OS____InterruptInit_801a661c(0, 0, 0, 0, 0, 0);
  EXPECT_FALSE(OS_HLE_InterruptsEnabled());
  EXPECT_EQ(__OSSetInterruptHandler_801a65f8_hle(17, 0x80401000), 0u);
  EXPECT_EQ(__OSSetInterruptHandler_801a65f8_hle(17, 0x80402000), 0x80401000u);
  // 32 is beyond the last interrupt: the call returns 0, and the word behind the table stays
  // untouched.
  EXPECT_EQ(__OSSetInterruptHandler_801a65f8_hle(32, 0x80403000), 0u);
  EXPECT_EQ(Memory::Read32(0x80003040 + 17 * 4), 0x80402000u);
  EXPECT_EQ(Memory::Read32(0x80003040 + 32 * 4), 0u);

  Memory::Write32(0x800000C4, 0x7000);
  // Returns the mask from before, then clears the given bit: 0x7000 becomes 0x3000.
  EXPECT_EQ(__OSUnmaskInterrupts_801a69bc_hle(0x4000), 0x7000u);
  EXPECT_EQ(Memory::Read32(0x800000C4), 0x3000u);
  // Turns interrupts on again, which the first call of this test left off.
  OS__EnableInterrupts_801a65c0();
}

}  // namespace
