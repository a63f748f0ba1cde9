// The floating-point status and control register. Arithmetic never changes it; only these do.
#include "ppc_helpers.h"

namespace {

// FEX and VX summarise other bits: no instruction writes them from an operand.
constexpr u32 kSummaryBits = 0x60000000;
constexpr u32 kVx = 0x20000000;
constexpr u32 kFex = 0x40000000;
constexpr u32 kInvalidOperationBits = 0x01F80700;
// Bits that mcrfs leaves alone: the summaries, the result flags, the enables, NI and RN.
constexpr u32 kNotExceptionBits = 0x6007F8FF;

constexpr u32 FieldMask(u32 field) { return 0xF0000000u >> (4 * (field & 7)); }

void ReplaceBits(CpuContext& context, u32 mask, u32 value) {
  context.fpscr = (context.fpscr & ~mask) | (value & mask);
  VrkApplyHostNiMode(context.fpscr);
}

}  // namespace

void PPC_Mtfsf(u32 fieldMask, f64 value) {
  if ((fieldMask & 0xFF) == 0) return;
  u32 mask = 0;
  for (u32 field = 0; field < 8; ++field) {
    if ((fieldMask & (0x80u >> field)) != 0) mask |= FieldMask(field);
  }
  ReplaceBits(*CurrentCpuContext(), mask & ~kSummaryBits,
              static_cast<u32>(std::bit_cast<u64>(value)));
}

void PPC_Mtfsfi(u32 field, u32 immediate) {
  const u32 value = (immediate & 0xF) << (28 - 4 * (field & 7));
  ReplaceBits(*CurrentCpuContext(), FieldMask(field) & ~kSummaryBits, value);
}

void PPC_Mtfsb1(u32 bit) {
  CpuContext& context = *CurrentCpuContext();
  const u32 mask = 0x80000000u >> (bit & 0x1F);
  if ((mask & kSummaryBits) == 0) ReplaceBits(context, mask, mask);
}

void PPC_Mtfsb0(u32 bit) { ReplaceBits(*CurrentCpuContext(), 0x80000000u >> (bit & 0x1F), 0); }

f64 PPC_Mffs() { return PpcIntegerPattern(CurrentCpuContext()->fpscr); }

void PPC_Mcrfs(u32 crField, u32 fpscrField) {
  CpuContext* context = g_currentCpuContext;
  if (!context) return;
  context->cr = PpcWithCrField(context->cr, crField, PpcCrField(context->fpscr, fpscrField));
  u32 fpscr = context->fpscr & ~(FieldMask(fpscrField) & ~kNotExceptionBits);
  fpscr &= ~kSummaryBits;
  if ((fpscr & kInvalidOperationBits) != 0) fpscr |= kVx;
  // The exceptions VX, OX, UX, ZX, XX lie 22 bits above their enables.
  if (((fpscr >> 22) & fpscr & 0xF8) != 0) fpscr |= kFex;
  context->fpscr = fpscr;
}

f64 PPC_Fctiw(f64 value) {
  switch (CurrentCpuContext()->fpscr & 3) {
    case 0: return PpcSaturateToInteger(std::nearbyint(value));  // ties to even
    case 1: return PpcSaturateToInteger(std::trunc(value));
    case 2: return PpcSaturateToInteger(std::ceil(value));
    default: return PpcSaturateToInteger(std::floor(value));
  }
}
