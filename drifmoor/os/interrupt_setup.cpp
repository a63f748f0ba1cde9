// How the game says which interrupts it wants, and who handles them. Their delivery is the
// runtime's (interrupts/interrupts.h).
#include <cstdio>

#include "cpu_context_scope.h"
#include "diagnostics/trace_budget.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/passing_time.h"
#include "interrupts/interrupts.h"
#include "memory/game_addresses.h"
#include "os/guest_handlers.h"

namespace {

constexpr u32 kInterrupts = 32;
// Both words lie in guest memory. A set bit keeps an interrupt out, and unmasking clears it.
constexpr Field<u32> kOsMask{kOsInterruptMaskWord};
constexpr Field<u32> kUserMask{kUserInterruptMaskWord};

u32 g_interruptMask = 0;  // as these functions have left it

// Where the processor has its own flag.
void ShowInRegisters(bool enabled) {
  // Before there is a current context, only the runtime's own state changes.
  if (!g_currentCpuContext) return;
  u32& msr = g_currentCpuContext->msr;
  msr = enabled ? msr | kMsrExternalInterrupts : msr & ~kMsrExternalInterrupts;
}

void SetMaskBits(u32 bits, bool masked) {
  // Bits outside `bits` stay: from 0x6, unmasking 0x2 leaves 0x4.
  g_interruptMask = masked ? g_interruptMask | bits : g_interruptMask & ~bits;
}

}  // namespace

u32 OSDisableInterrupts() {
  // The flag in msr and the runtime's state are changed together, so code that reads either sees
  // the same. No time passes here, unlike in the two functions below.
  ShowInRegisters(false);
  return OS__DisableInterrupts_801a65ac();
}

u32 OSEnableInterrupts() {
  ShowInRegisters(true);
  // Taken before time passes, so that whatever runs then can't alter the result.
  const u32 before = OS__EnableInterrupts_801a65c0();
  LetTimePass();
  return before;
}

u32 OSRestoreInterrupts(u32 level) {
  // Any level but zero counts as on.
  ShowInRegisters(level != 0);
  const u32 before = OS__RestoreInterrupts_801a65d4(level);
  LetTimePass();
  return before;
}

u32 OS____InterruptInit_801a661c(u32 r3, u32 r4, u32 r5, u32 r6, u32 r7, u32 r8) {
  static TraceBudget log(1);
  if (log.Take()) {
    std::fprintf(stderr,
                 "[os] OS____InterruptInit_801a661c called: r3=%u r4=%u r5=%u r6=%u r7=%u r8=%u\n"
                 "[os] OSInterruptInit: skipped hardware MMIO setup; marking interrupts "
                 "initialized\n",
                 r3, r4, r5, r6, r7, r8);
  }
  // The earlier level is not kept, so interrupts are still off when this returns.
  OS__DisableInterrupts_801a65ac();
  // One word of four bytes for each interrupt: the handler of interrupt 3 is at offset 12.
  for (u32 i = 0; i < kInterrupts; ++i) Memory::Write32(kInterruptHandlers + i * 4, 0);
  kOsMask = 0;
  kUserMask = 0;
  g_interruptMask = 0;
  return 0;
}

u32 OS__ExceptionInit_801a00e0(u32 r3, u32 r4, u32 r5, u32 r6, u32 r7, u32 r8, u32 r20) {
  static TraceBudget log(1);
  if (log.Take()) {
    std::fprintf(stderr,
                 "[os] OS__ExceptionInit_801a00e0 called: r3=%u r4=%u r5=%u r6=%u r7=%u r8=%u "
                 "r20=%u\n[os] OSExceptionInit: skipped exception vector setup\n",
                 r3, r4, r5, r6, r7, r8, r20);
  }
  return 0;
}

u32 __OSSetInterruptHandler_801a65f8_hle(u32 interrupt, u32 handler) {
  // Numbers from 32 up would write behind the table. They get 0, the same answer as an empty slot.
  if (interrupt >= kInterrupts) return 0;
  const Field<u32> slot{kInterruptHandlers + interrupt * 4};
  // Has to be read before the store below, which overwrites it in guest memory.
  const u32 before = slot;
  slot = handler;
  return before;
}

u32 __OSUnmaskInterrupts_801a69bc_hle(u32 mask) {
  // Keeps interrupts out while the mask words are read and rewritten.
  const u32 level = OS__DisableInterrupts_801a65ac();
  const u32 before = kOsMask;
  // Only bits that were set in either word count as changed. With mask 0x6, an OS word of 0x5 and
  // a user word of 0, that is 0x4, and the OS word becomes 0x1. The user word isn't written.
  const u32 changed = mask & (before | kUserMask);
  kOsMask = before & ~mask;
  g_interruptMask = kOsMask;
  if (changed != 0) SetInterruptMask_801a66e0(changed, kUserMask | kOsMask);
  OS__RestoreInterrupts_801a65d4(level);
  return before;
}

u32 SetInterruptMask_801a66e0(u32 mask, u32 current) {
  SetMaskBits(mask, current != 0);
  static u32 calls = 0;
  // Logs the first 8 calls, then the 1024th, the 2048th and so on.
  if (calls++ < 8 || calls % 1024 == 0) {
    std::fprintf(stderr,
                 "[os] SetInterruptMask_801a66e0 called: mask=0x%x enable=%u (forcing return 0 to "
                 "break loop)\n",
                 mask, current);
  }
  return 0;
}

u32 OS____MaskInterrupts_801a693c(u32 mask, u32 unmask) {
  static TraceBudget log(5);
  if (log.Take()) {
    std::fprintf(stderr,
                 "[os] OS____MaskInterrupts_801a693c called: mask=0x%x unmask=0x%x (stubbed to "
                 "prevent MMIO verification loop)\n",
                 mask, unmask);
  }
  const u32 before = g_interruptMask;
  // `unmask` serves as a flag: zero sets the bits of `mask`, any other value clears those same
  // bits. The mask words in guest memory stay as they are.
  SetMaskBits(mask, unmask == 0);
  return before;
}
