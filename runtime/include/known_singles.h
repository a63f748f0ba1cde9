// Registers that are known to hold a single.
//
// Translated code keeps singles in doubles. Rounded back, picked apart for a store and widened again, each
// instruction would pay for that several times over. Yet in a straight line of loads, sums and products the
// compiler can see which doubles came from singles: such operands are worked on as singles, to the same bits.
// Wherever it can't see that (arguments, loops, builds without optimisation) nothing changes.
#pragma once

#include <bit>

#include "platform/types.h"

// Whether the compiler has proved that the double equals a single. A constant answer: the way not taken vanishes.
[[gnu::always_inline]] inline bool PpcIsKnownSingle(f64 value) {
  const f64 widened = static_cast<f32>(value);
  const bool equal = std::bit_cast<u64>(widened) == std::bit_cast<u64>(value);
  return __builtin_constant_p(equal) && equal;
}

// A known single as an operand of arithmetic. It may still be the very bits that a load found, with a denormal
// that the non-IEEE mode reads as zero, or a signalling NaN: the host's arithmetic treats them as it should.
[[gnu::always_inline]] inline f32 PpcKnownSingle(f64 value) {
  f32 single = static_cast<f32>(value);
  // The compiler would calculate with constants itself, and knows nothing of the non-IEEE mode.
  if (__builtin_constant_p(single)) asm("" : "+x"(single));
  return single;
}

// A known single as it goes to memory. Adding -0.0 makes of those bits what widening them would have made, and
// changes no other value.
[[gnu::always_inline]] inline u32 PpcKnownSingleBits(f64 value) {
  f32 negativeZero = -0.0f;
  asm("" : "+x"(negativeZero));  // the compiler would drop the addition
  return std::bit_cast<u32>(static_cast<f32>(value) + negativeZero);
}
