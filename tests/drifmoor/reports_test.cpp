// What the game's reports look like on the screen, with arguments where translated code leaves
// them.
#include <gtest/gtest.h>

#include <string>

#include "drifmoor/os/functions.h"
#include "tests/drifmoor/guest/program.h"
#include "tests/interrupts/console_registers.h"

namespace {

// Puts a format and its arguments where a guest caller would leave them, calls the report function
// and compares what reaches the host's output. Report fills r3 and captures the output; the tests
// set r4 upwards, f1 and the stack beforehand. The function remembers its last message and how
// many states it has shown, so the order of reports counts within a test, and two equal ones in a
// row do not both appear.
constexpr u32 kFormat = 0x80600000;
constexpr u32 kText = 0x80601000;
constexpr u32 kLongText = 0x80602000;
// Lies behind 0x81800000, where the console's 24 MB of main memory end.
constexpr u32 kNowhere = 0x81A00000;
constexpr u32 kTarget = 0x80604000;
constexpr u32 kStack = 0x80605000;

class DrifmoorReports : public ConsoleRegisters {
 protected:
  void SetUp() override {
    ConsoleRegisters::SetUp();
    // Arguments that no longer fit in registers are read from r1 + 8 upwards, so r1 must point to
    // real memory.
    registers_.gpr[1] = kStack;
  }
  std::string Report(const std::string& format) {
    StoreText(kFormat, format);
    registers_.gpr[3] = kFormat;
    testing::internal::CaptureStdout();
    OS__Report_801a25d0(&registers_);
    return testing::internal::GetCapturedStdout();
  }
  CpuContext registers_{};
};

TEST_F(DrifmoorReports, FormatTheirArguments) {
  // A 64-bit argument takes a pair of registers that starts at an odd one. In the %lld row r4 is
  // passed over, r5 and r6 make -2, and r7 and r8 make 0x900000001.
  const struct {
    const char* format;
    std::initializer_list<u32> registers;  // r4 upwards
    f64 f1;
    std::string expected;
  } cases[] = {
      {"%d %i %u", {0xFFFFFFFF, 7, 0xFFFFFFFF}, 0, "-1 7 4294967295"},
      {"%05d|%+d|% d|%x %#X %o", {42, 42, 42, 255, 255, 8}, 0, "00042|+42| 42|ff 0XFF 10"},
      {"%5.2f|", {}, 3.14159, " 3.14|"},
      {"%-*d|", {6, 42}, 0, "42    |"},
      {"%*d|", {static_cast<u32>(-3), 7}, 0, "7  |"},
      {"%.*s|%.2s|%5s", {static_cast<u32>(-1), kText, kText, kText}, 0, "door|do| door"},
      {"%s %s", {0, kNowhere}, 0, "(null) <invalid_guest_memory>"},
      {"%s", {kLongText}, 0, std::string(4096, 'x')},
      {"%lld %llx", {9, 0xFFFFFFFF, 0xFFFFFFFE, 9, 1}, 0, "-2 900000001"},
      {"%ld %lu %zd %td", {5, 6, 0xFFFFFFFF, 8}, 0, "5 6 -1 8"},
      {"%hd %hhu %c%c", {0x18000, 0x1FF, 0x141, 'B'}, 0, "-32768 255 AB"},
      {"%p", {0x80604ABC}, 0, "0000000080604ABC"},
      {"%d%d%d%d%d%d%d %d %d", {1, 2, 3, 4, 5, 6, 7}, 0, "1234567 88 99"},
      {"100%% %q %Lf %5", {1}, 0, "100% %q %Lf %5"},
      {"ends in %", {}, 0, "ends in %"},
      {"[%*d][%.2147483647d]", {0x80000000, 7, 7}, 0, "[][]"},
      {"[%99999999999999999999d]", {7}, 0, "[]"},
  };
  StoreText(kText, "door");
  StoreText(kLongText, std::string(5000, 'x'));
  // Seven numbers fill r4 to r10, so the eighth and ninth come from the stack: 88 at r1 + 8 and 99
  // at r1 + 12.
  Memory::Write32(kStack + 8, 88);
  Memory::Write32(kStack + 12, 99);
  for (const auto& row : cases) {
    // Registers that a row does not name keep their values from the rows before.
    std::copy(row.registers.begin(), row.registers.end(), &registers_.gpr[4]);
    SetFprDouble(registers_, 1, row.f1);
    EXPECT_EQ(Report(row.format), "[OSReport] " + row.expected + "\n") << row.format;
  }
}

TEST_F(DrifmoorReports, CanStoreHowMuchTheyWrote) {
  registers_.gpr[4] = kTarget;
  // The first %n stores 3, the length of abc, through r4. The second takes r5, which is 0, and the
  // report still comes to its end.
  EXPECT_EQ(Report("abc%n%n."), "[OSReport] abc.\n");
  EXPECT_EQ(Memory::Read32(kTarget), 3u);
}

TEST_F(DrifmoorReports, CountRepetitions) {
  EXPECT_EQ(Report("tick\n"), "[OSReport] tick\n");
  EXPECT_EQ(Report("tick\n"), "");
  EXPECT_EQ(Report("\n"), "");
  EXPECT_EQ(Report("tick\n"), "");
  // The second and third tick make the 2. The blank line between them was swallowed without being
  // counted or ending the run; after tock, with no repetition open, a blank line is printed.
  EXPECT_EQ(Report("tock"), "[OSReport] previous message repeated 2 time(s)\n[OSReport] tock\n");
  EXPECT_EQ(Report("\n"), "[OSReport] \n");
}

TEST_F(DrifmoorReports, ShowTheStateAtTheFirstWarnings) {
  int dumps = 0;
  for (u32 i = 0; i < 12; ++i) {
    // A new number makes a new message, which is not swallowed as a repetition. The value in lr is
    // what the search below recognises a shown state by.
    registers_.gpr[4] = i;
    registers_.lr = 0x8040ABCD;
    testing::internal::CaptureStderr();
    Report("heap.c Warning: block %d");
    const std::string said = testing::internal::GetCapturedStderr();
    if (said.find("8040ABCD") != std::string::npos) ++dumps;
    // The notice comes once, with the eighth state (i is 7). Reports 9 to 12 show no state.
    EXPECT_EQ(said.find("context dumps capped at 8;") != std::string::npos, i == 7) << said;
  }
  EXPECT_EQ(dumps, 8);
}

}  // namespace
