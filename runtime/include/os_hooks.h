// The operating-system hooks that translated code calls.
//
// The game's own scheduler, alarms and interrupt handlers run translated; at these few points they
// meet the host. All calls come from the main thread, on the host stack of the guest thread that
// makes them. Hooks that run guest handlers run them on copies of the context: the caller's
// registers stay as they are, but guest memory may have changed when the hook returns.
#pragma once

#include "cpu_context.h"

// ---- Interrupts

// After most guest calls, with the address of the function just called: every eighth poll of the
// thread delivers the interrupts that are pending. The result means nothing.
u32 OS_HLE_PollPendingKelvaneIpcInterrupt(CpuContext* context, u32 calledFunction);

// On every turn of the game's idle and wait loops. The loop keeps r1 and r13 in host registers and
// passes them. Delivers interrupts, advances the retrace clock and fires the first due alarm; when
// none of that had anything to do, it sleeps for up to a millisecond.
void OS_HLE_ServiceKelvaneIdle(CpuContext* context, u32 stackPointer, u32 smallDataBase);

// First in the game's yield: lets time pass for loops that wait for a retrace. Accepted at most
// once per millisecond; other calls return at once.
extern "C" void VI_HLE_PollRetraceGuestSpin(CpuContext* context);

// ---- Thread switches

// First in the game's thread selection and context load, which return at once when it is true: a
// guest handler is running, and the host call chain below it must not be left.
bool OS_HLE_ShouldDeferKelvaneScheduler();

// In the context load, with the context to be loaded in r3: continues the host stack on which that
// guest thread was suspended. Returns when this thread is chosen again, its own context in r3.
void OS_HLE_KelvaneTransferContext(CpuContext* context);
void OS_HLE_TraceKelvaneContextLoad(CpuContext* context);

// ---- Caches

// After a data-cache range operation: memory may have changed behind the renderer's copies of it.
// Called from destructors, so it never throws.
void KelvaneNotifyGuestDcRange(u32 guestAddress, u32 length) noexcept;
