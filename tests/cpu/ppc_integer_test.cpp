/*
 * Checks the integer helpers: arithmetic with carry and overflow, shifts and rotates, condition
 * register moves and traps. The tests on the fixture seed XER or CR in its context, call a helper
 * and compare both the result and the register left behind. The trap test works without a context,
 * as its helper gets the condition and both operands as arguments.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "ppc_helpers.h"

namespace {

constexpr u32 kSo = kXerSummaryOverflow, kOv = kXerOverflow, kCa = kXerCarry;
constexpr u32 kMin = 0x80000000, kMax = 0x7FFFFFFF;

class PpcInteger : public testing::Test {
 protected:
  CpuContext context{};
  CpuContextScope scope{&context};
};

TEST_F(PpcInteger, RecordsCarryAndOverflow) {
  struct Case {
    const char* name;
    u32 (*two)(u32, u32);
    u32 (*one)(u32);
    u32 a, b, xer;
    u32 result, xerAfter;
  };
  // SO is sticky, while OV tells only of the latest operation: 1 + 1 with both set leaves SO
  // alone. Subtraction takes the first operand from the second by adding its complement, so subfeo
  // of 3 and 5 without a carry gives 1, not 2, and carries out. Divisions without a quotient still
  // return a fixed value.
  const Case cases[] = {
      {"addo", PPC_Addo, nullptr, kMax, 1, kCa, kMin, kSo | kOv | kCa},
      {"addo keeps SO", PPC_Addo, nullptr, 1, 1, kSo | kOv, 2, kSo},
      {"addco", PPC_Addco, nullptr, ~0u, 1, 0, 0, kCa},
      {"addeo", PPC_Addeo, nullptr, kMax, 0, kCa, kMin, kSo | kOv},
      {"addeo carries", PPC_Addeo, nullptr, ~0u, 0, kCa, 0, kCa},
      {"addmeo", nullptr, PPC_Addmeo, kMin, 0, 0, kMax, kSo | kOv | kCa},
      {"addmeo of 0", nullptr, PPC_Addmeo, 0, 0, 0, ~0u, 0},
      {"addzeo", nullptr, PPC_Addzeo, kMax, 0, kCa, kMin, kSo | kOv},
      {"subfo", PPC_Subfo, nullptr, 1, kMin, 0, kMax, kSo | kOv},
      {"subfco", PPC_Subfco, nullptr, 3, 5, 0, 2, kCa},
      {"subfco borrows", PPC_Subfco, nullptr, 5, 3, kCa, ~1u, 0},
      {"subfeo", PPC_Subfeo, nullptr, 3, 5, 0, 1, kCa},
      {"subfmeo", nullptr, PPC_Subfmeo, kMax, 0, 0, kMax, kSo | kOv | kCa},
      {"subfzeo", nullptr, PPC_Subfzeo, kMin, 0, kCa, kMin, kSo | kOv},
      {"nego", nullptr, PPC_Nego, kMin, 0, 0, kMin, kSo | kOv},
      {"nego of 0", nullptr, PPC_Nego, 0, 0, kOv, 0, 0},
      {"mullwo", PPC_Mullwo, nullptr, 0x10000, 0x8000, 0, kMin, kSo | kOv},
      {"mullwo negative", PPC_Mullwo, nullptr, ~0u, kMin + 1, 0, kMax, 0},
      {"divwo overflows", PPC_Divwo, nullptr, kMin, ~0u, 0, ~0u, kSo | kOv},
      {"divwo by 0", PPC_Divwo, nullptr, 5, 0, 0, 0, kSo | kOv},
      {"divwo truncates, keeps SO", PPC_Divwo, nullptr, static_cast<u32>(-7), 2, kSo | kOv,
       static_cast<u32>(-3), kSo},
      {"divwuo by 0", PPC_Divwuo, nullptr, 5, 0, 0, 0, kSo | kOv},
      {"divwuo", PPC_Divwuo, nullptr, kMin, 2, kOv, kMin / 2, 0},
  };
  for (const Case& c : cases) {
    context.xer = c.xer;
    EXPECT_EQ(c.two ? c.two(c.a, c.b) : c.one(c.a), c.result) << c.name;
    EXPECT_EQ(context.xer, c.xerAfter) << c.name;
    const CpuContextScope none(nullptr);
    // Without a context there is no carry to read, so cases that start with one may have another
    // result here.
    if (c.xer & kCa) continue;
    EXPECT_EQ(c.two ? c.two(c.a, c.b) : c.one(c.a), c.result) << c.name << " without a context";
  }
}

TEST_F(PpcInteger, ShiftsAndRotates) {
  struct Shift {
    u32 value, amount, algebraic, carry, left, right;
  };
  // The low six bits of the amount count: 32 to 63 shift out everything, and 64 acts as 0. The
  // algebraic shift carries only if a negative value loses a 1 bit: 0x80000001 by 1 does,
  // 0x80000000 by 31 doesn't.
  const Shift shifts[] = {
      {kMin | 1, 0, kMin | 1, 0, kMin | 1, kMin | 1},
      {kMin | 1, 1, 0xC0000000, 1, 2, 0x40000000},
      {kMin, 31, ~0u, 0, 0, 1},
      {kMin, 32, ~0u, 1, 0, 0},
      {kMax, 63, 0, 0, 0, 0},
      {4, 64, 4, 0, 4, 4},
  };
  for (const Shift& s : shifts) {
    // Starts from the opposite carry, so a helper that leaves it untouched fails.
    u32 xer = s.carry ? 0 : kCa;
    EXPECT_EQ(PpcShiftRightAlgebraic(s.value, s.amount, xer), s.algebraic) << s.amount;
    EXPECT_EQ(PpcCarry(xer), s.carry) << s.amount;
    EXPECT_EQ(PpcShiftLeft(s.value, s.amount), s.left) << s.amount;
    EXPECT_EQ(PpcShiftRight(s.value, s.amount), s.right) << s.amount;
    PPC_UpdateCarryShiftRight(s.value, s.amount);
    EXPECT_EQ(PPC_GetCarry(), s.carry) << s.amount;
  }
  EXPECT_EQ(PpcRotateAndMask(0x12345678, 8, 24, 31), 0x12u);
  // A mask that begins after its end runs through bit 31 and back to bit 0: 28 to 3 is 0xF000000F.
  EXPECT_EQ(PpcRotateAndMask(0x12345678, 0, 28, 3), 0x10000008u) << "wraps";
  EXPECT_EQ(PpcRotateInsert(0xAAAAAAAA, 0xFF, 8, 16, 23), 0xAAAAFFAAu);
  EXPECT_EQ(PPC_Cntlzw(0), 32u);
  EXPECT_EQ(PPC_Cntlzw(0x00010000), 15u);
}

TEST_F(PpcInteger, ConditionRegister) {
  EXPECT_EQ(PpcCompareSigned(4, 4, kSo), 3u);
  EXPECT_EQ(PpcCompareSigned(~0u, 0, 0), kCrLess);
  EXPECT_EQ(PpcCompareUnsigned(~0u, 0, 0), kCrGreater);

  // Bits 0..3 hold all pairs of operands: a = 0,0,1,1 and b = 0,1,0,1.
  const char* const results[8] = {"1000", "0010", "0110", "1110", "0001", "1001", "1011", "0111"};
  for (u32 op = 0; op < 8; ++op) {
    for (u32 pair = 0; pair < 4; ++pair) {
      // CR bit 0 is the leftmost, so a goes to bit 31 of the word and b to bit 30. The result
      // lands in CR bit 31, the lowest.
      context.cr = ((pair >> 1) << 31) | ((pair & 1) << 30);
      PPC_CrLogical(op, 31, 0, 1);
      EXPECT_EQ(context.cr & 1, results[op][pair] == '1' ? 1u : 0u) << op << " " << pair;
    }
  }

  context.cr = 0x12345678;
  PPC_Mcrf(7, 0);
  EXPECT_EQ(context.cr, 0x12345671u);
  context.xer = 0xA0000005;
  // The top four bits of XER, here A, move to field 1 and are cleared; the byte count 5 stays.
  PPC_Mcrxr(1);
  EXPECT_EQ(context.cr, 0x1A345671u);
  EXPECT_EQ(context.xer, 5u);
  PPC_Fcmp(0, 1.0, std::nan(""));
  // Compares the second halves, 1 with 2, so field 2 becomes 8 for less. The first halves would
  // have given greater.
  PPC_PsCmpo1(2, PpcMakePair(9, 1), PpcMakePair(0, 2));
  EXPECT_EQ(context.cr, 0x1A845671u);
  PPC_Fcmp(0, -0.0, 0.0);
  EXPECT_EQ(context.cr, 0x2A845671u);
}

TEST(PpcTrap, FiresOnEachCondition) {
  struct Case {
    u32 to, a, b;
    bool fires;
  };
  // The condition bits are 0x10 and 0x08 for signed less and greater, 0x04 for equal, 0x02 and
  // 0x01 for unsigned less and greater. ~0u against 0 is less when signed but greater when
  // unsigned.
  const Case cases[] = {{0x10, ~0u, 0, true},  {0x10, 0, ~0u, false}, {0x08, 0, ~0u, true},
                        {0x02, ~0u, 0, false}, {0x01, ~0u, 0, true},  {0x04, 3, 3, true},
                        {0x1B, 3, 3, false},   {0x1F, 3, 3, true},    {0, 1, 2, false}};
  for (const Case& c : cases) {
    if (c.fires) {
      EXPECT_THROW(PPC_TrapWord(c.to, c.a, c.b), std::runtime_error) << c.to;
    } else {
      EXPECT_NO_THROW(PPC_TrapWord(c.to, c.a, c.b)) << c.to;
    }
  }
}

}  // namespace
