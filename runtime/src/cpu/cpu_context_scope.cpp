/*
 * Gives translated code its guest registers: one function prepares the persistent context, the
 * other returns the current one or ends the program with a report if it can't be used.
 */
#include "cpu_context_scope.h"

#include <cstdio>
#include <cstdlib>

#include "cpu/processor_check.h"
#include "diagnostics/fatal_report.h"
#include "memory/game_addresses.h"

// Nothing calls the processor check: it runs by itself before all other initialisers. This
// reference brings it into every program that has a guest processor.
[[gnu::used]] static void (*const s_processorCheck)() = VrkHostCpuBaselineInit;

void InitializePersistentCpuContext() {
  // r2 and r13 are the bases from which the game addresses its small data. Only a zero is
  // replaced, so another call leaves values in use alone.
  if (g_persistentCpu.gpr[2] == 0) g_persistentCpu.gpr[2] = kGame.smallData2;
  if (g_persistentCpu.gpr[13] == 0) g_persistentCpu.gpr[13] = kGame.smallData;
}

CpuContext* CurrentCpuContext() {
  CpuContext* context = g_currentCpuContext;
  if (!context) [[unlikely]] {
    std::fputs(
        "[runtime] CRITICAL: CurrentCpuContext is NULL. "
        "Did you forget to create a CpuContextScope?\n",
        stderr);
    AbortWithReport(
        "Runtime context failure",
        "The game stopped because a translated function tried to run without a CPU context.");
  }
  // Nothing here sets r1, so whoever sets up a context must give it a stack first.
  if (context->gpr[1] == 0) [[unlikely]] {
    std::fputs(
        "[runtime] CRITICAL: Guest Stack Pointer (r1) is NULL (0x00000000). "
        "The emulated program has crashed.\n",
        stderr);
    AbortWithReport("Guest execution failure",
                    "The game stopped because the guest stack pointer became null while "
                    "translated code was running.");
  }
  return context;
}
