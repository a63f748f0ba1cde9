// What a recompiler writes, in small: one game function that calls another one by its address, with
// the loose ends that generated code has.
#include "functions.h"
#include "guest_access.h"
#include "os_hooks.h"
#include "ppc_helpers.h"

// r3 = the sum of the r4 words at r3
extern "C" void func_80012000(CpuContext* ctx) {
  u32 r0, r3 = ctx->gpr[3], r4 = ctx->gpr[4], r5 = 0;
  int cr0;
loc_80012004:
  r5 += Guest::Load<u32>(r3);
  r3 += 4;
  if (--r4 != 0) goto loc_80012004;
loc_80012018:
  ctx->gpr[3] = r5;
}

extern "C" void func_80006320(CpuContext* ctx) {
  s32 unused;
  for (s32 frame = 0; frame < 30u; ++frame) VI_HLE_PollRetraceGuestSpin(ctx);
  ctx->gpr[3] = 0x806781C0;
  ctx->gpr[4] = 3;
  ctx->lr = 0x80006330;
  InvokeIndirectCpu(Guest::Load<u32>(0x806781CC), ctx);
  PPC_TrapWord(0x18, ctx->gpr[3], 6);  // ends the game when it isn't 6
  ctx->gpr[3] = 0;
}
