// The console's clocks, in ticks of 60.75 MHz.
#include "diagnostics/memory_error_log.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "interrupts/alarms.h"

void OS__GetTime_HLE(CpuContext* context) {
  if (context) GuestCall(context).ReturnWide(OsHleInternal::ReadTimeBase());
}

u32 OS____GetSystemTime_801aad7c() {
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
