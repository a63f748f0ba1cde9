/*
 * Decides when pending device interrupts reach the game's own handlers. Translated code and the
 * idle loop come in through the poll, which looks at the device registers and passes on to the
 * dispatch functions; enabling interrupts delivers IPC replies directly. Each dispatch checks that
 * the interrupt is pending and that the current context accepts it, then runs the guest handler on
 * behalf of the OSContext that the game names as interrupted. Flags mark a running dispatch, so
 * that a handler which polls again doesn't nest. The enable flag lives here and is mirrored into
 * guest memory.
 */
#include "interrupts/interrupts.h"

#include <atomic>
#include <cstdio>
#include <stdexcept>

#include "audio/dsp_registers.h"
#include "bridge/cp_registers.h"
#include "diagnostics/memory_error_log.h"
#include "diagnostics/trace_budget.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "interrupts/retrace_clock.h"
#include "ios/ipc_registers.h"
#include "memory/game_addresses.h"
#include "os/dispatch_flags.h"
#include "os/guest_handlers.h"
#include "os_hooks.h"
#include "platform/scoped_flag.h"

namespace {

constexpr u32 kIpcInterrupt = 27;
constexpr u32 kDspInterrupt = 7;
constexpr u32 kCpInterrupt = 17;
constexpr u32 kAidInterrupt = 5;

constexpr u32 kContextState = 0x1A2;  // in an OSContext; bit 2 mirrors the enable flag

// These limits end the loops below if a handler never clears what is pending.
constexpr int kMostIpcHandlerCalls = 64;
constexpr int kMostDspHandlerCalls = 16;

std::atomic<bool> g_interruptsEnabled{true};

// Bits of the I/O processor's control register: a reply or an acknowledgement, with its enable bit.
bool IpcInterruptPending(u32 control) {
  // Both bits of one pair must be set. 0x16 passes by the first pair; 0x24 has one bit of each and
  // fails.
  return (control & 0x14) == 0x14 || (control & 0x22) == 0x22;
}

bool CurrentContextAcceptsInterrupts() {
  return g_currentCpuContext && (g_currentCpuContext->msr & kMsrExternalInterrupts) != 0;
}

bool Masked(u32 interrupt) {
  const u32 masks = Memory::Read32(kOsInterruptMaskWord) | Memory::Read32(kUserInterruptMaskWord);
  // Interrupt 0 is the top bit: 7 tests 0x01000000 and 27 tests 0x10. A bit set in either word
  // blocks the interrupt.
  return (masks & (0x80000000u >> interrupt)) != 0;
}

// The context that the game believes to be interrupted; 0 when it names none.
u32 InterruptedOsContext() {
  // The current context comes first; the running thread stands in when that word holds no valid
  // one.
  for (const u32 word : {kCurrentOsContextWord, kRunningThreadWord}) {
    const u32 context = Memory::Read32(word);
    if (IsValidOsContext(context)) return context;
  }
  return 0;
}

bool IpcHandlerIsKnown() {
  const u32 slot = GuestInterruptHandler(kIpcInterrupt);
  // An empty slot, or a client that isn't ready, also counts as known, so replies are delivered
  // before the game has set up its table.
  return slot == 0 || slot == kGame.ipcHandler || kGame.ipcClientReady.Read() == 0;
}

// The IPC handler to call; 0 when the table names one that we don't know.
u32 ChooseIpcHandler() {
  if (IpcHandlerIsKnown()) return kGame.ipcHandler;
  std::fprintf(stderr, "[os] [kelvane-ipc-dispatch] ignore unexpected handler=0x%x\n",
               GuestInterruptHandler(kIpcInterrupt));
  return 0;
}

void TraceContextSwitch(u32 runningBefore, u32 currentBefore, const CpuContext& interrupted,
                        const CpuContext& after) {
  const u32 running = Memory::Read32(kRunningThreadWord);
  static TraceBudget trace(16);
  if (running == runningBefore || !trace.Take()) return;
  std::fprintf(stderr,
               "[os] [kelvane-ipc-context-switch] running=0x%x->0x%x current=0x%x->0x%x "
               "interrupted_lr=0x%x interrupted_r1=0x%x callback_lr=0x%x callback_r1=0x%x\n",
               runningBefore, running, currentBefore, Memory::Read32(kCurrentOsContextWord),
               interrupted.lr, interrupted.gpr[1], after.lr, after.gpr[1]);
}

// Delivers one reply. False when none is pending, or it must wait.
bool DeliverIpcReply(int completion) {
  static TraceBudget trace(256);
  const u32 control = MemoryKelvaneIpcPollControl();
  if (!IpcInterruptPending(control)) return false;
  // Taken once per delivery, so that the later lines of a traced reply are printed along with the
  // first.
  const bool traced = trace.Take();
  if (traced) {
    std::fprintf(stderr,
                 "[os] [kelvane-ipc-dispatch] completion=%d control=0x%x enabled=%d mask=0x%x\n",
                 completion, control, OS_HLE_InterruptsEnabled() ? 1 : 0,
                 Memory::Read32(kOsInterruptMaskWord));
  }
  const u32 handler = ChooseIpcHandler();
  if (handler == 0) return false;
  // The MSR of the current context decides; the enable flag goes to the log alone. The reply stays
  // pending for a later poll.
  if (!CurrentContextAcceptsInterrupts()) {
    if (traced) {
      std::fprintf(stderr, "[os] [kelvane-ipc-dispatch] blocked handler=0x%x context=%p msr=0x%x\n",
                   handler, static_cast<void*>(g_currentCpuContext),
                   g_currentCpuContext ? g_currentCpuContext->msr : 0);
    }
    return false;
  }

  // Read before the call, because the handler may switch threads and change both words.
  const u32 running = Memory::Read32(kRunningThreadWord);
  const u32 current = Memory::Read32(kCurrentOsContextWord);
  const u32 named = InterruptedOsContext();
  // With no valid context named, a reply still runs on the fallback context. The sound handlers
  // below throw in that case.
  const CpuContext after = RunGuestInterruptHandler(*g_currentCpuContext, handler, kIpcInterrupt,
                                                    named != 0 ? named : kGame.fallbackOsContext);
  TraceContextSwitch(running, current, *g_currentCpuContext, after);
  if (traced) {
    std::fprintf(stderr,
                 "[os] [kelvane-ipc-dispatch] returned control=0x%x worker_count=%u queue_head=%u "
                 "queue_tail=%u\n",
                 Memory::Read32(0xCD000004), kGame.ipcWorkers.Read(), kGame.ipcQueueHead.Read(),
                 kGame.ipcQueueTail.Read());
  }
  return true;
}

bool MailInterruptPending(u16 control) {
  // The flag and the enable bit right above it must be set, and the halt bit clear. One comparison
  // over the three bits tests it all.
  return (control & (kDspMailInterrupt | kDspMailInterrupt << 1 | kDspHalt)) ==
         (kDspMailInterrupt | kDspMailInterrupt << 1);
}

// The game lets the interrupt in, with the handler that we know.
bool IsOpen(u32 interrupt, u32 handler) {
  // The test for 0 matters: a game without this handler would otherwise match an empty slot and
  // have address 0 called.
  return handler != 0 && GuestInterruptHandler(interrupt) == handler && !Masked(interrupt);
}

// What the handlers of the sound processor have in common.
bool SoundHandlerMayRun(u32 interrupt, u32 handler) {
  return CurrentContextAcceptsInterrupts() && !AnyHandlerDispatching() &&
         IsOpen(interrupt, handler);
}

u32 RequireInterruptedOsContext(const char* failure) {
  const u32 context = InterruptedOsContext();
  if (context == 0) throw std::runtime_error(failure);
  return context;
}

// Apart, so that the polls that do nothing save no registers for it.
[[gnu::noinline]] void PollFull(CpuContext* context, u32 target) {
  if (!context || (context->msr & kMsrExternalInterrupts) == 0) return;
  const u32 control = MemoryKelvaneIpcPollControl();
  const bool ipcPending = IpcInterruptPending(control);
  if ((control & 0x22) == 0x22) {
    static TraceBudget trace(48);
    if (trace.Take()) {
      std::fprintf(stderr,
                   "[os] [kelvane-ipc-poll-boundary] ctx=%p target=0x%x pc=0x%x msr=0x%x "
                   "control=0x%x init=0x%x\n",
                   static_cast<void*>(context), target, context->pc, context->msr, control,
                   kGame.ipcClientReady.Read());
    }
  }
  // Read before the context is installed, so that a poll with nothing pending returns without that
  // cost.
  const bool cpPending = MemoryKelvaneCpBreakpointPollReady();
  if (!ipcPending && !cpPending && !MailInterruptPending(MemoryKelvaneDspPollControl())) return;

  // The dispatch functions take the interrupted registers from g_currentCpuContext, so this
  // context must be in place before they are called.
  const CpuContextScope scope(context);
  if (ipcPending) OS_HLE_DispatchPendingKelvaneIpcInterrupt();
  // Called without a test, because it polls the control register itself and the IPC handler may
  // just have changed it.
  OS_HLE_DispatchPendingKelvaneDspInterrupt();
  if (cpPending) VI_HLE_DispatchKelvaneCpInterrupt(context);
}

// Shows the enable flag in the game's current context, where its own code looks for it.
void MirrorEnableFlag(bool enabled) {
  const u32 context = Memory::Read32(kCurrentOsContextWord);
  u8* state = context != 0 ? MemoryInline::WritableHost<2>(context + kContextState) : nullptr;
  if (!state) return;
  const u16 before = LoadBigEndian<u16>(state);
  // Touches the one bit and keeps the rest: 0x0001 becomes 0x0003 when enabled. An unchanged value
  // isn't written back.
  const u16 after = static_cast<u16>(enabled ? before | 2 : before & ~2);
  if (after != before) StoreBigEndian(state, after);
}

}  // namespace

bool OS_HLE_IsKelvaneIpcInterruptDispatching() { return g_dispatchingKelvaneIpcInterrupt; }

void OS_HLE_DispatchPendingKelvaneIpcInterrupt() {
  // A handler that enables interrupts comes here again. It returns at once, and the loop of the
  // outer call picks up any further reply.
  if (g_dispatchingKelvaneIpcInterrupt) return;
  const ScopedFlag dispatching(g_dispatchingKelvaneIpcInterrupt);
  try {
    int completions = 0;
    while (completions < kMostIpcHandlerCalls && DeliverIpcReply(completions)) ++completions;
    if (completions == kMostIpcHandlerCalls) {
      std::fprintf(stderr, "[os] [kelvane-ipc-dispatch] bounded pump reached %d completions\n",
                   kMostIpcHandlerCalls);
    }
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "DispatchPendingKelvaneIpcInterrupt", violation);
    // Logged here for the context, then passed on to the caller; the scoped flag is released on
    // the way out.
    throw;
  }
}

void OS_HLE_DispatchPendingKelvaneDspInterrupt() {
  u16 control = MemoryKelvaneDspPollControl();
  if (!MailInterruptPending(control) || !SoundHandlerMayRun(kDspInterrupt, kGame.dspHandler))
    return;
  const ScopedFlag dispatching(g_dispatchingKelvaneDspInterrupt);
  static TraceBudget trace(32);
  for (int calls = 0; calls < kMostDspHandlerCalls && MailInterruptPending(control); ++calls) {
    // Looked up again for each call, since the previous handler may have switched to another
    // thread.
    const u32 osContext =
        RequireInterruptedOsContext("Kelvane DSP IRQ has no valid interrupted OSContext");
    if (trace.Take()) {
      std::fprintf(stderr,
                   "[os] [kelvane-dsp-irq] handler=0x804c5514 control=0x%x task=0x%x "
                   "oscontext=0x%x\n",
                   control, kGame.dspTask.Read(), osContext);
    }
    RunGuestInterruptHandler(*g_currentCpuContext, kGame.dspHandler, kDspInterrupt, osContext);
    // The handler is expected to acknowledge the mail; the loop goes on only if the register still
    // shows one.
    control = MemoryKelvaneDspPollControl();
  }
}

void OS_HLE_DispatchPendingKelvaneAidInterrupt() {
  // As with the mail, the enable bit lies right above the status bit, and both must be set.
  constexpr u16 kRaisedAndEnabled = kDspAudioDmaInterrupt | kDspAudioDmaInterrupt << 1;
  const u16 control = MemoryKelvaneDspPollControl();
  if ((control & kRaisedAndEnabled) != kRaisedAndEnabled) return;
  if (!SoundHandlerMayRun(kAidInterrupt, kGame.aidHandler)) return;
  const u32 osContext =
      RequireInterruptedOsContext("Kelvane AID IRQ has no valid interrupted OSContext");
  // Shares the flag of the mail handler, as both belong to the sound processor. There is no loop:
  // one call delivers one interrupt.
  const ScopedFlag dispatching(g_dispatchingKelvaneDspInterrupt);
  static TraceBudget trace(8);
  if (trace.Take()) {
    std::fprintf(stderr, "[os] [kelvane-aid-irq] handler=0x804beab0 control=0x%x callback=0x%x\n",
                 control, kGame.aidCallback.Read());
  }
  RunGuestInterruptHandler(*g_currentCpuContext, kGame.aidHandler, kAidInterrupt, osContext);
}

u32 OS_HLE_PollPendingKelvaneIpcInterrupt(CpuContext* context, u32 calledFunction) {
  static thread_local constinit u32 boundaryPolls = 0;
  // Translated code polls after nearly every call; most polls must cost next to nothing.
  if (calledFunction == kIdlePollTarget || (++boundaryPolls & 7) == 0) {
    PollFull(context, calledFunction);
  }
  return 0;
}

// The idle loop asks this before it sleeps. An answer of true keeps it awake, so an interrupt that
// the game blocks must not count, or the loop would spin without end.
bool GuestInterruptOnItsWay() {
  if (KelvaneIpcWorkInFlight()) return true;
  // One that the game doesn't let in may stay pending for ever.
  if (IpcInterruptPending(MemoryKelvaneIpcPollControl()) && IpcHandlerIsKnown()) return true;
  if (MailInterruptPending(MemoryKelvaneDspPollControl()) &&
      IsOpen(kDspInterrupt, kGame.dspHandler)) {
    return true;
  }
  return KelvaneCpBreakpointOnItsWay() && GuestInterruptHandler(kCpInterrupt) != 0 &&
         !Masked(kCpInterrupt);
}

bool OS_HLE_InterruptsEnabled() { return g_interruptsEnabled.load(std::memory_order_relaxed); }

// Returns the previous state for a later restore. Two nested calls return 1 and 0; restoring 0 and
// then 1 turns interrupts on again only at the outer end.
u32 OS__DisableInterrupts_801a65ac() {
  const bool previous = g_interruptsEnabled.exchange(false);
  MirrorEnableFlag(false);
  return previous ? 1 : 0;
}

u32 OS__EnableInterrupts_801a65c0() {
  const bool previous = g_interruptsEnabled.exchange(true);
  // Mirrored before the dispatch, so that a handler already finds the new state in guest memory. A
  // pending reply is then delivered at once instead of at the next poll.
  MirrorEnableFlag(true);
  OS_HLE_DispatchPendingKelvaneIpcInterrupt();
  return previous ? 1 : 0;
}

u32 OS__RestoreInterrupts_801a65d4(u32 level) {
  static std::atomic<u32> restores{0};
  const bool enabled = level != 0;
  const bool previous = g_interruptsEnabled.exchange(enabled);
  MirrorEnableFlag(enabled);
  const u32 count = restores.fetch_add(1, std::memory_order_relaxed);
  const u32 control = Memory::Read32(0xCD000004);
  // The first 96 calls are logged; after that only those that find an acknowledgement pending.
  if (count < 96 || (control & 0x22) == 0x22) {
    const u32 msr = g_currentCpuContext ? g_currentCpuContext->msr : 0;
    std::fprintf(stderr,
                 "[os] [kelvane-irq-boundary] restore=%u level=%u prev=%d control=0x%x msr=0x%x "
                 "ee=%d\n",
                 count, level, previous ? 1 : 0, control, msr,
                 (msr & kMsrExternalInterrupts) != 0 ? 1 : 0);
  }
  // A restore to 0 leaves interrupts off and delivers nothing.
  if (enabled) OS_HLE_DispatchPendingKelvaneIpcInterrupt();
  return previous ? 1 : 0;
}
