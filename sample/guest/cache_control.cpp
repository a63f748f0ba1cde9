// The data cache, which only the renderer's copies of memory still depend on, and the locked cache.
#include "guest_system.h"

namespace {

// Tells the host about the range when the function is left, by an exception too.
class KelvaneDcRangeNotify {
 public:
  explicit KelvaneDcRangeNotify(CpuContext* c) : address_(r(3)), length_(r(4)) {}
  ~KelvaneDcRangeNotify() { KelvaneNotifyGuestDcRange(address_, length_); }
  KelvaneDcRangeNotify(const KelvaneDcRangeNotify&) = delete;
  KelvaneDcRangeNotify& operator=(const KelvaneDcRangeNotify&) = delete;

 private:
  u32 address_;
  u32 length_;
};

u32 LineCount(CpuContext* c) { return ((r(3) & 31) + r(4) + 31) / 32; }

// What is left of a loop over cache lines whose instruction has no effect.
void SkipLines(CpuContext* c) {
  const u32 lines = LineCount(c);
  r(3) += lines * 32;
  r(4) = lines;
  c->ctr = 0;
}

}  // namespace

// Flush and store r4 bytes from r3.
G(804DF8F4) {
  const KelvaneDcRangeNotify notify(c);
  if (r(4) == 0) return;
  SkipLines(c);
  OSSystemCall();
}
G(804DF924) {
  const KelvaneDcRangeNotify notify(c);
  if (r(4) == 0) return;
  SkipLines(c);
  OSSystemCall();
}

// Flush without waiting.
G(804DF954) {
  const u32 address = r(3);
  const u32 length = r(4);
  if (length != 0) SkipLines(c);
  KelvaneNotifyGuestDcRange(address, length);
}

// Zero whole lines.
G(804DF980) {
  const KelvaneDcRangeNotify notify(c);
  if (r(4) == 0) return;
  const u32 lines = LineCount(c);
  for (u32 i = 0; i < lines; ++i) memset_zero_32((r(3) & ~31u) + i * 32);
  SkipLines(c);
}

// Invalidate: nothing was written, so nobody needs to know.
G(804DF8C8) {
  if (r(4) != 0) SkipLines(c);
}

G(804C5020) { OSSystemCall(); }

// Switches the locked cache on, 16 KiB at 0xE0000000.
G(804DFA04) {
  c->msr |= 0x1000;
  c->hid2 |= 0x100F0000;
  PPC_WriteSpr(543, 0xE0000002);
  PPC_WriteSpr(542, 0xE00001FE);
  for (u32 line = 0; line < 512; ++line) memset_zero_32(0xE0000000 + line * 32);
}

// Stores r5 blocks of 32 bytes from the locked cache at r4 to memory at r3.
G(804DFB30) {
  constexpr u32 kDmaUpper = 922;
  constexpr u32 kDmaLower = 923;
  PPC_WriteSpr(kDmaUpper, (r(3) & 0x1FFFFFFF) | ((r(5) >> 2) & 0x1F));
  PPC_WriteSpr(kDmaLower, r(4) | (r(5) & 3) << 2 | 2);
}
