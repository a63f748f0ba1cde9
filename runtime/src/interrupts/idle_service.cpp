// What the host does while the game has nothing to run.
#include <algorithm>
#include <cstdio>

#include "cpu/game_clock.h"
#include "cpu_context_scope.h"
#include "diagnostics/trace_budget.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "interrupts/alarms.h"
#include "interrupts/interrupts.h"
#include "interrupts/retrace_clock.h"
#include "memory/game_addresses.h"
#include "os/dispatch_flags.h"
#include "os/guest_handlers.h"
#include "os_hooks.h"
#include "platform/precise_sleep.h"
#include "platform/scoped_flag.h"

namespace {

void TraceIdle(const CpuContext& idle) {
  static TraceBudget trace(20);
  if (!trace.Take()) return;
  std::fprintf(stderr,
               "[os] [kelvane-idle] sp=0x%x caller=0x%x current=0x%x running=0x%x ready=0x%x "
               "main_state=%x main_pc=0x%x\n",
               idle.gpr[1], Memory::Read32(idle.gpr[1] + 20), Memory::Read32(kCurrentOsContextWord),
               Memory::Read32(kRunningThreadWord), kGame.readyQueues.Read(),
               Memory::Read16(kGame.mainThread + 0x2C8), Memory::Read32(kGame.mainThread + 0x198));
}

// The game time at which the first alarm is due, if that is before `limit`.
s64 FirstAlarmDeadline(s64 now, s64 limit) {
  const auto alarm = OsHleInternal::FindNextAlarm();
  if (!alarm) return limit;
  const u64 time = OsHleInternal::ReadSystemTime();
  if (alarm->fireTime <= time) return now;
  // 243 ticks last 4000 ns. A limit of a few milliseconds keeps the product small.
  const u64 ticks = std::min(alarm->fireTime - time, static_cast<u64>(limit - now));
  return std::min(limit, now + static_cast<s64>(ticks * 4000 / 243));
}

// The game's idle loops never wait by themselves. Left alone they would keep a processor busy, so
// the thread sleeps when nothing has happened since the loop last came here and nothing is about
// to.
void NapUntilNextEvent() {
  static thread_local constinit u32 handlersSeen = 0;
  const u32 handlers = GuestHandlerRunCount();
  const bool quiet = handlers == handlersSeen;
  handlersSeen = handlers;
  if (!quiet || kGame.readyQueues.Read() != 0 || GuestInterruptOnItsWay()) return;
  const s64 now = GameNanos();
  const s64 retrace = VI_HLE_IdleDeadline(now);
  if (retrace > now) platform::SleepUntil(SteadyNanosAt(FirstAlarmDeadline(now, retrace)));
}

}  // namespace

void OS_HLE_ServiceKelvaneIdle(CpuContext* context, u32 stackPointer, u32 smallDataBase) {
  if (!context || (context->msr & kMsrExternalInterrupts) == 0) return;
  CpuContext idle = *context;
  idle.gpr[1] = stackPointer;
  idle.gpr[13] = smallDataBase;
  TraceIdle(idle);
  {
    const CpuContextScope scope(&idle);
    OS_HLE_PollPendingKelvaneIpcInterrupt(&idle, kIdlePollTarget);
    VI_HLE_PollRetraceGuestSpin(&idle);
    if (OS_HLE_ShouldDeferKelvaneScheduler()) return;  // called from inside a handler
    OsHleInternal::FireDueAlarm(idle);
  }
  NapUntilNextEvent();
}
