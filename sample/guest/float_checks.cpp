// Estimates, single-precision rounding and quantised pairs: exact bits that games depend on.
#include "sample_calls.h"

namespace {

u64 Bits(f64 value) { return std::bit_cast<u64>(value); }

}  // namespace

G(80012010) {
  const Frame frame(c, 0x20);

  Check64(c, 0x201, Bits(PpcFresInline(1.0)), 0x3FEFFF0000000000);
  Check64(c, 0x202, Bits(PpcFresInline(0x1p-130)), 0x47EFFFFFE0000000);
  Check64(c, 0x203, Bits(PpcFresInline(0x1p127)), 0);
  Check64(c, 0x204, Bits(PPC_Frsqrte(1.0)), 0x3FEFFE8000000000);
  Check64(c, 0x205, Bits(PPC_Frsqrte(2.0)), 0x3FE69FA000000000);
  Check64(c, 0x206, Bits(PPC_Frsqrte(4.0)), 0x3FDFFE8000000000);
  Check64(c, 0x207, Bits(PPC_Frsqrte(-1.0)), kDefaultNan);
  Check64(c, 0x208, Bits(PpcFmulsInline(1.5, 1.0 + 0x1p-25)), 0x3FF8000020000000);

  const u32 scratch = r(1) + 8;
  stfs(scratch, 0x1p-130);
  Check(c, 0x209, lw(scratch), 0x00080000);

  c->gqr[5] = 0x00070007;  // signed halfwords
  sw(scratch, 0xFFFE0003);
  const u64 pair = Guest::PsqLoad<0, 5>(c->gqr[5], scratch);
  Check(c, 0x20A, static_cast<u32>(pair >> 32), std::bit_cast<u32>(-2.0f));
  Check(c, 0x20B, static_cast<u32>(pair), std::bit_cast<u32>(3.0f));

  c->gqr[6] = 0x3D043D04;  // unsigned bytes, an eighth of the value
  Guest::PsqStore<0, 6>(c->gqr[6], scratch, PpcMakePair(20.0f, 2047.0f));
  // What the compiler can't know after the next call.
  SetFprDouble(*c, 1, 1 + 0x1p-30);
  SetFprDouble(*c, 2, 1 + 0x1p-30);
  SetFprDouble(*c, 3, 1 + 0x1p-29);
  SetFprDouble(*c, 4, -(1 + 0x1p-29));
  Check(c, 0x20C, lhz(scratch), 0x02FF);

  // The products lose their last bits, unless a compiler fuses these neighbours.
  const f64 difference = FprDouble(*c, 1) * FprDouble(*c, 1) - FprDouble(*c, 3);
  const f64 sum = FprDouble(*c, 2) * FprDouble(*c, 2) + FprDouble(*c, 4);
  SetFprDouble(*c, 5, difference);
  SetFprDouble(*c, 6, sum);
  Check64(c, 0x20D, c->fpr[5], 0);
  Check64(c, 0x20E, c->fpr[6], 0);
}
