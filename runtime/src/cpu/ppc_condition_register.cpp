// Condition-register instructions, compares and traps.
#include <stdexcept>

#include "ppc_helpers.h"

namespace {

void SetField(u32 field, u32 value) {
  // Without a current context the field is simply not written, so compares and field moves do
  // nothing then.
  if (CpuContext* context = g_currentCpuContext) {
    context->cr = PpcWithCrField(context->cr, field, value);
  }
}

// The order of the tests matters: a NaN on either side makes less, greater and equal all false, so
// only the unordered case reaches the last arm.
template <typename Float>
void Compare(u32 field, Float a, Float b) {
  SetField(field, a < b ? kCrLess : a > b ? kCrGreater : a == b ? kCrEqual : kCrSummary);
}

}  // namespace

u32 PPC_Cntlzw(u32 value) { return static_cast<u32>(std::countl_zero(value)); }

void PPC_CrSetBit(u32 bit, u32 value) {
  CpuContext* context = g_currentCpuContext;
  if (!context) return;
  // Bit 0 is the most significant one, so bit 2 needs a shift of 29.
  const u32 shift = 31 - (bit & 31);
  context->cr = (context->cr & ~(1u << shift)) | ((value & 1) << shift);
}

void PPC_CrLogical(u32 op, u32 d, u32 a, u32 b) {
  if (!g_currentCpuContext) return;
  const u32 cr = g_currentCpuContext->cr;
  const bool x = ((cr >> (31 - (a & 31))) & 1) != 0;
  const bool y = ((cr >> (31 - (b & 31))) & 1) != 0;
  // Indexed by op: nor, andc, xor, nand, and, eqv, orc, or. Both inputs were read beforehand, so d
  // may name the same bit as a or b.
  const bool results[8] = {!(x || y), x && !y, x != y, !(x && y), x && y, x == y, x || !y, x || y};
  PPC_CrSetBit(d, results[op & 7] ? 1 : 0);
}

void PPC_Mcrf(u32 d, u32 s) {
  if (g_currentCpuContext) SetField(d, PpcCrField(g_currentCpuContext->cr, s));
}

void PPC_Fcmp(u32 crField, f64 a, f64 b) { Compare(crField, a, b); }
void PPC_PsCmpo0(u32 crField, u64 a, u64 b) { Compare(crField, PpcPs0(a), PpcPs0(b)); }
void PPC_PsCmpu0(u32 crField, u64 a, u64 b) { Compare(crField, PpcPs0(a), PpcPs0(b)); }
void PPC_PsCmpo1(u32 crField, u64 a, u64 b) { Compare(crField, PpcPs1(a), PpcPs1(b)); }
void PPC_PsCmpu1(u32 crField, u64 a, u64 b) { Compare(crField, PpcPs1(a), PpcPs1(b)); }

void PPC_TrapWord(u32 to, u32 a, u32 b) {
  const s32 x = static_cast<s32>(a), y = static_cast<s32>(b);
  // Signed and unsigned order are judged apart: a = 0xFFFFFFFF and b = 1 give 0x10 | 0x01 = 0x11,
  // so a mask of 0x04 doesn't trap.
  const u32 holds = (x < y ? 0x10 : 0) | (x > y ? 0x08 : 0) | (a == b ? 0x04 : 0) |
                    (a < b ? 0x02 : 0) | (a > b ? 0x01 : 0);
  if ((to & holds) != 0) throw std::runtime_error("PowerPC trap condition fired");
}
