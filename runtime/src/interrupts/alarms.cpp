/*
 * Fires alarms from the guest's own linked queue in two ways. ProcessAlarmQueue unlinks due
 * records itself, has the game's routine insert periodic ones again and calls their handlers;
 * afterwards it delivers network and NAND completions. FireDueAlarm leaves the queue untouched and
 * runs the game's decrementer handler instead. Both compare a record's fire time with
 * ReadSystemTime and look at the head alone, so they depend on the queue being sorted by fire
 * time.
 */
#include "interrupts/alarms.h"

#include <cstdio>

#include "diagnostics/memory_error_log.h"
#include "diagnostics/trace_budget.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "interrupts/interrupts.h"
#include "ios/guest_completions.h"
#include "memory/game_addresses.h"
#include "os/dispatch_flags.h"
#include "os/guest_handlers.h"
#include "platform/scoped_flag.h"
#include "ppc_helpers.h"

namespace {

// Offsets in the game's alarm record, and its size.
constexpr u32 kHandler = 0x00;
constexpr u32 kFireTime = 0x08;
constexpr u32 kPrevious = 0x10;
constexpr u32 kNext = 0x14;
constexpr u32 kPeriod = 0x18;
constexpr u32 kAlarmSize = 0x30;

thread_local constinit bool t_processing = false;

// An alarm that is linked to itself would fire for ever.
void SanitizeAlarmQueue() {
  const u32 head = kGame.alarmQueueHead.Read();
  if (head == 0 || head != kGame.alarmQueueTail.Read()) return;
  // Reset only when the single entry names itself in both links; a normal single entry is left as
  // it is.
  if (Memory::Read32(head + kPrevious) != head || Memory::Read32(head + kNext) != head) return;
  std::fputs("[os] Alarm queue sentinel detected; resetting to empty before InsertAlarm\n", stderr);
  kGame.alarmQueueHead.Write(0);
  kGame.alarmQueueTail.Write(0);
  Memory::Write32(head + kPrevious, 0);
  Memory::Write32(head + kNext, 0);
}

// Fires the first alarm of the queue when it is due. False: there is none.
bool FireFirstAlarm(CpuContext* context) {
  const u32 alarm = kGame.alarmQueueHead.Read();
  if (alarm == 0 || OsHleInternal::ReadSystemTime() < Memory::Read64(alarm + kFireTime)) {
    return false;
  }
  // Handler and link are read before the record is cleared below; the insert routine and the call
  // need them afterwards.
  const u32 handler = Memory::Read32(alarm + kHandler);
  const u32 next = Memory::Read32(alarm + kNext);
  kGame.alarmQueueHead.Write(next);
  // The next record becomes the head and must lose its link back. With no next record the queue is
  // empty, and the tail is cleared in its place.
  Memory::Write32(next == 0 ? kGame.alarmQueueTail.address : next + kPrevious, 0);
  Memory::Write32(alarm + kNext, 0);
  Memory::Write32(alarm + kPrevious, 0);
  Memory::Write32(alarm + kHandler, 0);

  // Before the handler runs, which may want to cancel it.
  if (Memory::Read64(alarm + kPeriod) != 0) {
    context->gpr[3] = alarm;
    context->gpr[4] = 0;
    context->gpr[5] = 0;
    context->gpr[6] = 0;
    // The record's handler field is zero by now, so the routine has to get the handler as an
    // argument.
    context->gpr[7] = handler;
    InvokeDirectCpu(kGame.insertAlarmRoutine, context);
  }
  if (handler != 0) {
    const DeferredGuestCallbacks deferred;
    context->gpr[3] = alarm;
    context->gpr[4] = Memory::Read32(kCurrentOsContextWord);
    NoteGuestHandlerRun();
    InvokeIndirectCpu(handler, context);
  }
  return true;
}

}  // namespace

u64 OsHleInternal::ReadTimeBase() {
  u32 high, low;
  // The two halves are read apart, and the low one may wrap in between. If high reads 1 and low
  // then wraps to 0, the result would lie a whole 2^32 ticks back; the second read of high gives
  // 2, and the loop starts over.
  do {
    high = PPC_Mftbu();
    low = PPC_Mftb();
  } while (high != PPC_Mftbu());
  return u64{high} << 32 | low;
}

u64 OsHleInternal::ReadSystemTime() {
  return ReadTimeBase() + Memory::Read64(kSystemTimeOffsetWord);
}

std::optional<OsHleInternal::NextAlarm> OsHleInternal::FindNextAlarm() {
  const u32 alarm = kGame.alarmQueueHead.Read();
  // The whole record must lie in guest memory before its fire time is read; a bad head counts as
  // no alarm.
  if (alarm == 0 || !Memory::Contains(alarm, kAlarmSize)) return std::nullopt;
  return NextAlarm{alarm, Memory::Read64(alarm + kFireTime)};
}

void OsHleInternal::FireDueAlarm(const CpuContext& interrupted) {
  constexpr u32 kDecrementerException = 8;
  const auto alarm = OsHleInternal::FindNextAlarm();
  if (!alarm || OsHleInternal::ReadSystemTime() < alarm->fireTime) return;
  const u32 osContext = Memory::Read32(kCurrentOsContextWord);
  static TraceBudget trace(12);
  if (trace.Take()) {
    std::fprintf(stderr, "[os] [kelvane-decrementer] alarm=0x%x callback=0x%x context=0x%x\n",
                 alarm->address, Memory::Read32(alarm->address), osContext);
  }
  const ScopedFlag dispatching(g_dispatchingKelvaneAlarm);
  RunGuestInterruptHandler(interrupted, kGame.decrementerCallback, kDecrementerException,
                           osContext);
}

bool OsHleInternal::ProcessAlarmQueue(CpuContext* context, s32 maxCount) {
  if (!context || maxCount < 1 || t_processing) return false;
  bool worked = false;
  {
    // The flag covers the alarms alone. It is down again when the completions below are delivered.
    const ScopedFlag processing(t_processing);
    if (kGame.smallData != 0) context->gpr[13] = kGame.smallData;
    try {
      SanitizeAlarmQueue();
    } catch (const Memory::AccessViolation& violation) {
      LogMemoryError("os", "SanitizeAlarmQueue", violation);
    }
    // In a try block of its own, so that a failed repair of the queue doesn't keep alarms from
    // firing.
    try {
      for (s32 fired = 0; fired < maxCount && FireFirstAlarm(context); ++fired) worked = true;
    } catch (const Memory::AccessViolation& violation) {
      LogMemoryError("os", "ProcessAlarmQueue", violation);
      // An alarm may already have been unlinked or its handler entered when the access failed, so
      // the pass counts as work done.
      worked = true;
    }
  }
  // Unlike ||, this calls both deliveries even when an alarm has already fired.
  worked |= Network_HLE_ProcessCompletions(context);
  worked |= NandProcessPendingCallbacks(context, maxCount);
  return worked;
}

void OS_HLE_ProcessAlarmsDeferred(s32 maxCount) {
  if (!g_currentCpuContext || maxCount < 1 || !OS_HLE_InterruptsEnabled() ||
      (g_currentCpuContext->msr & kMsrExternalInterrupts) == 0) {
    return;
  }
  GuestInterruptCallbackContext callback;
  const DeferredGuestCallbacks deferred;
  OsHleInternal::ProcessAlarmQueue(callback.Context(), maxCount);
}
