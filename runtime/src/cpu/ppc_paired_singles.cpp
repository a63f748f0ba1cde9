// Paired singles: the same operation on both halves, in single precision.
#include "ppc_helpers.h"

namespace {

// A pair holds ps0 in its upper 32 bits and ps1 in its lower 32; these are the sign bits of both.
constexpr u64 kSigns = 0x8000000080000000;
constexpr u64 kHigh = 0xFFFFFFFF00000000;
constexpr u64 kLow = 0x00000000FFFFFFFF;

// Applies the operation to each half on its own. The operands are f32, so one half's value never
// influences the other's.
template <typename Operation>
u64 Each(u64 a, u64 b, Operation operation) {
  return PpcMakePair(operation(PpcPs0(a), PpcPs0(b)), operation(PpcPs1(a), PpcPs1(b)));
}

// The operands come in the order a, c, b: the two factors first, then the addend.
template <typename Operation>
u64 Each(u64 a, u64 c, u64 b, Operation operation) {
  return PpcMakePair(operation(PpcPs0(a), PpcPs0(c), PpcPs0(b)),
                     operation(PpcPs1(a), PpcPs1(c), PpcPs1(b)));
}

// Copies ps0 into both halves: 0x3F80000040000000 becomes 0x3F8000003F800000. Both1 does the same
// with ps1.
u64 Both0(u64 pair) { return (pair & kHigh) | (pair >> 32); }
u64 Both1(u64 pair) { return (pair << 32) | (pair & kLow); }

// The half that a sum doesn't compute passes through the adder too, which flushes denormals.
f32 PassThrough(f32 value) {
  const u32 bits = std::bit_cast<u32>(value);
  // A zero exponent field means a zero or a denormal. Only the sign survives then, so 0x80000001
  // becomes 0x80000000; without the host's NI mode the bits stay as they are.
  const bool flushes = g_vrkHostNiActive && (bits & 0x7F800000) == 0;
  return std::bit_cast<f32>(flushes ? bits & 0x80000000 : bits);
}

// Adds across the halves: ps0 of a and ps1 of b. Widening a single to f64 is exact, so nothing is
// lost before the addition.
f32 Sum(u64 a, u64 b) { return static_cast<f32>(PpcFaddsInline(f64{PpcPs0(a)}, f64{PpcPs1(b)})); }

}  // namespace

u64 PPC_PsAdd(u64 a, u64 b) {
  return Each(a, b, [](f32 x, f32 y) { return x + y; });
}
u64 PPC_PsSub(u64 a, u64 b) {
  return Each(a, b, [](f32 x, f32 y) { return x - y; });
}
u64 PPC_PsMul(u64 a, u64 c) {
  return Each(a, c, [](f32 x, f32 y) { return x * y; });
}
u64 PPC_PsDiv(u64 a, u64 b) {
  return Each(a, b, [](f32 x, f32 y) { return x / y; });
}
u64 PPC_PsMadd(u64 a, u64 c, u64 b) {
  // std::fma rounds once, after the addition; a separate multiply and add would round twice and
  // could differ in the last bit.
  return Each(a, c, b, [](f32 x, f32 y, f32 z) { return std::fma(x, y, z); });
}
u64 PPC_PsMsub(u64 a, u64 c, u64 b) {
  return Each(a, c, b, [](f32 x, f32 y, f32 z) { return std::fma(x, y, -z); });
}
u64 PPC_PsNmadd(u64 a, u64 c, u64 b) {
  // The negation follows the rounding, and a NaN result is left out of it.
  return Each(a, c, b, [](f32 x, f32 y, f32 z) { return PpcNegateUnlessNan(std::fma(x, y, z)); });
}
u64 PPC_PsNmsub(u64 a, u64 c, u64 b) {
  return Each(a, c, b, [](f32 x, f32 y, f32 z) { return PpcNegateUnlessNan(std::fma(x, y, -z)); });
}
u64 PPC_PsMadds0(u64 a, u64 c, u64 b) { return PPC_PsMadd(a, Both0(c), b); }
u64 PPC_PsMadds1(u64 a, u64 c, u64 b) { return PPC_PsMadd(a, Both1(c), b); }
u64 PPC_PsMuls0(u64 a, u64 c) { return PPC_PsMul(a, Both0(c)); }
u64 PPC_PsMuls1(u64 a, u64 c) { return PPC_PsMul(a, Both1(c)); }

// The sum goes to ps0 here and to ps1 in PPC_PsSum1; c supplies the half that isn't summed.
u64 PPC_PsSum0(u64 a, u64 b, u64 c) { return PpcMakePair(Sum(a, b), PassThrough(PpcPs1(c))); }
u64 PPC_PsSum1(u64 a, u64 b, u64 c) { return PpcMakePair(PassThrough(PpcPs0(c)), Sum(a, b)); }

// Chooses for each half by the sign of y: -0 compares as >= 0 and takes x, while a NaN fails the
// comparison and takes z. The chosen bits are masked in, not computed, so they arrive unchanged.
u64 PPC_PsSel(u64 x, u64 y, u64 z) {
  return ((PpcPs0(y) >= 0 ? x : z) & kHigh) | ((PpcPs1(y) >= 0 ? x : z) & kLow);
}

// This and the next two work on the sign bits alone, so they neither round nor treat NaNs apart.
u64 PPC_PsNeg(u64 value) { return value ^ kSigns; }
u64 PPC_PsAbs(u64 value) { return value & ~kSigns; }
u64 PPC_PsNabs(u64 value) { return value | kSigns; }
u64 PPC_PsMr(u64 value) { return value; }

// The first digit in these four names tells which half of a goes on top, the second which half of
// b goes below.
u64 PPC_PsMerge00(u64 a, u64 b) { return (a & kHigh) | (b >> 32); }
u64 PPC_PsMerge01(u64 a, u64 b) { return (a & kHigh) | (b & kLow); }
u64 PPC_PsMerge10(u64 a, u64 b) { return (a << 32) | (b >> 32); }
u64 PPC_PsMerge11(u64 a, u64 b) { return (a << 32) | (b & kLow); }

u64 PPC_PsFromScalar(f64 value) {
  const f32 single = static_cast<f32>(value);
  return PpcMakePair(single, single);
}
f64 PPC_PsToScalar(u64 value) { return PpcPs0(value); }

u64 PPC_PsRsqrte(u64 value) {
  // Each half goes through the double-precision estimate and is then narrowed to single.
  return PpcMakePair(static_cast<f32>(PPC_Frsqrte(PpcPs0(value))),
                     static_cast<f32>(PPC_Frsqrte(PpcPs1(value))));
}
