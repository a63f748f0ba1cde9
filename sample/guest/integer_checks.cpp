// Integer arithmetic where the console's processor has rules of its own.
#include "sample_calls.h"

G(80012000) {
  const Frame frame(c, 0x20);

  Check(c, 0x101, PpcDivideSigned(7, 0), 0);
  Check(c, 0x102, PpcDivideSigned(static_cast<u32>(-7), 0), 0xFFFFFFFF);
  Check(c, 0x103, PpcDivideSigned(0x80000000, 0xFFFFFFFF), 0xFFFFFFFF);

  // The summary overflow bit joins every comparison.
  c->xer |= kXerSummaryOverflow;
  const u32 equal = PpcCompareSigned(4, 4, c->xer);
  c->xer &= ~kXerSummaryOverflow;
  Check(c, 0x104, equal, kCrEqual | kCrSummary);

  // lwzu r5, 4(r4) from the last word of the address space reads its first word: the disc's name.
  r(4) = 0xFFFFFFFC;
  r(4) += 4;
  r(5) = lw(r(4));
  const u32 word = r(5);
  const u32 pointer = r(4);
  Check(c, 0x105, word, 0x5158374E);
  Check(c, 0x106, pointer, 0);

  // A copy through guest memory, byte by byte.
  sw(r(1) + 8, 0x01020304);
  r(3) = r(1) + 13;
  r(4) = r(1) + 8;
  r(5) = 4;
  CALL(80004000);
  Check(c, 0x107, lw(r(1) + 13), 0x01020304);
}
