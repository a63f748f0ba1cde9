// The console's clocks, in ticks of 60.75 MHz. A game may look again and again until it is late
// enough, so time passes here for the devices, too.
#include "diagnostics/memory_error_log.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/passing_time.h"
#include "interrupts/alarms.h"

void OS__GetTime_HLE(CpuContext* context) {
  if (!context) return;
  const GuestCall call(context);
  LetTimePass();
  call.ReturnWide(OsHleInternal::ReadTimeBase());
}

u32 OS____GetSystemTime_801aad7c() {
  LetTimePass();
  u64 time;
  try {
    time = OsHleInternal::ReadSystemTime();
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "OS____GetSystemTime_801aad7c", violation);
    time = OsHleInternal::ReadTimeBase();
  }
  GuestCall(CurrentCpuContext()).ReturnWide(time);
  return static_cast<u32>(time >> 32);
}
