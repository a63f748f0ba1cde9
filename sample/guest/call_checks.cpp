// The ways from one guest function to another, and what each keeps of the caller's registers.
#include "sample_calls.h"

namespace {

constexpr u32 kSwitchTable = 0x80575FA0;

void OverwriteFloats(CpuContext* c) {
  for (u32 n = 14; n < 32; ++n) c->fpr[n] = 0xBAD0000000000000 | n;
}

void FillFloats(CpuContext* c) {
  for (u32 n = 14; n < 32; ++n) c->fpr[n] = 0x1000000000000000 | n;
}

// Bit n set: fn holds what FillFloats left in it.
u32 KeptFloats(CpuContext* c) {
  u32 kept = 0;
  for (u32 n = 14; n < 32; ++n) {
    if (c->fpr[n] == (0x1000000000000000 | n)) kept |= 1u << n;
  }
  return kept;
}

}  // namespace

G(80012020) {
  OverwriteFloats(c);
  r(3) = 0x20;
}
G(80012024) {
  OverwriteFloats(c);
  r(3) = 0x24;
}

// One branch to a function with a stub; it may be called without a context.
G(803037E0) { BranchToKnownTranslatedCpuTarget<0x802FF448>(c); }
G(802FF448) {
  OverwriteFloats(c);
  r(3) += 1;
}
// One branch to a function without.
G(803037E8) { TAIL(802FF9AC); }
G(802FF9AC) { r(3) += 2; }

// r3 = 0..3 chooses a case through a table of code addresses; the last one lies elsewhere.
G(80012040) {
  c->ctr = lw(kSwitchTable + r(3) * 4);
  switch (c->ctr) {
    case 0x80012044: r(3) = 10; return;
    case 0x80012048: r(3) = 11; return;
    case 0x8001204C: r(3) = 12; return;
    default: InvokeIndirectJump(c->ctr, c);
  }
}
G(80012050) { r(3) = 13; }

G(80012030) {
  const Frame frame(c, 0x20);

  FillFloats(c);
  STUB(80012020);
  Check(c, 0x301, KeptFloats(c), 0x80000000);
  FillFloats(c);
  STUB(80012024);
  Check(c, 0x302, KeptFloats(c), 0xE1B7C000);
  FillFloats(c);
  ICALL(0x80012024);
  const u32 result = r(3);
  Check(c, 0x303, KeptFloats(c), 0xE1B7C000);
  Check(c, 0x304, result, 0x24);

  FillFloats(c);
  r(3) = 5;
  CALL(803037E0);
  CALL(803037E8);
  Check(c, 0x305, r(3), 8);
  Check(c, 0x306, KeptFloats(c), 0xC0000000);

  for (u32 i = 0; i < 4; ++i) {
    r(3) = i;
    CALL(80012040);
    Check(c, 0x307 + i, r(3), 10 + i);
  }
}
