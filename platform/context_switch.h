// Several host stacks that take turns on one thread.
//
// A switch keeps what the calling convention asks a function to keep: the callee-saved registers,
// the rounding and flush mode of SSE and the x87 control word. Everything else that belongs to a
// line of execution (the exceptions being handled, the guest registers) is the caller's to carry.
//
// A stack may only be resumed on the thread that suspended it. An exception must not leave the
// entry function: the stack ends there, and the process terminates.
#pragma once

#include "platform/types.h"

namespace platform {

// Memory for a host stack. The page below it has no access, so that an overflow faults at once
// instead of writing over a neighbour. Pages cost memory only when they are first touched.
class GuardedStack {
 public:
  explicit GuardedStack(u64 size);  // throws std::bad_alloc
  ~GuardedStack();
  GuardedStack(const GuardedStack&) = delete;
  GuardedStack& operator=(const GuardedStack&) = delete;

  void* Top() const { return top_; }  // 16-byte aligned; the stack grows down from here

 private:
  void* mapping_;
  u64 mappedSize_;
  void* top_;
};

// A suspended line of execution: its stack pointer, with the saved registers above it.
using SuspendedStack = void*;
using StackEntry = void (*)(void* argument);

// Prepares an unused stack: its first resume calls entry(argument), which must never return.
SuspendedStack PrepareStack(void* top, StackEntry entry, void* argument);

// Suspends the caller, stores where to resume it in `suspended`, and continues `resumed`.
// Returns when something resumes the stored value. Each value is good for one resume.
extern "C" void platform_switch_stack(SuspendedStack* suspended, SuspendedStack resumed);

}  // namespace platform
