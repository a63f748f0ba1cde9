// Scalar floating point, out of line. The rules themselves are in ppc_float_inline.h.
#include "ppc_helpers.h"

f64 PPC_Fadds(f64 a, f64 b) { return PpcFaddsInline(a, b); }
f64 PPC_Fsubs(f64 a, f64 b) { return PpcFsubsInline(a, b); }
f64 PPC_Fmuls(f64 a, f64 c) { return PpcFmulsInline(a, c); }
f64 PPC_Fdivs(f64 a, f64 b) { return PpcFdivsInline(a, b); }

// The next four round once, to double precision, and take the addend b last.
f64 PPC_Fmadd(f64 a, f64 c, f64 b) { return std::fma(a, c, b); }
f64 PPC_Fmsub(f64 a, f64 c, f64 b) { return std::fma(a, c, -b); }
f64 PPC_Fnmadd(f64 a, f64 c, f64 b) { return PpcNegateUnlessNan(std::fma(a, c, b)); }
f64 PPC_Fnmsub(f64 a, f64 c, f64 b) { return PpcNegateUnlessNan(std::fma(a, c, -b)); }

f64 PPC_Fsqrt(f64 value) { return std::sqrt(value); }

f64 PPC_Frsqrte(f64 value) {
  const u64 bits = std::bit_cast<u64>(value);
  u64 fraction = bits & kDoubleFraction;
  s64 exponent = static_cast<s64>((bits & kDoubleExponent) >> 52);

  // Setting all exponent bits of a zero makes an infinity of the same sign.
  if ((bits & ~kDoubleSign) == 0) return std::bit_cast<f64>(bits | kDoubleExponent);
  // Has to precede the sign test, or a negative NaN would lose its payload to the default NaN.
  if (exponent == 0x7FF && fraction != 0) return std::bit_cast<f64>(bits | kDoubleQuiet);
  if ((bits & kDoubleSign) != 0) return std::bit_cast<f64>(kDefaultNan);
  if (exponent == 0x7FF) return 0.0;

  if (exponent == 0) {
    const int leadingZeros = std::countl_zero(fraction);
    // Moves the leading one to bit 52, where the mask drops it as the implicit bit. For the
    // smallest denormal there are 63 leading zeros: shift 52, exponent -51.
    fraction = (fraction << (leadingZeros - 11)) & kDoubleFraction;
    exponent = 12 - leadingZeros;
  }
  // The row follows from the exponent's parity and the fraction's top four bits; the next 11 bits
  // interpolate within it.
  const PpcFrsqrteEstimate& row =
      kPpcFrsqrteEstimateInline[16 * (exponent & 1) + static_cast<s64>(fraction >> 48)];
  const s32 step = static_cast<s32>((fraction >> 37) & 0x7FF);
  const u64 estimate = static_cast<u64>(row.base + row.decrement * step) << 26;
  // Halves and negates the exponent: 4.0 has 1025, and (3068 - 1025) >> 1 = 1021, a scale of 2^-2.
  return std::bit_cast<f64>((static_cast<u64>((3068 - exponent) >> 1) << 52) | estimate);
}
