// Calls by which the game waits for its alarms without sleeping. Nothing interrupts it here, so
// these are moments to fire those that are due.
#include <cstdio>

#include "cpu_context_scope.h"
#include "diagnostics/memory_error_log.h"
#include "diagnostics/trace_budget.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/os/functions.h"
#include "interrupts/alarms.h"
#include "memory/game_addresses.h"
#include "os/guest_handlers.h"

namespace {

constexpr s32 kMostAlarms = 32;

void ReportMissingAlarms() {
  static TraceBudget log(1);
  if (kGame.alarmQueueHead.address != 0 || !log.Take()) return;
  std::fputs(
      "[os] The game has set an alarm, which can never ring: where this game keeps its alarms "
      "isn't known. Add alarmQueueHead, alarmQueueTail, insertAlarmRoutine and "
      "decrementerCallback to drifmoor/game_addresses.cpp\n",
      stderr);
}

}  // namespace

// Sets the decrementer to the time of the next alarm.
u32 PPCMtdec_8012e594() {
  static TraceBudget log(4);
  if (log.Take()) {
    std::fputs("[os] PPCMtdec called (stubbed) - Move To Decrementer\n", stderr);
  }
  ReportMissingAlarms();
  CpuContext* const context = g_currentCpuContext ? g_currentCpuContext : GetPersistentCpuContext();
  return OsHleInternal::ProcessAlarmQueue(context, kMostAlarms);
}

// Whether the library of the players' faces is busy.
u32 RFLiIsWorking_HLE_800bd860() {
  constexpr Field<u32> kLibrary{0x80386298};
  constexpr u32 kBusy = 0x1B34;
  try {
    GuestInterruptCallbackContext callback;
    const DeferredGuestCallbacks deferred;
    OsHleInternal::ProcessAlarmQueue(callback.Context(), kMostAlarms);
    return kLibrary != 0 ? Memory::Read32(kLibrary + kBusy) : 0;
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "RFLiIsWorking", violation);
    return 0;
  }
}
