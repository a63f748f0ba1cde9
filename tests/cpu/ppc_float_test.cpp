/*
 * Checks the floating-point instruction helpers: status register writes, flushing, rounding,
 * conversion, estimates and paired singles. The fixture puts a zeroed CPU context in scope; the
 * helpers take their modes from its fpscr and write status back there, so tests seed that register
 * before a call or inspect it afterwards. Many results are compared as raw bits, because == takes
 * -0.0 for 0.0 and fails on NaN.
 */
#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "memory_inline.h"
#include "ppc_helpers.h"

namespace {

constexpr f64 kInfinity = std::numeric_limits<f64>::infinity();
const f64 kNan = std::numeric_limits<f64>::quiet_NaN();
u64 Bits(f64 value) { return std::bit_cast<u64>(value); }
f64 Double(u64 bits) { return std::bit_cast<f64>(bits); }

class PpcFloat : public testing::Test {
 protected:
  PpcFloat() { context.gpr[1] = 0x81700000; }
  // PowerPC counts bits from the most significant one, so bit 29 is the value 4.
  void SetNi(bool active) { active ? PPC_Mtfsb1(29) : PPC_Mtfsb0(29); }

  CpuContext context{};
  CpuContextScope scope{&context};
};

TEST_F(PpcFloat, WritesFpscr) {
  struct Case {
    const char* name;
    void (*write)();
    u32 before, after;
  };
  // 0x60000000 covers two summary bits that mtfsf and mtfsfi leave as they were: all ones written
  // over 0 give 0x9FFFFFFF. The mask has one bit per 4-bit field, leftmost first. With 0x81 only
  // the outer fields change, so 0xFFFFFFF4 written over 3 gives 0x90000004: F loses its summaries
  // and becomes 9, and the last field becomes 4.
  const Case cases[] = {
      {"mtfsf 0", [] { PPC_Mtfsf(0, PpcIntegerPattern(~0u)); }, 0x20000000, 0x20000000},
      {"mtfsf all", [] { PPC_Mtfsf(0xFF, PpcIntegerPattern(~0u)); }, 0, 0x9FFFFFFF},
      {"mtfsf keeps VX", [] { PPC_Mtfsf(0xFF, PpcIntegerPattern(0)); }, ~0u, 0x60000000},
      {"mtfsf fields", [] { PPC_Mtfsf(0x81, PpcIntegerPattern(0xFFFFFFF4)); }, 3, 0x90000004},
      {"mtfsfi 0", [] { PPC_Mtfsfi(0, 0xF); }, 0, 0x90000000},
      {"mtfsfi 7", [] { PPC_Mtfsfi(7, 0x1); }, 0xF0000006, 0xF0000001},
      {"mtfsb1 of a summary", [] { PPC_Mtfsb1(2); }, 0, 0},
      {"mtfsb0 of a summary", [] { PPC_Mtfsb0(2); }, 0x20000000, 0},
  };
  for (const Case& c : cases) {
    context.fpscr = c.before;
    c.write();
    EXPECT_EQ(context.fpscr, c.after) << c.name;
    // The expected value widens to 64 bits, so this also demands a zero upper half.
    EXPECT_EQ(Bits(PPC_Mffs()), c.after) << c.name;
  }
  // An invalid operation with its enable: reading field 3 clears it and the summaries follow.
  context.fpscr = 0xE1080080;
  PPC_Mcrfs(1, 3);
  EXPECT_EQ(context.cr, 0x08000000u);
  EXPECT_EQ(context.fpscr, 0xE1000080u);
  // Field 1 still held another invalid-operation cause, which is why the summaries survived the
  // first read. Clearing it drops two of them, and the leading E becomes 8.
  PPC_Mcrfs(1, 1);
  EXPECT_EQ(context.fpscr, 0x80000080u);
  context.fpscr = 0;
}

TEST_F(PpcFloat, NonIeeeModeFlushesBeforeRounding) {
  for (const bool ni : {true, false}) {
    SetNi(ni);
    EXPECT_EQ((_mm_getcsr() & kMxcsrFlushBits) != 0, ni);
    // Rounding to single would lift this one to the smallest normal number.
    const f64 justBelow = 0x1p-126 - 0x1p-170;
    // By rounding alone the sum becomes -2^-126, a normal single. In NI mode its size before
    // rounding decides, so it ends as -0.0 with the sign kept.
    EXPECT_EQ(Bits(PPC_Fadds(-justBelow, 0)), Bits(ni ? -0.0 : -0x1p-126));
    EXPECT_EQ(PPC_Fadds(1e-39, 0), ni ? 0.0 : f64{static_cast<f32>(1e-39)});
    EXPECT_EQ(PPC_Fadds(0x1p-126, 0), 0x1p-126);
    // Each sum copies one half of its third operand. Flushing must reach that copy too: ps1 turns
    // from 1 into 0, and ps0 from 0x80000001 into 0x80000000.
    const u64 denormals = 0x8000000100000001;
    EXPECT_EQ(PPC_PsSum0(0, 0, denormals), ni ? 0u : 1u);
    EXPECT_EQ(PPC_PsSum1(0, 0, denormals) >> 32, ni ? 0x80000000u : 0x80000001u);
  }
}

TEST_F(PpcFloat, MultiplierTakes25Bits) {
  struct Case {
    f64 c, rounded;
  };
  // The operand keeps 25 significant bits and a half goes away from zero: 1 + 2^-25 rises to 1 +
  // 2^-24, where ties-to-even would give 1. One last place less falls to 1, and 2 - 2^-52 carries
  // into the next exponent.
  const Case cases[] = {
      {1 + 0x1p-24, 1 + 0x1p-24},
      {1 + 0x1p-25, 1 + 0x1p-24},
      {1 + 0x1p-25 - 0x1p-52, 1},
      {-(2 - 0x1p-52), -2},
      {0x1p-1050, 0x1p-1050},
      // The same pattern among denormals: 2^-1040 leaves 34 bits, the 26th rounds.
      {0x1p-1040 + 0x1p-1065, 0x1p-1040 + 0x1p-1064},
      {0x1p-1040 + 0x1p-1066, 0x1p-1040},
      {kInfinity, kInfinity},
      {0.0, 0.0},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(Bits(PpcRoundMultiplierInline(c.c)), Bits(c.rounded)) << std::hexfloat << c.c;
  }
  EXPECT_EQ(PPC_Fmuls(0x1p24, 1 + 0x1p-25), 0x1p24) << "rounded once more to single";
  // Singles near 3 are 2^-22 apart. The rounded multiplier adds 3 * 2^-24, three quarters of a
  // step, so the product goes up; the unrounded one would add only three eighths and give 3.
  EXPECT_EQ(PPC_Fmuls(3, 1 + 0x1p-25), f64{static_cast<f32>(3 + 3 * 0x1p-24)});
}

TEST_F(PpcFloat, NegativeMultiplySubtractRoundsOnce) {
  const f64 halfway = 1 + 0x1p-24;
  EXPECT_EQ(PpcFnmsubsInline(halfway, 1, 0x1p-80), -1.0);
  // The exact value lies just above the midpoint of 1 and 1 + 2^-23. Rounding to double first
  // would lose the 2^-80 and leave a tie, which goes to 1.
  EXPECT_EQ(PpcFnmsubsInline(halfway, 1, -0x1p-80), -(1 + 0x1p-23));
  EXPECT_EQ(PpcFnmsubsInline(halfway, 1, 0), -1.0) << "a true tie goes to even";
  EXPECT_TRUE(std::isnan(PpcFnmsubsInline(kNan, 1, 1)));

  // Against arithmetic that holds every product and sum of these operands exactly.
  std::mt19937 random(1);
  int corrected = 0;
  for (int i = 0; i < 2'000'000; ++i) {
    const f32 a = static_cast<f32>(1 + random() % 4096);
    // At most 14 bits long, so the rounding of the multiplier to 25 bits can't change it.
    const f32 c = static_cast<f32>(1 + random() % 8192);
    const f32 b = std::ldexp(static_cast<f32>(static_cast<s32>(random() % 15) - 7),
                             -static_cast<int>(random() % 60));
    // The product stays within 2^25 and b reaches down to 2^-59, about 85 bits in all, while
    // __float128 has 113.
    const __float128 exact = static_cast<__float128>(a) * c - b;
    const f32 expected = -static_cast<f32>(exact);
    ASSERT_EQ(PpcFnmsubsInline(a, c, b), expected) << a << " " << c << " " << b;
    // Counts the operands for which a double fma, narrowed afterwards, rounds twice and goes
    // wrong. Without such operands the loop would pass with a plain fma too.
    corrected += static_cast<f32>(-std::fma(f64{a}, f64{c}, -f64{b})) != expected;
  }
  EXPECT_GT(corrected, 0) << "no case needed the correction";
}

// Operands that the compiler knows to be singles take a way of their own. Both ways must agree on the
// value and on what a store writes.
class PpcKnownSingles : public PpcFloat {
 protected:
  template <typename Operation>
  void Compare(const char* name, Operation operation) {
    static const volatile u32 singles[] = {
        0,          0x80000000, 1,          0x807FFFFF, 0x00800000, 0x80800001,  // about the denormals
        0x1FFFFFFF, 0x20000001, 0x20000002, 0x9FFFFFFC,  // their products are almost 2^-126
        0x33800000, 0x3F7FFFFF, 0x3F800000, 0xBF800001, 0x40400000, 0x7F7FFFFF,
        0x7F800000, 0xFF800000, 0x7F800001, 0xFFC12345};
    for (const bool ni : {false, true}) {
      SetNi(ni);
      for (const u32 a : singles) {
        for (const u32 b : singles) {
          for (const u32 c : singles) {
            // Which of several NaNs survives is the compiler's choice.
            if (IsNan(a) + IsNan(b) + IsNan(c) > 1) continue;
            const f64 x = Widen(a), y = Widen(b), z = Widen(c);
            const f64 known = operation(x, y, z);
            // A read from a volatile double hides that the value began as a single, so the
            // operation has to take its general way here.
            const volatile f64 hiddenX = x, hiddenY = y, hiddenZ = z;
            const volatile f64 unknown = operation(hiddenX, hiddenY, hiddenZ);
            ASSERT_EQ(MemoryInline::SingleStoreBits(known), MemoryInline::SingleStoreBits(unknown))
                << name << std::hex << " " << a << " " << b << " " << c << " ni=" << ni;
            ASSERT_EQ(Bits(known), Bits(unknown)) << name;
          }
        }
      }
    }
  }

 private:
  static bool IsNan(u32 single) { return (single & 0x7FFFFFFF) > 0x7F800000; }
  static f64 Widen(u32 single) { return std::bit_cast<f32>(single); }
};

TEST_F(PpcKnownSingles, GiveTheSameBits) {
  // Inlining brings the operation to where Compare widens the singles. In a separate function both
  // calls would see ordinary doubles, and nothing would be compared.
  Compare("lfs", [](f64 a, f64, f64) __attribute__((always_inline)) { return a; });
  Compare("frsp", [](f64 a, f64, f64) __attribute__((always_inline)) { return PpcFrspInline(a); });
  Compare("fadds", [](f64 a, f64 b, f64) __attribute__((always_inline)) { return PpcFaddsInline(a, b); });
  Compare("fsubs", [](f64 a, f64 b, f64) __attribute__((always_inline)) { return PpcFsubsInline(a, b); });
  Compare("fmuls", [](f64 a, f64 b, f64) __attribute__((always_inline)) { return PpcFmulsInline(a, b); });
  Compare("fdivs", [](f64 a, f64 b, f64) __attribute__((always_inline)) { return PpcFdivsInline(a, b); });
  Compare("fnmsubs", [](f64 a, f64 b, f64 c) __attribute__((always_inline)) { return PpcFnmsubsInline(a, b, c); });
}

TEST_F(PpcFloat, ConvertsToInteger) {
  struct Case {
    u32 mode;
    f64 value;
    u32 result;
  };
  // The mode is the low two bits of FPSCR: 0 nearest with ties to even, 1 toward zero, 2 up, 3
  // down. So -2.5 gives -3 in mode 3, written ~2u. Values out of range stop at the nearest limit,
  // and NaN gives 0x80000000.
  const Case cases[] = {{0, 2.5, 2},
                        {0, 3.5, 4},
                        {1, -2.7, ~1u},
                        {2, 2.1, 3},
                        {3, -2.5, ~2u},
                        {0, 3e9, 0x7FFFFFFF},
                        {0, -3e9, 0x80000000},
                        {0, kNan, 0x80000000},
                        {0, 2147483647.0, 0x7FFFFFFF},
                        {0, 2147483646.4, 2147483646}};
  for (const Case& c : cases) {
    context.fpscr = c.mode;
    EXPECT_EQ(Bits(PPC_Fctiw(c.value)), u64{c.result}) << c.mode << " " << c.value;
  }
  EXPECT_EQ(Bits(PpcFctiwzInline(-3.7)), 0xFFFFFFFDu);
  EXPECT_EQ(PpcFselInline(-0.0, 1, 2), 1);
  EXPECT_EQ(PpcFselInline(kNan, 1, 2), 2);
}

TEST_F(PpcFloat, Estimates) {
  struct Case {
    f64 (*estimate)(f64);
    u64 input, result;
  };
  // 4.0 has the fraction of 1.0, so its result differs only in the exponent. The reciprocal of
  // 2^-130 is too large for a single and stops at the largest finite one; that of -2^127 would be
  // denormal and becomes -0.0. A signaling NaN comes back with its quiet bit set.
  const Case cases[] = {
      {PPC_Frsqrte, Bits(1.0), 0x3FEFFE8000000000},
      {PPC_Frsqrte, Bits(4.0), 0x3FDFFE8000000000},
      {PPC_Frsqrte, Bits(-0.0), Bits(-kInfinity)},
      {PPC_Frsqrte, Bits(kInfinity), 0},
      {PPC_Frsqrte, Bits(-kInfinity), 0x7FF8000000000000},
      {PPC_Frsqrte, Bits(-1.0), 0x7FF8000000000000},
      {PPC_Frsqrte, 0xFFF0000000000001, 0xFFF8000000000001},
      {PpcFresInline, Bits(0x1p-130), 0x47EFFFFFE0000000},
      {PpcFresInline, Bits(-0x1p127), Bits(-0.0)},
      {PpcFresInline, Bits(-0.0), Bits(-kInfinity)},
      {PpcFresInline, Bits(-kInfinity), Bits(-0.0)},
      {PpcFresInline, Bits(1.0), 0x3FEFFF0000000000},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(Bits(c.estimate(Double(c.input))), c.result) << std::hex << c.input;
  }
  // A wrong table row or exponent is far off; the hardware's error is below 1/4096.
  for (f64 x = 0x1p-1060; x < 0x1p1000; x *= 1.0371) {
    EXPECT_NEAR(PPC_Frsqrte(x) * std::sqrt(x), 1, 1.0 / 4096) << std::hexfloat << x;
  }
  for (f64 x = 0x1p-120; x < 0x1p120; x *= 1.0071) {
    EXPECT_NEAR(PpcFresInline(x) * x, 1, 1.0 / 4096) << std::hexfloat << x;
  }
}

TEST_F(PpcFloat, PairedSingles) {
  // Small distinct values make a swapped half or operand visible. The multiplier comes second and
  // the addend last: madd gives 2 * 11 + 5 = 27 and 3 * 13 + 7 = 46, while madds0 uses 11 for both
  // halves and gets 3 * 11 + 7 = 40.
  const u64 a = PpcMakePair(2, 3), b = PpcMakePair(5, 7), c = PpcMakePair(11, 13);
  const f32 nan = std::numeric_limits<f32>::quiet_NaN();
  struct Case {
    const char* name;
    u64 result;
    f32 ps0, ps1;
  };
  const Case cases[] = {
      {"add", PPC_PsAdd(a, b), 7, 10},
      {"sub", PPC_PsSub(a, b), -3, -4},
      {"mul", PPC_PsMul(a, c), 22, 39},
      {"div", PPC_PsDiv(b, a), 2.5, 7.0f / 3},
      {"madd", PPC_PsMadd(a, c, b), 27, 46},
      {"msub", PPC_PsMsub(a, c, b), 17, 32},
      {"nmadd", PPC_PsNmadd(a, c, b), -27, -46},
      {"nmsub", PPC_PsNmsub(a, c, b), -17, -32},
      {"madds0", PPC_PsMadds0(a, c, b), 27, 40},
      {"madds1", PPC_PsMadds1(a, c, b), 31, 46},
      {"muls0", PPC_PsMuls0(a, c), 22, 33},
      {"muls1", PPC_PsMuls1(a, c), 26, 39},
      {"sum0", PPC_PsSum0(a, b, c), 9, 13},
      {"sum1", PPC_PsSum1(a, b, c), 11, 9},
      {"sel", PPC_PsSel(a, PpcMakePair(-0.0f, nan), b), 2, 7},
      {"sel negative", PPC_PsSel(a, PpcMakePair(-1, 1), b), 5, 3},
      {"neg", PPC_PsNeg(a), -2, -3},
      {"nabs", PPC_PsNabs(PPC_PsNeg(a)), -2, -3},
      {"abs", PPC_PsAbs(PPC_PsNeg(a)), 2, 3},
      {"merge00", PPC_PsMerge00(a, b), 2, 5},
      {"merge01", PPC_PsMerge01(a, b), 2, 7},
      {"merge10", PPC_PsMerge10(a, b), 3, 5},
      {"merge11", PPC_PsMerge11(a, b), 3, 7},
      {"from scalar", PPC_PsFromScalar(1 + 0x1p-25), 1, 1},
      // One rounding: the square of 1 + 2^-12 doesn't fit a single, its difference does.
      {"msub fused",
       PPC_PsMsub(PpcMakePair(1 + 0x1p-12f, 1), PpcMakePair(1 + 0x1p-12f, 1),
                  PpcMakePair(1 + 0x1p-11f, 1)),
       0x1p-24f, 0},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(PpcPs0(test.result), test.ps0) << test.name;
    EXPECT_EQ(PpcPs1(test.result), test.ps1) << test.name;
  }
  EXPECT_EQ(PPC_PsToScalar(a), 2.0);
  EXPECT_EQ(PpcPs0(PPC_PsRsqrte(PpcMakePair(4, 1))), static_cast<f32>(PPC_Frsqrte(4)));
}

}  // namespace
