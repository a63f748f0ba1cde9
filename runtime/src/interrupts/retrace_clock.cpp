/*
 * Delivers due retraces and pending breakpoint interrupts on behalf of whoever polls. The polls
 * and VI_HLE_ForceRetrace lead to AdvanceRetrace, which counts the retrace, runs the game's video
 * handler, calls the hook and, where asked, presents the frame, in that order. g_viMutex guards
 * the clock's state in g_vi and isn't held while guest code runs. g_advancingRetrace keeps a poll
 * made within a retrace from starting another. Spin polls are also limited to one per millisecond
 * through g_lastPollNanos, which VI_HLE_IdleDeadline reads to choose when an idle guest should
 * wake.
 */
#include "interrupts/retrace_clock.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <optional>

#include "bridge/cp_registers.h"
#include "bridge/vi_state.h"
#include "cpu/game_clock.h"
#include "cpu_context_scope.h"
#include "diagnostics/performance_counters.h"
#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "input/event_service.h"
#include "interrupts/alarms.h"
#include "interrupts/audio_dma.h"
#include "interrupts/interrupts.h"
#include "memory/game_addresses.h"
#include "memory/system_registers.h"
#include "os/dispatch_flags.h"
#include "os/guest_handlers.h"
#include "os_hooks.h"
#include "platform/precise_sleep.h"
#include "platform/scoped_flag.h"
#include "video/frame_presentation.h"

namespace {

constexpr u32 kViInterrupt = 24;
constexpr u32 kCpInterrupt = 17;

constexpr s64 kMillisecond = 1'000'000;
constexpr int kMostRetracesPerPoll = 8;

std::atomic<s64> g_lastPollNanos{0};  // of the last accepted spin poll

struct OsContextChoice {
  u32 address;
  bool valid;
};

// What a video handler takes for the interrupted context: the running thread before the current
// one.
OsContextChoice ChooseOsContext() {
  for (const u32 word : {kRunningThreadWord, kCurrentOsContextWord}) {
    const u32 context = Memory::Read32(word);
    if (IsValidOsContext(context)) return {context, true};
  }
  // The fallback's address is returned even if it isn't valid; `valid` tells the two cases apart.
  return {kGame.fallbackOsContext, IsValidOsContext(kGame.fallbackOsContext)};
}

// 0: the game has no handler for it, or has masked it.
u32 UnmaskedHandler(u32 interrupt) {
  const u32 mask = Memory::Read32(kOsInterruptMaskWord);
  // A set bit means masked, and interrupts are numbered from the most significant bit: 24 is
  // tested with 0x80, 17 with 0x4000.
  return (mask & (0x80000000u >> interrupt)) == 0 ? GuestInterruptHandler(interrupt) : 0;
}

bool AcceptsInterrupts(const CpuContext* context) {
  return context && (context->msr & kMsrExternalInterrupts) != 0;
}

// Starts the clock with its first user. Call with g_viMutex held.
void StartClockLocked() {
  if (g_vi.started) return;
  g_vi.started = true;
  // The first retrace is counted from this moment, so the time before the first user leaves no
  // backlog.
  g_vi.lastRetrace = GameNanos();
}

// The next due time; nothing while the clock stands.
std::optional<s64> DueTime() {
  const std::lock_guard lock(g_viMutex);
  if (!g_vi.started) return std::nullopt;
  return g_vi.NextDue();
}

// How evenly retraces arrive, every five seconds, for performance work.
void TraceCadence(s64 dueTime) {
  if (!KelvanePerformance::Enabled()) return;
  struct Window {
    s64 start;
    u64 delivered = 0;
    f64 maxLate = 0;
    f64 maxEarly = 0;
  };
  const s64 now = GameNanos();
  static Window window{now};
  const f64 late = static_cast<f64>(now - dueTime) * 1e-6;
  window.maxLate = std::max(window.maxLate, late);
  // A retrace can be early as well, because VI_HLE_ForceRetrace doesn't wait for the due time. One
  // that comes 3 ms early has a `late` of -3 and counts as 3 here.
  window.maxEarly = std::max(window.maxEarly, -late);
  ++window.delivered;
  const f64 seconds = static_cast<f64>(now - window.start) * 1e-9;
  if (seconds < 5.0) return;
  std::fprintf(stderr,
               "[vi] [kelvane-vi-cadence] wall_seconds=%g delivered=%llu delivered_hz=%g "
               "max_late_ms=%g max_early_ms=%g\n",
               seconds, static_cast<unsigned long long>(window.delivered),
               static_cast<f64>(window.delivered) / seconds, window.maxLate, window.maxEarly);
  // Sets only the start; the counters return to their defaults of 0.
  window = {now};
}

void DeliverViInterrupt(const CpuContext& context) {
  const u32 handler = UnmaskedHandler(kViInterrupt);
  if (handler == 0) return;
  const OsContextChoice chosen = ChooseOsContext();
  const u32 current = Memory::Read32(kCurrentOsContextWord);
  const u32 running = Memory::Read32(kRunningThreadWord);
  static u32 interrupts = 0;
  if (++interrupts <= 32) {
    std::fprintf(stderr,
                 "[kelvane-vi-context] n=%u prior_r4=%08X current=%08X running=%08X selected=%08X "
                 "valid=%u\n",
                 interrupts, context.gpr[4], current, running, chosen.address, chosen.valid);
  }
  if (!chosen.valid) return;
  const CpuContext after = RunGuestInterruptHandler(context, handler, kViInterrupt, chosen.address);

  // The handler may have switched threads, which shows as a running thread other than the one read
  // before the call.
  const u32 runningAfter = Memory::Read32(kRunningThreadWord);
  static TraceBudget switches(32);
  if (runningAfter != running && switches.Take()) {
    std::fprintf(stderr,
                 "[kelvane-vi-switch] n=%u before=%08X/%08X after=%08X/%08X callback_lr=%08X->%08X "
                 "callback_r1=%08X->%08X callback_pc=%08X srr0=%08X\n",
                 interrupts, running, current, runningAfter, Memory::Read32(kCurrentOsContextWord),
                 context.lr, after.lr, context.gpr[1], after.gpr[1], after.pc, after.srr0);
  }
}

// One retrace, stamped with the time at which it was due. Nothing inside of another.
void AdvanceRetrace(CpuContext* context, s64 dueTime, bool present) {
  // The exchange tests and claims the flag in one step, so a nested call returns without touching
  // the count or the clock. The guard below releases the claim at the end.
  if (g_advancingRetrace.exchange(true)) return;
  const ScopedFlag advancing(g_advancingRetrace);
  TraceCadence(dueTime);

  u32 retraceCount;
  {
    // The lock ends before the handler runs, since guest code may call back into functions that
    // take it, such as VI_HLE_NextRetraceDue.
    const std::lock_guard lock(g_viMutex);
    StartClockLocked();
    retraceCount = ++g_vi.retraceCount;
    g_vi.lastRetrace = dueTime;
  }
  // With interrupts off the retrace still counts and can still be presented; the game just gets no
  // video interrupt for it.
  if (AcceptsInterrupts(context)) DeliverViInterrupt(*context);

  // Read after the handler, which may have chosen another frame buffer.
  const u32 frameBuffer = kGame.nextFrameBuffer.Read();
  const bool blank = !KelvaneVideoShowsPicture();
  bool ready;
  {
    const std::lock_guard lock(g_viMutex);
    ready = g_vi.xfbReady.Generation(frameBuffer) != 0;
  }
  if (present) PrepareFrameAtRetrace();
  // r3 carries a function's result on PowerPC, so guest code that asked for the retrace finds its
  // number there. It is set before the hook, which can see or replace it.
  if (context) context->gpr[3] = retraceCount;
  if (g_retraceHook) g_retraceHook(context);
  if (present && !PresentSequenceActive()) PresentAtRetrace(frameBuffer, blank, ready);
}

// Up to maxCount due retraces; the others stay due. True when there was one.
bool AdvanceDueRetraces(CpuContext* context, int maxCount, bool present) {
  // Inside a retrace nothing would advance, however long this loop ran.
  if (g_advancingRetrace) return false;
  int advanced = 0;
  while (advanced < maxCount) {
    // Asked anew each time round, because each retrace moves the due time on. At 60 a second, a
    // guest that is 40 ms past a due retrace gets three here: those due 40, 23.3 and 6.7 ms ago.
    const std::optional<s64> due = DueTime();
    if (!due || GameNanos() < *due) break;
    AdvanceRetrace(context, *due, present);
    ++advanced;
  }
  return advanced != 0;
}

// A pending breakpoint interrupt that the game keeps closed out is worth a line when that changes.
void TraceClosedCpGate(const CpuContext& context) {
  if (!KelvaneGpuCpInterruptPending()) return;
  static u32 lastMsr = 0, lastMask = 0;
  static bool traced = false;
  const u32 mask = Memory::Read32(kOsInterruptMaskWord);
  static TraceBudget trace(32);
  // The budget is asked last, so repeated states don't use it up. `traced` lets the first state
  // through even if both values are 0, like the initial ones.
  if ((traced && lastMsr == context.msr && lastMask == mask) || !trace.Take()) return;
  traced = true;
  lastMsr = context.msr;
  lastMask = mask;
  std::fprintf(stderr, "[gx] [kelvane-cp-poll-gate] msr=0x%x os_mask=0x%x lr=0x%x sp=0x%x\n",
               context.msr, mask, context.lr, context.gpr[1]);
}

// True for one call per millisecond.
bool ClaimSpinPoll() {
  const s64 now = GameNanos();
  s64 last = g_lastPollNanos.load(std::memory_order_relaxed);
  // If several callers read the same last time, the exchange lets just one of them through. After
  // a poll accepted at 5.0 ms, one at 5.9 ms is refused and one at 6.0 ms accepted.
  return now - last >= kMillisecond && g_lastPollNanos.compare_exchange_strong(last, now);
}

// Delivers one retrace at most, unlike VI_HLE_PollRetrace; a guest that is further behind catches
// up over its next accepted polls. Deferred audio work is polled whether or not a retrace is due.
void AdvanceFromSpinPoll(CpuContext* context) {
  static u32 calls = 0;
  const u32 call = calls++;
  const s64 due = VI_HLE_NextRetraceDue();
  const bool isDue = GameNanos() >= due;
  if (call < 12) {
    const std::lock_guard lock(g_viMutex);
    std::fprintf(stderr, "[kelvane-vi-clock] eligible=%u retrace=%u initialized=%u due=%u\n", call,
                 g_vi.retraceCount, g_vi.started, isDue);
  }
  const DeferredGuestCallbacks deferred;
  if (isDue) AdvanceRetrace(context, due, true);
  Audio_HLE_PollDeferred();
  const u32 guestCount = kGame.retraceCount.Read();
  if (call < 12 || (isDue && guestCount % 600 == 0)) {
    std::fprintf(stderr, "[kelvane-vi-spin] advanced retrace=%u\n", guestCount);
  }
}

}  // namespace

s64 VI_HLE_NextRetraceDue() {
  const std::lock_guard lock(g_viMutex);
  StartClockLocked();
  return g_vi.NextDue();
}

void VI_HLE_PollRetraceGuestSpin(CpuContext* context) {
  static u32 calls = 0;
  const u32 call = calls++;
  if (!context) return;
  // Comes before the interrupt test, because a context with interrupts off is one of the states it
  // reports.
  TraceClosedCpGate(*context);
  if (!AcceptsInterrupts(context)) return;
  // Also comes before the limit of one poll per millisecond, so a noted copy needn't wait for the
  // next accepted poll.
  if (!g_advancingRetrace) PresentNotedCopy();

  const u32 handler = GuestInterruptHandler(kViInterrupt);
  if (call < 8) {
    std::fprintf(stderr, "[kelvane-vi-gate] call=%u msr=%08X table=%08X handler=%08X mask=%08X\n",
                 call, context->msr, kGame.handlerTable.Read(), handler,
                 Memory::Read32(kOsInterruptMaskWord));
  }
  // The handler is tested first: while it is missing or masked, no poll is claimed and
  // g_lastPollNanos keeps its value.
  if (UnmaskedHandler(kViInterrupt) == 0 || !ClaimSpinPoll()) return;

  // The spinning code doesn't expect its registers to change, but AdvanceRetrace writes the
  // retrace count to r3. The copy takes that change and is dropped at the end.
  CpuContext copy = *context;
  const CpuContextScope scope(&copy);
  OS_HLE_DispatchPendingKelvaneIpcInterrupt();
  KelvaneInputServiceEvents();
  VI_HLE_DispatchKelvaneCpInterrupt(&copy);
  if (call < 4) {
    std::fprintf(stderr, "[kelvane-vi-spin] call=%u msr=%08X retrace=%u handler=%08X mask=%08X\n",
                 call, copy.msr, kGame.retraceCount.Read(), handler,
                 Memory::Read32(kOsInterruptMaskWord));
  }
  AdvanceFromSpinPoll(&copy);
  // A thread may yield in a loop until an alarm has changed something.
  if (!OS_HLE_ShouldDeferKelvaneScheduler()) OsHleInternal::FireDueAlarm(*context);
}

bool VI_HLE_PollRetrace(CpuContext* context) {
  // Interrupts need a context that accepts them, while due retraces advance in any case. Here the
  // caller's own context is used, so its r3 receives the count.
  if (AcceptsInterrupts(context)) {
    const CpuContextScope scope(context);
    OS_HLE_DispatchPendingKelvaneIpcInterrupt();
    VI_HLE_DispatchKelvaneCpInterrupt(context);
  }
  return AdvanceDueRetraces(context, kMostRetracesPerPoll, true);
}

void VI_HLE_ProcessRetracesDeferred(int maxRetraces) {
  // While the host's flag is off nothing is lost: the retraces stay due for a later poll.
  if (maxRetraces <= 0 || !OS_HLE_InterruptsEnabled()) return;
  GuestInterruptCallbackContext callback;
  const DeferredGuestCallbacks deferred;
  AdvanceDueRetraces(callback.Context(), maxRetraces, false);
}

bool VI_HLE_ForceRetrace(CpuContext* context) {
  // The due time may still lie ahead, and the clock then moves on by a whole period. Forced 5 ms
  // after the last retrace, this one is stamped at 16.7 ms and the next is due at 33.3 ms.
  AdvanceRetrace(context, VI_HLE_NextRetraceDue(), true);
  return true;
}

void VI_HLE_WaitForNextRetracePoll() {
  const s64 due = VI_HLE_NextRetraceDue();
  const s64 limit = GameNanos() + kMillisecond;
  // A retrace within the next millisecond is met precisely, by spinning at the end of the sleep.
  // For a later one the plain sleep will do, as the function returns before it is due anyway.
  if (due <= limit) {
    platform::SleepThenSpinUntil(SteadyNanosAt(due), kMillisecond / 2);
  } else {
    platform::SleepUntil(SteadyNanosAt(limit));
  }
}

bool VI_HLE_IsAdvancingRetrace() { return g_advancingRetrace; }

s64 VI_HLE_IdleDeadline(s64 nowNanos) {
  const s64 limit = nowNanos + kMillisecond;
  // Doesn't start the clock, unlike VI_HLE_NextRetraceDue.
  const std::optional<s64> due = DueTime();
  // Without a handler for it, an idle guest's polls don't advance the clock.
  if (!due || UnmaskedHandler(kViInterrupt) == 0) return limit;
  // Polls are accepted a millisecond apart. The last one before a retrace must therefore not come
  // within the last millisecond, or the retrace would be late.
  if (*due > limit) return std::min(limit, *due - kMillisecond);
  // A poll less than 1 ms after the last accepted one would be refused, so waking for the retrace
  // alone could be too soon. With now at 10.0 ms, due at 10.4 and the last poll at 9.8, the result
  // is 10.8. With due at 9.9 and the last poll at 8.5 it is 9.9, already past: poll at once. In
  // the case above, due at 11.3 gives 10.3, so that the next poll can come right at 11.3.
  return std::min(limit, std::max(*due, g_lastPollNanos.load() + kMillisecond));
}

void VI_HLE_DispatchKelvaneCpInterrupt(CpuContext* context) {
  static thread_local constinit bool dispatching = false;
  // The handler may itself reach a poll while the interrupt is still pending; `dispatching` keeps
  // that poll from starting the handler again.
  if (dispatching || !AcceptsInterrupts(context) || !KelvaneGpuCpInterruptPending()) return;
  const u32 handler = UnmaskedHandler(kCpInterrupt);
  if (handler == 0) return;
  const ScopedFlag running(dispatching);
  RunGuestInterruptHandler(*context, handler, kCpInterrupt, ChooseOsContext().address);
  static TraceBudget trace(16);
  if (trace.Take()) {
    std::fprintf(stderr,
                 "[gx] [kelvane-cp-breakpoint-isr] handler=0x%x callback=0x%x frame_state=%x\n",
                 handler, kGame.breakpointCallback.Read(), kGame.frameState.Read());
  }
}
