/*
 * Keeps each guest thread's start values and a pointer to its registers, beside the host stacks
 * held under the same address. CreateGuestFiber only takes notes; the first switch to the thread
 * enters RunThread on its new stack, where LoadStart fills the registers before the start function
 * is called. A thread that ends on its own stack can't free it, so it leaves its address in
 * `left`, and whichever thread runs next discards the stack.
 */
#include "drifmoor/os/guest_fibers.h"

#include <cstdio>
#include <map>
#include <memory>

#include "drifmoor/os/contexts.h"
#include "drifmoor/os/sleep.h"
#include "drifmoor/os/threads.h"
#include "guest_dispatch.h"
#include "interrupts/interrupts.h"
#include "os/guest_handlers.h"
#include "os/host_continuations.h"
#include "postmortem/guest_state_dump.h"

namespace {

constexpr u32 kLockedCacheEnabled = 0x10000000;  // HID2

struct Fiber {
  u32 start = 0;  // 0: both as the thread's record says
  u32 argument = 0;
  // Stays in force when the creator has no current context or its hid2 is zero.
  u32 hid2 = kLockedCacheEnabled;
  CpuContext* registers = nullptr;  // null: has never run
  bool terminated = false;
};

void RunThread(u32 address, CpuContext* registers);

struct Fibers {
  KelvaneHostContinuations stacks{RunThread};
  std::map<u32, Fiber> byThread;
  u32 left = 0;  // a thread that ended on its own stack

  // Must run on another stack than the one it discards, so it's called just after a switch has
  // arrived.
  void DropStackThatWasLeft() {
    if (left != 0) stacks.Discard(left);
    left = 0;
  }
};
thread_local std::unique_ptr<Fibers> t_fibers;

Fibers& All() {
  if (!t_fibers) t_fibers = std::make_unique<Fibers>();
  return *t_fibers;
}

// Threads of the game's engine start in one function, which calls the thread object's own. Its
// creator may still be constructing that object.
void WaitForThreadObject(u32 object) {
  constexpr u32 kMillisecond = 60'750;
  constexpr int kTries = 52;
  // Addresses with the top bit set pass, such as 0x80400000; the initial zeros fail. The Contains
  // checks come before each read, so a half-built object can't raise an access violation.
  const auto isValid = [](u32 address) { return (address & 0x80000000) != 0; };
  for (int tries = 1;; ++tries) {
    u32 table = 0, function = 0;
    if (Memory::Contains(object, 4)) table = Memory::Read32(object);
    if (isValid(table) && Memory::Contains(table + 0xC, 4)) function = Memory::Read32(table + 0xC);
    if (isValid(function)) return;
    if (tries == kTries) {
      std::fprintf(stderr,
                   "[os] EGG::Thread::start target still invalid (vtable=0x%x, fn=0x%x) after "
                   "retries; continuing anyway.\n",
                   table, function);
      return;
    }
    // Sleeping lets the creator go on. The 52nd try returns before it gets here, so there are at
    // most 51 sleeps.
    SleepTicks(kMillisecond);
  }
}

void LoadStart(OSThread thread, const Fiber& fiber, CpuContext& registers) {
  constexpr u16 kHoldsFloats = 1;
  registers = {};
  try {
    LoadRegisters(thread.Context(), registers);
    // LoadRegisters leaves the floating-point state out. Without this bit fpscr keeps the zero set
    // above.
    if ((thread.Context().State() & kHoldsFloats) != 0) {
      registers.fpscr = thread.Context().Fpscr();
    }
  } catch (const Memory::AccessViolation& violation) {
    std::fprintf(stderr, "[os] Failed to load guest context from 0x%x: %s\n", thread.address,
                 violation.what());
  }
  // Replaces what the record gave, and still applies if reading the record failed part-way.
  if (fiber.start != 0) {
    registers.gpr[3] = fiber.argument;
    registers.srr0 = fiber.start;
  }
  // LoadRegisters has set pc from the record's SRR0, which may have been replaced since.
  registers.pc = registers.srr0;
  registers.hid2 = fiber.hid2;
  registers.msr = registers.srr1 | kMsrExternalInterrupts;
  VrkApplyHostNiMode(registers.fpscr);
}

// The first code on a thread's stack.
void RunThread(u32 address, CpuContext* registers) try {
  constexpr u32 kEngineThreadStart = 0x8024373C;
  const OSThread thread{address};
  // A first switch arrives here and not behind Transfer in SwitchToThread, so the stack left
  // behind has to be dropped here as well.
  All().DropStackThatWasLeft();
  Fiber& fiber = All().byThread[address];
  fiber.registers = registers;
  LoadStart(thread, fiber, *registers);
  // Switches happen with interrupts off.
  OS__EnableInterrupts_801a65c0();
  // Start and argument are kept aside because other code runs during the wait; r3 is put back
  // before the call.
  const u32 start = registers->srr0;
  const u32 argument = registers->gpr[3];
  if (start == kEngineThreadStart) WaitForThreadObject(argument);

  if (ResolveCpuTargetInfo(start)) {
    registers->gpr[3] = argument;
    InvokeIndirectCpu(start, registers);
  } else {
    std::fprintf(stderr, "[os] Thread entry 0x%x not found in registry!\n", start);
  }
  ExitThread(0);
} catch (...) {
  SystemBridge::KeepForReport(*registers);
  throw;
}

}  // namespace

namespace GuestFibers {

void CreateGuestFiber(OSThread thread, u32 start, u32 argument) {
  Fibers& all = All();
  all.stacks.Discard(thread.address);
  // Otherwise the next switch would discard the new thread's stack, which goes by the same
  // address.
  if (all.left == thread.address) all.left = 0;
  Fiber fiber{.start = start, .argument = argument};
  if (g_currentCpuContext && g_currentCpuContext->hid2 != 0) fiber.hid2 = g_currentCpuContext->hid2;
  all.byThread[thread.address] = fiber;
}

void ExitGuestThread(OSThread thread) {
  Fibers& all = All();
  const auto found = all.byThread.find(thread.address);
  if (found == all.byThread.end()) return;
  found->second.terminated = true;
  if (thread.address == all.stacks.ActiveId()) {
    // The code is still running on this stack, so dropping it has to wait for the next thread.
    all.left = thread.address;
  } else {
    all.stacks.Discard(thread.address);
  }
}

bool IsTerminated(OSThread thread) {
  const auto found = All().byThread.find(thread.address);
  return found != All().byThread.end() && found->second.terminated;
}

void SwitchToThread(OSThread previous, OSThread next) {
  Fibers& all = All();
  // No stack is active before the first switch, so the host's own stack and the persistent
  // registers become those of `previous`.
  if (all.stacks.ActiveId() == 0) {
    all.stacks.BindRoot(previous.address, GetPersistentCpuContext());
    all.byThread[previous.address].registers = GetPersistentCpuContext();
  }
  // Kept on this thread's stack, where it outlasts the time that other threads run.
  CpuContext* const current = g_currentCpuContext;
  all.stacks.Transfer(next.address, all.byThread[all.stacks.ActiveId()].registers);

  // Back again. The thread may have switched from a function that runs on a context of its own.
  g_currentCpuContext = current;
  VrkApplyHostNiMode(current->fpscr);
  all.DropStackThatWasLeft();
}

}  // namespace GuestFibers
