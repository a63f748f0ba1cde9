/*
 * Polls sound, retraces and alarms when a millisecond of game time has gone by, then calls the
 * scheduler if a reschedule is wanted. Both steps are skipped while interrupts are off or the
 * scheduler is deferred.
 */
#include "drifmoor/os/passing_time.h"

#include "cpu/game_clock.h"
#include "cpu_context_scope.h"
#include "drifmoor/os/os_records.h"
#include "drifmoor/os/scheduler.h"
#include "interrupts/alarms.h"
#include "interrupts/audio_dma.h"
#include "interrupts/interrupts.h"
#include "interrupts/retrace_clock.h"
#include "os/guest_handlers.h"
#include "os_hooks.h"

namespace {

bool InterruptsMayCome() {
  return OS_HLE_InterruptsEnabled() && !OS_HLE_ShouldDeferKelvaneScheduler();
}

void ServeDevices() {
  constexpr s32 kMostAlarms = 8;
  GuestInterruptCallbackContext interrupted;
  const DeferredGuestCallbacks deferred;
  Audio_HLE_Poll(interrupted.Context());
  VI_HLE_PollRetrace(interrupted.Context());
  OsHleInternal::ProcessAlarmQueue(interrupted.Context(), kMostAlarms);
}

}  // namespace

void LetTimePass() {
  constexpr s64 kMillisecond = 1'000'000;
  static s64 next = 0;
  if (!InterruptsMayCome()) return;
  if (const s64 now = GameNanos(); now >= next) {
    // Counted from now and not from the old deadline, so a long pause is followed by one round,
    // not by a burst.
    next = now + kMillisecond;
    ServeDevices();
  }
  RunWokenThreads();
}

void RunWokenThreads() {
  if (!InterruptsMayCome() || kRescheduleWanted == 0) return;
  // The running thread finds its registers as they are now.
  GuestInterruptCallbackContext interrupted;
  SelectThread(false);
}
