// Fibers: lines of execution with a host stack each, taking turns on the thread that made them.
//
// Beside the stack, a fiber keeps its own C++ exception state, so a switch may happen inside a
// catch block or a destructor. The guest's registers are not the fiber's business.
//
// Threads: a fiber runs only on the thread that created it.
#pragma once

#include "platform/types.h"

namespace HostContext {

class Fiber;
using Entry = void (*)(void* parameter);

// Makes the calling thread's own stack a fiber that others can switch back to. A thread that is one
// already keeps it. The handle belongs to the thread.
bool InitializeScheduler(Fiber** scheduler);
// Undoes InitializeScheduler, unless the thread was a fiber before it.
void ShutdownScheduler(Fiber* scheduler);

// The fiber that runs on the calling thread; null when the thread is none.
Fiber* Current();
bool IsCurrent(const Fiber* fiber);

// A new suspended fiber; null when there is no memory for its stack. The entry must never return,
// nor let an exception out.
Fiber* Create(u64 stackSize, Entry entry, void* parameter);
// Frees a suspended fiber without unwinding its stack. Null is ignored.
void Destroy(Fiber* fiber);

// Suspends the calling fiber and continues this one. Returns when something switches back.
void Switch(Fiber* fiber);

}  // namespace HostContext
