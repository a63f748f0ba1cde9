// Runs the game's interrupt handlers, and knows when one is running.
//
// Interrupts never arrive asynchronously: host threads only leave a mark in a register model, and
// the main thread calls the game's handler at its next poll. While a handler runs, the game must
// not switch threads, because the host call chain below the handler would be left behind.
#pragma once

#include "cpu_context.h"
#include "memory/game_addresses.h"

inline constexpr u32 kMsrExternalInterrupts = 0x8000;

// True when the 712 bytes of an OSContext lie in mapped guest memory.
bool IsValidOsContext(u32 address);

// The guest address of interrupt n's handler in the game's own table; 0 when there is none.
u32 GuestInterruptHandler(u32 interrupt);

// Calls a handler on a private copy of `interrupted`, with interrupts off, r3 = interrupt and
// r4 = osContext. Returns the copy as the handler left it. Exceptions pass through.
CpuContext RunGuestInterruptHandler(const CpuContext& interrupted, u32 handler, u32 interrupt,
                                    u32 osContext);

// How many handlers and alarms this thread has run: an idle loop may sleep only when there were
// none.
u32 GuestHandlerRunCount();
void NoteGuestHandlerRun();

// Counts host code that runs guest callbacks outside of interrupts.
void OS_HLE_BeginDeferredGuestCallbacks();
// Throws std::logic_error when there was no matching begin.
void OS_HLE_EndDeferredGuestCallbacks();

// The pair above as an object, for callbacks that may throw.
class DeferredGuestCallbacks {
 public:
  DeferredGuestCallbacks() { OS_HLE_BeginDeferredGuestCallbacks(); }
  ~DeferredGuestCallbacks() { OS_HLE_EndDeferredGuestCallbacks(); }
  DeferredGuestCallbacks(const DeferredGuestCallbacks&) = delete;
  DeferredGuestCallbacks& operator=(const DeferredGuestCallbacks&) = delete;
};
