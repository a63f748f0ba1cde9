// Saving and loading the registers of guest threads.
#include "guest_system.h"

// Saves the running thread's registers into record r3; r3 = 0. The thread that is loaded again
// continues after this call with r3 = 1.
G(804E0144) {
  const u32 record = r(3);
  Guest::StoreWords(record + 13 * 4, &r(13), 19);
  Guest::StoreWords(record + Thread::kGqr + 4, &c->gqr[1], 7);
  sw(record + Thread::kCr, c->cr);
  sw(record + Thread::kLr, c->lr);
  sw(record + Thread::kSrr0, c->lr);
  sw(record + Thread::kSrr1, c->msr);
  sw(record + Thread::kCtr, c->ctr);
  sw(record + Thread::kXer, c->xer);
  sw(record + Thread::kR1, r(1));
  sw(record + 2 * 4, r(2));
  sw(record + Thread::kR3, 1);
  r(3) = 0;
}

// Loads record r3. The host continues the stack of that thread, so the return leads into it.
G(804E01C4) {
  if (OS_HLE_ShouldDeferKelvaneScheduler()) return;
  OS_HLE_KelvaneTransferContext(c);
  OS_HLE_TraceKelvaneContextLoad(c);

  constexpr u32 kDisableInterrupts = 0x804E3CBC;  // interrupted inside, it starts over
  const u32 record = r(3);
  const u32 resumed = lw(record + Thread::kSrr0);
  if (resumed > kDisableInterrupts && resumed < kDisableInterrupts + 12) {
    sw(record + Thread::kSrr0, kDisableInterrupts);
  }
  Guest::LoadWords(record, &r(0), 3);
  const u32 state = lhz(record + Thread::kContextState);
  if ((state & 2) != 0) {
    sth(record + Thread::kContextState, state & ~2u);
    Guest::LoadWords(record + 5 * 4, &r(5), 27);
  } else {
    Guest::LoadWords(record + 13 * 4, &r(13), 19);
  }
  Guest::LoadWords(record + Thread::kGqr + 4, &c->gqr[1], 7);
  c->cr = lw(record + Thread::kCr);
  c->lr = lw(record + Thread::kLr);
  c->ctr = lw(record + Thread::kCtr);
  c->xer = lw(record + Thread::kXer);
  c->srr0 = lw(record + Thread::kSrr0);
  c->srr1 = lw(record + Thread::kSrr1);
  r(4) = lw(record + 4 * 4);
  r(3) = lw(record + Thread::kR3);
  c->msr = c->srr1;
}

// Clears record r3.
G(804E0304) {
  sth(r(3) + Thread::kMode, 0);
  sth(r(3) + Thread::kContextState, 0);
  if (lw(kFloatOwner) == r(3)) sw(kFloatOwner, 0);
}

// Prepares record r3 to start at r4 on the stack r5.
G(804E0328) {
  sw(r(3) + Thread::kSrr0, r(4));
  sw(r(3) + Thread::kR1, r(5));
  sw(r(3) + Thread::kSrr1, 0x9032);
  sw(r(3) + Thread::kCr, 0);
  sw(r(3) + Thread::kXer, 0);
  sw(r(3) + 2 * 4, r(2));
  sw(r(3) + 13 * 4, r(13));
  for (u32 n = 3; n < 32; ++n) {
    if (n != 13) sw(r(3) + n * 4, 0);
  }
  for (u32 n = 0; n < 8; ++n) sw(r(3) + Thread::kGqr + n * 4, 0);
  TAIL(804E0304);
}

// Makes record r3 the current one.
G(804E00DC) {
  sw(kCurrentContext, r(3));
  sw(0x800000C0, r(3) & 0x3FFFFFFF);
  const u32 resumeState = lw(r(3) + Thread::kSrr1);
  if (lw(kFloatOwner) == r(3)) {
    sw(r(3) + Thread::kSrr1, resumeState | 0x2000);
  } else {
    sw(r(3) + Thread::kSrr1, resumeState & ~0x2000u);
    c->msr &= ~0x2000u;
  }
  c->msr |= 2;
}

G(804E0138) { r(3) = lw(kCurrentContext); }

// Saves the floating-point registers into record r5, as doubles and, when the processor has them
// switched on, as pairs.
G(804DFFAC) {
  sth(r(5) + Thread::kContextState, lhz(r(5) + Thread::kContextState) | 1);
  for (u32 n = 0; n < 32; ++n) sd(r(5) + Thread::kFpr + n * 8, c->fpr[n]);
  sd(r(5) + Thread::kFpscr, std::bit_cast<u64>(PPC_Mffs()));
  if ((c->hid2 & 0x20000000) == 0) return;
  for (u32 n = 0; n < 32; ++n) {
    Guest::PsqStore<0, 0>(c->gqr[0], r(5) + Thread::kPairs + n * 8, c->fpr[n]);
  }
}

// Loads them from record r4, when they were saved there.
G(804DFE88) {
  if ((lhz(r(4) + Thread::kContextState) & 1) == 0) return;
  PPC_Mtfsf(0xFF, Guest::LoadFloat64(r(4) + Thread::kFpscr));
  for (u32 n = 0; n < 32; ++n) c->fpr[n] = ld(r(4) + Thread::kFpr + n * 8);
}
