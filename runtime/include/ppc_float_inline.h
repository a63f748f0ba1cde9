// The floating-point rules that translated code inlines.
//
// The console's processor multiplies single-precision operands in its own way and estimates
// reciprocals from tables; games depend on the exact bits. Everything must be compiled without
// fused contraction and without fast-math: each step rounds by itself.
//
// Singles are held as the double that equals them. A pair of singles is a u64 with ps0 in the high
// word. Threads: results follow the thread's flush mode (cpu_context_scope.h).
#pragma once

#include <cmath>

#include "cpu_context_scope.h"
#include "known_singles.h"

inline constexpr u64 kDoubleSign = 0x8000000000000000;
inline constexpr u64 kDoubleExponent = 0x7FF0000000000000;
inline constexpr u64 kDoubleFraction = 0x000FFFFFFFFFFFFF;
inline constexpr u64 kDoubleQuiet = 0x0008000000000000;
inline constexpr u64 kDefaultNan = 0x7FF8000000000000;

// ---- Pairs

[[gnu::always_inline]] inline f32 PpcPs0(u64 pair) { return std::bit_cast<f32>(static_cast<u32>(pair >> 32)); }
[[gnu::always_inline]] inline f32 PpcPs1(u64 pair) { return std::bit_cast<f32>(static_cast<u32>(pair)); }
[[gnu::always_inline]] inline u64 PpcMakePair(f32 ps0, f32 ps1) {
  return (u64{std::bit_cast<u32>(ps0)} << 32) | std::bit_cast<u32>(ps1);
}

// ---- Rounding

// In non-IEEE mode a result too small for a normal single is a zero of its sign. The test comes
// before the rounding: a value just below the limit would otherwise round up to it.
[[gnu::always_inline]] inline f64 PpcFlushInline(f64 value) {
  return std::fabs(value) < g_vrkNiFlushThreshold ? std::copysign(0.0, value) : value;
}

// Whether a result, rounded in the host's flush mode, may differ from one that was tested before the rounding. The
// host tests after it: only a value that was lifted to the smallest normal single escapes.
[[gnu::always_inline]] inline bool PpcMayHaveEscapedFlush(f32 rounded) {
  return !__builtin_islessgreater(std::fabs(rounded), static_cast<f32>(kSmallestNormalSingle));
}

// The last step of every single-precision operation.
[[gnu::always_inline]] inline f32 PpcRoundToSingleInline(f64 value) {
  // The compiler would round constants itself, and knows nothing of the non-IEEE mode.
  if (__builtin_constant_p(value)) asm("" : "+x"(value));
  f32 rounded = static_cast<f32>(value);
  if (PpcMayHaveEscapedFlush(rounded)) [[unlikely]] rounded = static_cast<f32>(PpcFlushInline(value));
  return rounded;
}

// frsp
[[gnu::always_inline]] inline f64 PpcFrspInline(f64 value) {
  return PpcIsKnownSingle(value) ? value : PpcRoundToSingleInline(value);
}

// The end of the negative multiply-adds.
template <typename Float>
[[gnu::always_inline]] inline Float PpcNegateUnlessNan(Float value) {
  return std::isnan(value) ? value : -value;
}

// With known singles for operands, the host's own single operation gives the same bits: a double is
// long enough that rounding twice changes nothing. Sums and quotients of singles are never so close
// below the smallest normal single that they could escape the flush; products are.
[[gnu::always_inline]] inline f64 PpcFaddsInline(f64 a, f64 b) {
  const bool known = PpcIsKnownSingle(a) && PpcIsKnownSingle(b);
  return known ? PpcKnownSingle(a) + PpcKnownSingle(b) : PpcRoundToSingleInline(a + b);
}
[[gnu::always_inline]] inline f64 PpcFsubsInline(f64 a, f64 b) {
  const bool known = PpcIsKnownSingle(a) && PpcIsKnownSingle(b);
  return known ? PpcKnownSingle(a) - PpcKnownSingle(b) : PpcRoundToSingleInline(a - b);
}
[[gnu::always_inline]] inline f64 PpcFdivsInline(f64 a, f64 b) {
  const bool known = PpcIsKnownSingle(a) && PpcIsKnownSingle(b);
  return known ? PpcKnownSingle(a) / PpcKnownSingle(b) : PpcRoundToSingleInline(a / b);
}

// Widens a known single on a rare way of its own, so that the usual one needn't.
[[gnu::always_inline]] inline f64 PpcWidenApart(f32 single) {
  asm("" : "+x"(single));
  return single;
}

// The multiplier takes only 25 significant bits of its second operand, rounded half away from
// zero. The carry may raise the exponent.
[[gnu::always_inline]] inline f64 PpcRoundMultiplierInline(f64 c) {
  const u64 bits = std::bit_cast<u64>(c);
  if ((bits & 0x0FFFFFFF) == 0) [[likely]]
    return c;  // few enough already, as every single has
  u64 keep = 0xFFFFFFFFF8000000;
  u64 half = 0x0000000008000000;
  const u64 fraction = bits & kDoubleFraction;
  if ((bits & kDoubleExponent) == 0 && fraction != 0) [[unlikely]] {
    // A denormal's significant bits begin lower.
    const int shift = std::countl_zero(fraction) - 11;
    keep = static_cast<u64>(static_cast<s64>(keep) >> shift);
    half >>= shift;
  }
  return std::bit_cast<f64>((bits & keep) + (bits & half));
}

[[gnu::always_inline]] inline f64 PpcFmulsInline(f64 a, f64 c) {
  f32 product;
  if (PpcIsKnownSingle(a) && PpcIsKnownSingle(c)) {
    const f32 x = PpcKnownSingle(a), y = PpcKnownSingle(c);
    product = x * y;
    if (PpcMayHaveEscapedFlush(product)) [[unlikely]]
      product = static_cast<f32>(PpcFlushInline(PpcWidenApart(x) * PpcWidenApart(y)));
  } else {
    product = PpcRoundToSingleInline(a * PpcRoundMultiplierInline(c));
  }
  return product;
}

// a * c - b with one correct rounding to single. Rounding the double result again would go wrong where it lies exactly
// halfway between two singles but the exact value does not.
[[gnu::always_inline]] inline f32 PpcMultiplySubtractInline(f64 a, f64 c, f64 b) {
  f64 result = std::fma(a, c, -b);
  if ((std::bit_cast<u64>(result) & 0x1FFFFFFF) == 0x10000000) [[unlikely]] {
    // The exact rest a * c - b - result, from error-free sums.
    const f64 product = a * c;
    const f64 productRest = std::fma(a, c, -product);
    const f64 low = productRest - b;
    const f64 lowPart = low - productRest;
    const f64 lowRest = (productRest - (low - lowPart)) + (-b - lowPart);
    const f64 high = product + low;
    const f64 highPart = high - product;
    const f64 highRest = (product - (high - highPart)) + (low - highPart);
    const f64 rest = ((high - result) + highRest) + lowRest;
    const u64 bits = std::bit_cast<u64>(result);
    if (rest != 0 && !std::isnan(rest)) {
      const bool awayFromZero = std::signbit(rest) == std::signbit(result);
      result = std::bit_cast<f64>(awayFromZero ? bits | 1 : bits - 1);
    }
  }
  return PpcRoundToSingleInline(result);
}

[[gnu::always_inline]] inline f64 PpcFnmsubsInline(f64 a, f64 c, f64 b) {
  f32 result;
  if (PpcIsKnownSingle(a) && PpcIsKnownSingle(c) && PpcIsKnownSingle(b)) {
    const f32 x = PpcKnownSingle(a), y = PpcKnownSingle(c), z = PpcKnownSingle(b);
    result = std::fma(x, y, -z);
    // Denormals are rounded twice.
    if (std::bit_cast<u32>(result) * 2 - 1 < 0x01000000) [[unlikely]]
      result = PpcMultiplySubtractInline(PpcWidenApart(x), PpcWidenApart(y), PpcWidenApart(z));
  } else {
    result = PpcMultiplySubtractInline(a, PpcRoundMultiplierInline(c), b);
  }
  return PpcNegateUnlessNan(result);
}

// ---- Conversions and selection

// An integer in a floating-point register: the low word, with a high word of 0.
[[gnu::always_inline]] inline f64 PpcIntegerPattern(u32 value) { return std::bit_cast<f64>(u64{value}); }

// The common end of fctiw and fctiwz. The value is already a whole number, or NaN.
[[gnu::always_inline]] inline f64 PpcSaturateToInteger(f64 value) {
  if (value >= 2147483647.0) return PpcIntegerPattern(0x7FFFFFFF);
  if (!(value > -2147483648.0)) return PpcIntegerPattern(0x80000000);  // NaN too
  return PpcIntegerPattern(static_cast<u32>(static_cast<s32>(value)));
}
[[gnu::always_inline]] inline f64 PpcFctiwzInline(f64 value) { return PpcSaturateToInteger(std::trunc(value)); }

// frC where frA >= 0 (-0 too, NaN not), else frB.
[[gnu::always_inline]] inline f64 PpcFselInline(f64 a, f64 c, f64 b) { return a >= 0.0 ? c : b; }

// ---- Estimates

struct PpcFresEstimate {
  u32 base, decrement;
};
inline constexpr PpcFresEstimate kPpcFresEstimateInline[32] = {
    {8386560, 993}, {7878656, 935}, {7399936, 881}, {6948864, 832}, {6522880, 787}, {6119936, 746},
    {5738496, 708}, {5376000, 672}, {5031936, 639}, {4704768, 609}, {4392960, 581}, {4096000, 554},
    {3812352, 530}, {3540992, 507}, {3281920, 485}, {3033600, 465}, {2795520, 446}, {2567168, 428},
    {2348544, 411}, {2137600, 395}, {1935360, 380}, {1740800, 366}, {1551872, 347}, {1374208, 347},
    {1197056, 323}, {1031680, 323}, {866304, 301},  {712192, 301},  {558080, 282},  {413696, 282},
    {269312, 264},  {134144, 262}};

struct PpcFrsqrteEstimate {
  s32 base, decrement;
};
inline constexpr PpcFrsqrteEstimate kPpcFrsqrteEstimateInline[32] = {
    {27781120, -1384}, {24950784, -1267}, {22358016, -1165}, {19972096, -1077}, {17768448, -999},
    {15724544, -930},  {13819904, -869},  {12042240, -814},  {10375168, -764},  {8810496, -720},
    {7335936, -680},   {5945344, -643},   {4628480, -609},   {3381248, -579},   {2197504, -550},
    {1071104, -523},   {67084288, -1956}, {63082496, -1792}, {59416576, -1648}, {56041472, -1522},
    {52924416, -1412}, {50032640, -1316}, {47341568, -1228}, {44826624, -1150}, {42471424, -1082},
    {40259584, -1018}, {38174720, -962},  {36204544, -910},  {34344960, -862},  {32579584, -818},
    {30904320, -778},  {29310976, -742}};

[[gnu::always_inline]] inline f64 PpcFresInline(f64 value) {
  const u64 bits = std::bit_cast<u64>(value);
  const u64 sign = bits & kDoubleSign;
  const u64 exponent = (bits & kDoubleExponent) >> 52;
  const u64 fraction = bits & kDoubleFraction;
  u64 result;
  if (exponent == 0x7FF) {
    result = fraction != 0 ? bits | kDoubleQuiet : sign;
  } else if ((bits & ~kDoubleSign) == 0) {
    result = sign | kDoubleExponent;
  } else if (exponent <= 0x37E) {
    result = sign | 0x47EFFFFFE0000000;  // the largest single
  } else if (exponent >= 0x47D) {
    result = sign;
  } else {
    const PpcFresEstimate& row = kPpcFresEstimateInline[fraction >> 47];
    const u32 step = static_cast<u32>(fraction >> 37) & 0x3FF;
    const u64 estimate = row.base - ((row.decrement * step + 1) >> 1);
    result = sign | ((0x7FD - exponent) << 52) | (estimate << 29);
  }
  return PpcFrspInline(std::bit_cast<f64>(result));
}
