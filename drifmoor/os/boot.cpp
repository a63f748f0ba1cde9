// What the operating system finds out and sets up when the game starts.
#include <cstdio>

#include "diagnostics/trace_budget.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/os_records.h"
#include "interrupts/interrupts.h"

namespace {

// Words in the small data of the calling code.
struct StateManager {
  u32 base;  // r13

  Field<u32> Ready() const { return {base - 0x62CC}; }
  Field<u32> FirstDevice() const { return {base - 0x62C8}; }
  Field<u32> SecondDevice() const { return {base - 0x62C4}; }
  Field<u32> PowerCallbackSet() const { return {base - 0x62C0}; }
  Field<u32> PowerCallback() const { return {base - 0x62B8}; }
};

}  // namespace

void __init_hardware_80006348() {
  std::fputs("[os] __init_hardware_80006348 called (stubbed)\n", stderr);
}

void OS____PSInit_801a04a0() {
  std::fputs("[os] OS____PSInit_801a04a0 called (stubbed)\n", stderr);
}

u32 OS____InitMemoryProtection_801a7dfc(u32 r3) {
  std::fprintf(stderr, "[os] OS____InitMemoryProtection_801a7dfc called (stubbed): r3=0x%x\n", r3);
  return 0;
}

u32 OS__GetConsoleType_8019f33c() {
  constexpr Field<u32> kMem2Size{0x80003118};
  const u32 size = kMem2Size;
  // Only exactly 64 MB (0x04000000) gives 0x12. Any other size, 0 included, gives the other type.
  const u32 type = size == 0x04000000 ? 0x12 : 0x10000012;
  static TraceBudget log(1);
  if (log.Take()) {
    std::fprintf(stderr, "[os] OSGetConsoleType: MEM2=%u MB, returning 0x%x\n", size >> 20, type);
  }
  return type;
}

u32 OSGetResetCode_801a8a50() {
  static TraceBudget log(1);
  if (log.Take()) {
    std::fputs("[os] OSGetResetCode_801a8a50 called: returning 0 (Cold Boot)\n", stderr);
  }
  return 0;
}

u32 __OSInitSTM_HLE_801ab848(CpuContext* context) {
  const GuestCall call(context);
  const StateManager manager{g_currentCpuContext->gpr[13]};
  // With r13 at 0 the first address would wrap round to 0xFFFF9D34, so nothing is written. The
  // game is still told 1, as after a normal start.
  if (manager.base == 0) {
    std::fputs("[os] __OSInitSTM: Warning - R13 is 0, cannot write state.\n", stderr);
    return 1;
  }
  std::fputs("[os] __OSInitSTM_HLE_801ab848 called: initializing STM state\n", stderr);
  manager.Ready() = 1;
  manager.FirstDevice() = 0x00535401;
  manager.SecondDevice() = 0x00535402;
  return 1;
}

// Exchanges the callback for a new one and answers the old one. The default stands for "none" on
// both sides: a 0 from the game stores the default, and a stored default is answered as 0. If
// 0x80010000 is set over the default, the answer is 0; if 0 is set next, the answer is 0x80010000
// and the default is back.
void OSSetPowerCallback_801ab75c(CpuContext* context) {
  constexpr u32 kDefaultCallback = 0x801ABC0C;  // the game's own
  const GuestCall call(context);
  const u32 callback = call.Argument(0);
  std::fprintf(stderr, "[os] OSSetPowerCallback_801ab75c called: newCB=0x%x\n", callback);
  const StateManager manager{g_currentCpuContext->gpr[13]};
  // Stays so if the word isn't in guest memory, and the answer is then 0.
  u32 before = kDefaultCallback;
  // Reading the old callback and storing the new one must not be split by an interrupt. The
  // earlier level is kept, and restored below, because the caller may have had interrupts off
  // already.
  const u32 level = OS__DisableInterrupts_801a65ac();
  if (Memory::Contains(manager.PowerCallback().address, 4)) {
    before = manager.PowerCallback();
    manager.PowerCallback() = callback != 0 ? callback : kDefaultCallback;
    // The flag only goes from 0 to 1; another value that is already there is left alone.
    if (manager.PowerCallbackSet() == 0) manager.PowerCallbackSet() = 1;
  }
  OS__RestoreInterrupts_801a65d4(level);
  call.Return(before == kDefaultCallback ? 0 : before);
}
