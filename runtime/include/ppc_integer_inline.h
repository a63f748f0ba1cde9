// The integer rules that translated code inlines: condition fields, carries, shifts, division.
//
// Translated functions hold CR and XER in locals and pass them here; nothing touches a context.
#pragma once

#include <bit>

#include "platform/types.h"

inline constexpr u32 kXerSummaryOverflow = 0x80000000;
inline constexpr u32 kXerOverflow = 0x40000000;
inline constexpr u32 kXerCarry = 0x20000000;

inline constexpr u32 kCrLess = 8;
inline constexpr u32 kCrGreater = 4;
inline constexpr u32 kCrEqual = 2;
inline constexpr u32 kCrSummary = 1;  // SO after integer compares, "unordered" after float ones

// ---- Condition register: field 0 is the top nibble

[[gnu::always_inline]] constexpr u32 PpcCrField(u32 cr, u32 field) { return (cr >> (28 - 4 * (field & 7))) & 0xF; }

[[gnu::always_inline]] constexpr u32 PpcWithCrField(u32 cr, u32 field, u32 value) {
  const u32 shift = 28 - 4 * (field & 7);
  return (cr & ~(0xFu << shift)) | (value << shift);
}

// cmpw, cmpwi; the record forms compare their result with 0.
[[gnu::always_inline]] constexpr u32 PpcCompareSigned(u32 a, u32 b, u32 xer) {
  const s32 x = static_cast<s32>(a), y = static_cast<s32>(b);
  return (x < y ? kCrLess : x > y ? kCrGreater : kCrEqual) | (xer >> 31);
}

// cmplw, cmplwi
[[gnu::always_inline]] constexpr u32 PpcCompareUnsigned(u32 a, u32 b, u32 xer) {
  return (a < b ? kCrLess : a > b ? kCrGreater : kCrEqual) | (xer >> 31);
}

// ---- Carry

[[gnu::always_inline]] constexpr u32 PpcWithCarry(u32 xer, bool carry) {
  return (xer & ~kXerCarry) | (carry ? kXerCarry : 0);
}

[[gnu::always_inline]] constexpr u32 PpcCarry(u32 xer) { return (xer >> 29) & 1; }

// All carrying forms are additions: addc a b 0; adde a b CA; addme a ~0 CA; addze a 0 CA;
// subfc ~a b 1; subfe ~a b CA; subfme ~a ~0 CA; subfze ~a 0 CA.
[[gnu::always_inline]] constexpr u32 PpcAddCarrying(u32 a, u32 b, u32 carryIn, u32& xer) {
  const u64 sum = u64{a} + b + carryIn;
  xer = PpcWithCarry(xer, (sum >> 32) != 0);
  return static_cast<u32>(sum);
}

// A negative value that loses a 1 bit; a shift of 32 or more loses them all.
[[gnu::always_inline]] constexpr bool PpcShiftRightCarries(u32 value, u32 shift) {
  const u32 lost = (shift & 0x20) ? ~0u : (1u << (shift & 0x1F)) - 1;
  return static_cast<s32>(value) < 0 && (value & lost) != 0;
}

// sraw, srawi
[[gnu::always_inline]] constexpr u32 PpcShiftRightAlgebraic(u32 value, u32 shift, u32& xer) {
  xer = PpcWithCarry(xer, PpcShiftRightCarries(value, shift));
  return static_cast<u32>(static_cast<s32>(value) >> ((shift & 0x20) ? 31 : (shift & 0x1F)));
}

// ---- Shifts, rotation, division

// slw, srw
[[gnu::always_inline]] constexpr u32 PpcShiftLeft(u32 value, u32 shift) {
  return (shift & 0x20) ? 0 : value << (shift & 0x1F);
}
[[gnu::always_inline]] constexpr u32 PpcShiftRight(u32 value, u32 shift) {
  return (shift & 0x20) ? 0 : value >> (shift & 0x1F);
}

// Bits begin..end counted from the most significant; wraps when begin is past end.
[[gnu::always_inline]] constexpr u32 PpcRotateMask(u32 begin, u32 end) {
  const u32 fromBegin = 0xFFFFFFFFu >> begin;
  const u32 toEnd = 0xFFFFFFFFu << (31 - end);
  return begin <= end ? (fromBegin & toEnd) : (fromBegin | toEnd);
}

// rlwinm, rlwnm
[[gnu::always_inline]] constexpr u32 PpcRotateAndMask(u32 value, u32 shift, u32 begin, u32 end) {
  return std::rotl(value, static_cast<int>(shift & 0x1F)) & PpcRotateMask(begin, end);
}

// rlwimi: the unmasked bits of the target stay.
[[gnu::always_inline]] constexpr u32 PpcRotateInsert(u32 target, u32 value, u32 shift, u32 begin, u32 end) {
  const u32 mask = PpcRotateMask(begin, end);
  return (target & ~mask) | (std::rotl(value, static_cast<int>(shift & 0x1F)) & mask);
}

[[gnu::always_inline]] constexpr bool PpcDivisionOverflows(u32 a, u32 b) {
  return b == 0 || (a == 0x80000000 && b == 0xFFFFFFFF);
}

// divw: no trap; without a quotient the result is the dividend's sign.
[[gnu::always_inline]] constexpr u32 PpcDivideSigned(u32 a, u32 b) {
  if (PpcDivisionOverflows(a, b)) return static_cast<s32>(a) < 0 ? 0xFFFFFFFF : 0;
  return static_cast<u32>(static_cast<s32>(a) / static_cast<s32>(b));
}

// divwu
[[gnu::always_inline]] constexpr u32 PpcDivideUnsigned(u32 a, u32 b) { return b == 0 ? 0 : a / b; }
