/*
 * Copies a thread's registers between the processor's CpuContext and its record in guest memory,
 * and keeps the system's words for the current context and for the owner of the floating-point
 * registers. SaveRegisters and LoadRegisters let an access violation through to their caller,
 * while the OS__ functions log it. A load resumes at the record's SRR0, which a save fills from
 * the link register.
 */
#include "drifmoor/os/contexts.h"

#include <cstdio>
#include <cstdlib>

#include "diagnostics/memory_error_log.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "guest_dispatch.h"
#include "interrupts/interrupts.h"

namespace {

constexpr u16 kInterruptsWereOn = 2;
constexpr u32 kFloatsAvailable = 0x2000;

[[noreturn]] void FailToLoad(const char* why) {
  std::fprintf(stderr, "[os] OS__LoadContext: %s\n", why);
  std::fflush(stderr);
  std::abort();
}

}  // namespace

void SaveRegisters(const CpuContext& from, OSContext to) {
  for (u32 i = 0; i < 32; ++i) to.Gpr(i) = from.gpr[i];
  for (u32 i = 0; i < 8; ++i) to.Gqr(i) = from.gqr[i];
  to.Cr() = from.cr;
  to.Lr() = from.lr;
  to.Ctr() = from.ctr;
  to.Xer() = from.xer;
  // A later load takes its pc from here, so the record continues at the return address, not inside
  // the function that saved.
  to.Srr0() = from.lr;
  to.Srr1() = from.msr;
}

void LoadRegisters(OSContext from, CpuContext& to) {
  for (u32 i = 0; i < 32; ++i) to.gpr[i] = from.Gpr(i);
  // The save stores this one too, but a load passes over the record's value and starts with zero.
  to.gqr[0] = 0;
  for (u32 i = 1; i < 8; ++i) to.gqr[i] = from.Gqr(i);
  to.cr = from.Cr();
  to.lr = from.Lr();
  to.ctr = from.Ctr();
  to.xer = from.Xer();
  // The status word goes to srr1 alone. msr stays as it is, and LoadStart derives it for a new
  // thread.
  to.srr0 = to.pc = from.Srr0();
  to.srr1 = from.Srr1();
}

u32 OS__GetCurrentThread_801a98b0_hle() {
  try {
    return kCurrentThread;
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "OS__GetCurrentThread_801a98b0", violation);
    return 0;
  }
}

void OS__ClearContext_801a2098(u32 context) {
  if (context == 0) return;
  try {
    const OSContext record{context};
    record.Mode() = 0;
    record.State() = 0;
    // Once the ownership is dropped, making this record current takes the float bit out of its
    // SRR1.
    if (kFloatOwner == context) kFloatOwner = 0;
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "OS__ClearContext_801a2098", violation);
  }
}

void OS__SetCurrentContext_801a1e70(u32 context) {
  try {
    // Without its top two bits the address is physical: 0x80345678 and 0xC0345678 both give
    // 0x00345678.
    kCurrentPhysicalContext = context & 0x3FFFFFFF;
    kCurrentContext = context;
    // A null context is stored in both words, but has no record to update.
    if (context == 0) return;
    const OSContext record{context};
    record.Srr1() = kFloatOwner == context ? record.Srr1() | kFloatsAvailable
                                           : record.Srr1() & ~kFloatsAvailable;
    record.State() =
        static_cast<u16>(OS_HLE_InterruptsEnabled() ? record.State() | kInterruptsWereOn
                                                    : record.State() & ~kInterruptsWereOn);
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "OS__SetCurrentContext_801a1e70", violation);
  }
}

void OS__LoadContext_801a1f58(CpuContext* context) {
  const GuestCall call(context);
  CpuContext& registers = *g_currentCpuContext;
  const OSContext record{call.Argument(0)};
  std::fprintf(stderr, "[os] OS__LoadContext_801a1f58 called: ctx=0x%x\n", record.address);
  if (record.address == 0) FailToLoad("FATAL - null context address!");
  try {
    if (record.Srr0() == 0) FailToLoad("FATAL - SRR0 (jump target) is NULL!");
    LoadRegisters(record, registers);
    record.State() = static_cast<u16>(record.State() & ~kInterruptsWereOn);
    std::fprintf(stderr, "[os] OS__LoadContext: jumping to target=0x%x SP=0x%x\n", registers.srr0,
                 registers.gpr[1]);
    // The try block spans the jump too, so a violation that the resumed code lets through also
    // ends in the abort below. A target that returns reaches FailToLoad, which keeps the promise
    // not to return.
    InvokeIndirectJump(registers.srr0, &registers);
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("os", "OS__LoadContext", violation);
    std::fflush(stderr);
    std::abort();
  }
  FailToLoad("WARNING - target returned, this is unexpected!");
}
