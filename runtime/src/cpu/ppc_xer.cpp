// The forms of integer instructions that record carry and overflow in the current context's XER.
// Without a context they compute their result all the same.
#include "ppc_helpers.h"

namespace {

u32 CurrentXer() { return g_currentCpuContext ? g_currentCpuContext->xer : 0; }

void SetCurrentXer(u32 xer) {
  if (g_currentCpuContext) g_currentCpuContext->xer = xer;
}

// SO stays set until software clears it.
u32 WithOverflow(u32 xer, bool overflow) {
  return overflow ? xer | kXerOverflow | kXerSummaryOverflow : xer & ~kXerOverflow;
}

// Every add and subtract form is a + b + carry; subtraction complements its first operand.
u32 AddRecording(u32 a, u32 b, u32 carryIn, bool recordsCarry) {
  u32 xer = CurrentXer();
  u32 sum = a + b + carryIn;
  // Also puts the new carry into the local xer, which is stored once below together with the
  // overflow. Without recordsCarry the old carry stays.
  if (recordsCarry) sum = PpcAddCarrying(a, b, carryIn, xer);
  // Overflow means that both operands have the same sign and the sum has the other: 0x7FFFFFFF + 1
  // gives 0x80000000. The sum already contains the carry, so this holds for the extended forms
  // too.
  const bool overflow = (~(a ^ b) & (a ^ sum) & 0x80000000) != 0;
  SetCurrentXer(WithOverflow(xer, overflow));
  return sum;
}

u32 Recording(u32 result, bool overflow) {
  SetCurrentXer(WithOverflow(CurrentXer(), overflow));
  return result;
}

}  // namespace

void PPC_UpdateCarryAdd(u32 a, u32 b, u32 carryIn) {
  u32 xer = CurrentXer();
  // Only the carry written to xer is wanted; the sum is dropped.
  PpcAddCarrying(a, b, carryIn & 1, xer);
  SetCurrentXer(xer);
}

// Carry means "no borrow" for a - b, unsigned: 5 - 3 sets it, 3 - 5 clears it. The operand order
// is the reverse of PPC_Subfo, which computes b - a.
void PPC_UpdateCarrySub(u32 a, u32 b) { SetCurrentXer(PpcWithCarry(CurrentXer(), a >= b)); }

void PPC_UpdateCarryShiftRight(u32 value, u32 shift) {
  SetCurrentXer(PpcWithCarry(CurrentXer(), PpcShiftRightCarries(value, shift)));
}

u32 PPC_GetCarry() { return PpcCarry(CurrentXer()); }

u32 PPC_Addo(u32 a, u32 b) { return AddRecording(a, b, 0, false); }
u32 PPC_Addco(u32 a, u32 b) { return AddRecording(a, b, 0, true); }
// The old carry is read as an argument, before the call records the new one. This lets a 64-bit
// addition run as PPC_Addco on the low words and PPC_Addeo on the high ones.
u32 PPC_Addeo(u32 a, u32 b) { return AddRecording(a, b, PPC_GetCarry(), true); }
// Adding ~0 is adding -1, so the result is a - 1 plus the carry.
u32 PPC_Addmeo(u32 a) { return AddRecording(a, ~0u, PPC_GetCarry(), true); }
u32 PPC_Addzeo(u32 a) { return AddRecording(a, 0, PPC_GetCarry(), true); }
// ~a + b + 1 is b - a: a = 3 and b = 5 give 2.
u32 PPC_Subfo(u32 a, u32 b) { return AddRecording(~a, b, 1, false); }
u32 PPC_Subfco(u32 a, u32 b) { return AddRecording(~a, b, 1, true); }
u32 PPC_Subfeo(u32 a, u32 b) { return AddRecording(~a, b, PPC_GetCarry(), true); }
u32 PPC_Subfmeo(u32 a) { return AddRecording(~a, ~0u, PPC_GetCarry(), true); }
u32 PPC_Subfzeo(u32 a) { return AddRecording(~a, 0, PPC_GetCarry(), true); }
// Overflows only for 0x80000000, which is its own negative.
u32 PPC_Nego(u32 a) { return AddRecording(~a, 0, 1, false); }

u32 PPC_Mullwo(u32 a, u32 b) {
  const s64 product = s64{static_cast<s32>(a)} * static_cast<s32>(b);
  // Overflow when the low word, sign-extended, isn't the full product: 0x10000 * 0x10000 leaves 0
  // and records overflow.
  return Recording(static_cast<u32>(product), product != static_cast<s32>(product));
}

u32 PPC_Divwo(u32 a, u32 b) { return Recording(PpcDivideSigned(a, b), PpcDivisionOverflows(a, b)); }

// An unsigned quotient always fits, so only a zero divisor counts as overflow.
u32 PPC_Divwuo(u32 a, u32 b) { return Recording(PpcDivideUnsigned(a, b), b == 0); }

void PPC_Mcrxr(u32 crField) {
  CpuContext* context = g_currentCpuContext;
  if (!context) return;
  // The four top bits must be copied before the next line clears them.
  context->cr = PpcWithCrField(context->cr, crField, context->xer >> 28);
  context->xer &= 0x0FFFFFFF;
}
