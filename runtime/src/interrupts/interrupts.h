// Delivery of the interrupts that host devices have marked as pending, and the host's side of the
// guest's interrupt enable flag.
//
// Threads: all of it on the main thread, except InterruptsEnabled.
#pragma once

#include "cpu_context.h"

// The target that the idle service's own poll carries: such a poll is always a full one.
inline constexpr u32 kIdlePollTarget = 0x804E6D20;

// An interrupt is pending, or a device works on something that ends in one soon.
bool GuestInterruptOnItsWay();

// Each delivers what is pending on the current context, if that has interrupts on and no other
// handler forbids it; otherwise the interrupt stays pending.
void OS_HLE_DispatchPendingKelvaneIpcInterrupt();  // up to 64 replies of the I/O processor
void OS_HLE_DispatchPendingKelvaneDspInterrupt();  // up to 16 mails of the sound processor
void OS_HLE_DispatchPendingKelvaneAidInterrupt();  // the end of one audio DMA block

// Whether an IPC handler is running now.
bool OS_HLE_IsKelvaneIpcInterruptDispatching();

// The interrupt enable flag as host functions see it. On at start.
bool OS_HLE_InterruptsEnabled();

// For host code that stands in for guest functions: each returns the previous flag, 0 or 1. Turning
// interrupts on delivers the replies that wait.
u32 OS__DisableInterrupts_801a65ac();
u32 OS__EnableInterrupts_801a65c0();
u32 OS__RestoreInterrupts_801a65d4(u32 level);
