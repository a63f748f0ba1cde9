/*
 * Finds and calls the game's interrupt handlers, and holds the state that tells whether a thread
 * switch must wait. A caller looks up a handler's address, then runs it on a copy of the
 * interrupted registers. The dispatch flags, the retrace flag and the depth of deferred callbacks
 * together decide the scheduler's answer.
 */
#include "os/guest_handlers.h"

#include <stdexcept>

#include "guest_dispatch.h"
#include "guest_memory.h"
#include "os/dispatch_flags.h"
#include "os_hooks.h"

constinit thread_local bool g_dispatchingKelvaneIpcInterrupt = false;
constinit thread_local bool g_dispatchingKelvaneDspInterrupt = false;
constinit thread_local bool g_dispatchingKelvaneAlarm = false;
// Atomic and shared by all host threads, while the three flags above belong to one thread each.
std::atomic<bool> g_advancingRetrace{false};

namespace {

constexpr u32 kOsContextSize = 0x2C8;

thread_local constinit u32 t_handlersRun = 0;
// A depth and not a flag, so that an inner pair's end does not release the outer pair.
thread_local constinit s32 t_deferredCallbackDepth = 0;

}  // namespace

bool IsValidOsContext(u32 address) {
  return address != 0 && Memory::Contains(address, kOsContextSize);
}

u32 GuestInterruptHandler(u32 interrupt) {
  const GameWord& word = kGame.handlerTable;
  const u32 table = word.address != 0 ? word.Read() : kInterruptHandlers;
  // Entries are 4-byte guest addresses: interrupt 5 is at table + 20.
  const u32 slot = table + interrupt * 4;
  return table != 0 && Memory::Contains(slot, 4) ? Memory::Read32(slot) : 0;
}

CpuContext RunGuestInterruptHandler(const CpuContext& interrupted, u32 handler, u32 interrupt,
                                    u32 osContext) {
  CpuContext context = interrupted;
  // Only the copy loses the bit: an msr of 0x9032 becomes 0x1032 here and stays 0x9032 in the
  // caller's registers.
  context.msr &= ~kMsrExternalInterrupts;
  context.gpr[3] = interrupt;
  context.gpr[4] = osContext;
  const CpuContextScope scope(&context);
  NoteGuestHandlerRun();
  InvokeIndirectCpu(handler, &context);
  return context;
}

void NoteGuestHandlerRun() { ++t_handlersRun; }
u32 GuestHandlerRunCount() { return t_handlersRun; }

void OS_HLE_BeginDeferredGuestCallbacks() { ++t_deferredCallbackDepth; }

void OS_HLE_EndDeferredGuestCallbacks() {
  // Tested before the decrement, because a depth of -1 would also count as nonzero and hold back
  // the scheduler.
  if (t_deferredCallbackDepth == 0) {
    throw std::logic_error("Kelvane deferred callback depth underflow");
  }
  --t_deferredCallbackDepth;
}

bool AnyHandlerDispatching() {
  return g_dispatchingKelvaneIpcInterrupt || g_dispatchingKelvaneDspInterrupt ||
         g_dispatchingKelvaneAlarm;
}

bool OS_HLE_ShouldDeferKelvaneScheduler() {
  return AnyHandlerDispatching() || g_advancingRetrace || t_deferredCallbackDepth != 0;
}
