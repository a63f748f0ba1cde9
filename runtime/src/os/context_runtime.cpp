/*
 * Joins the game's thread switches to host stacks. The transfer hook takes an OSContext's address
 * from r3 and uses it as the id of a continuation, in a set that a host thread makes when it first
 * needs one. A new id starts in Bootstrap on its own stack; a known one goes on inside the
 * Transfer call that suspended it. An exception that leaves Bootstrap comes out of the root's
 * pending Transfer.
 */
#include "os/context_runtime.h"

#include <cstdio>
#include <memory>
#include <stdexcept>

#include "diagnostics/trace_budget.h"
#include "guest_dispatch.h"
#include "guest_memory.h"
#include "memory/game_addresses.h"
#include "os/host_continuations.h"
#include "os_hooks.h"
#include "platform/scoped_flag.h"
#include "postmortem/guest_state_dump.h"
#include "postmortem/guest_threads.h"

namespace {

// Offsets in an OSContext.
constexpr u32 kSavedR1 = 0x004;
constexpr u32 kSavedSrr0 = 0x198;
constexpr u32 kSavedSrr1 = 0x19C;

// Set while a new continuation has the game load its first context: no switch then.
thread_local constinit bool t_bootstrapping = false;
thread_local std::unique_ptr<KelvaneHostContinuations> t_continuations;

KelvaneHostContinuations& Continuations(CpuContext* context) {
  if (!t_continuations) {
    // Kept only once the root is bound: if BindRoot throws, t_continuations stays empty and the
    // next call starts afresh.
    auto set = std::make_unique<KelvaneHostContinuations>(&KelvaneContextRuntime::Bootstrap);
    set->BindRoot(kGame.mainThread, context);
    t_continuations = std::move(set);
  }
  return *t_continuations;
}

}  // namespace

void KelvaneContextRuntime::Bootstrap(u32 osContext, CpuContext* context) try {
  {
    // The flag must fall before the start function is called, or the new thread's own switches
    // would be ignored too.
    const ScopedFlag bootstrapping(t_bootstrapping);
    context->gpr[3] = osContext;
    InvokeIndirectCpu(kGame.contextLoadRoutine, context);
  }
  context->pc = context->srr0;
  // The mode set on entry to this stack came from the creator's registers; the load may have
  // brought another fpscr.
  VrkApplyHostNiMode(context->fpscr);
  // Read before the start function runs, because guest calls overwrite lr.
  const u32 exit = context->lr;
  std::fprintf(stderr,
               "[os] [kelvane-host-thread-start] context=0x%x entry=0x%x exit=0x%x sp=0x%x\n",
               osContext, context->srr0, exit, context->gpr[1]);

  InvokeIndirectCpu(context->srr0, context);
  if (exit == 0) {
    throw std::runtime_error("Kelvane thread entry returned without an exit address");
  }
  InvokeIndirectCpu(exit, context);
  throw std::runtime_error("Kelvane guest thread exit continuation returned");
} catch (...) {
  SystemBridge::KeepForReport(*context);
  throw;
}

void OS_HLE_KelvaneTransferContext(CpuContext* context) {
  if (t_bootstrapping) return;
  KelvaneHostContinuations& continuations = Continuations(context);
  const u32 target = context->gpr[3];
  const u32 active = continuations.ActiveId();
  if (target != active) {
    static TraceBudget switchTrace(128);
    if (switchTrace.TakeOrVerbose()) {
      std::fprintf(stderr, "[os] [kelvane-host-thread-switch] from=0x%x to=0x%x\n", active, target);
    }
    // A thread that ends never comes back to its host stack. When the game then makes a new thread
    // in the same record, that stack belongs to nobody.
    if (Memory::Read32(target + kSavedSrr0) != kGame.savedSelection) continuations.Discard(target);
    GuestThreads::Note(target);
  }

  // Other threads may run before this returns. The result is then the caller's own id, not the
  // target's, so the checks below read the record of the thread that goes on here.
  const u32 resumed = continuations.Transfer(target, context);
  if (Memory::Read32(resumed + kSavedSrr0) != kGame.savedSelection ||
      Memory::Read32(resumed + kSavedR1) != context->gpr[1]) {
    throw std::runtime_error("Kelvane context continuation is not the saved SelectThread frame");
  }
  context->gpr[3] = resumed;
}

void OS_HLE_TraceKelvaneContextLoad(CpuContext* context) {
  static TraceBudget trace(48);
  // Once the budget is spent, the hook reads no guest memory.
  if (!trace.Take()) return;
  const u32 target = context->gpr[3];
  std::fprintf(stderr,
               "[os] [kelvane-context-load] target=0x%x pc=0x%x msr=0x%x stack=0x%x caller=0x%x\n",
               target, Memory::Read32(target + kSavedSrr0), Memory::Read32(target + kSavedSrr1),
               Memory::Read32(target + kSavedR1), context->lr);
}
