// A guest program of the smallest kind that can switch threads: the game's context record, its
// context load, and a selection that is told which thread comes next.
#pragma once

#include <functional>

#include "cpu_context.h"

namespace SmallGuest {

// Registers a guest function, from a static initialiser.
struct Function {
  Function(u32 guestAddress, TranslatedFunction function);
};

inline constexpr u32 kMainThread = 0x8060B418;

// Runs code as the guest's main thread on a host thread of its own, so that each run begins without
// continuations. Guest memory is laid out, all zero. What the code throws comes out here.
void Run(const std::function<void(CpuContext*)>& mainThread);

// A record for a thread that will start with entry(r3 = argument).
void CreateThread(u32 record, u32 entry, u32 argument, u32 stackTop);

// Saves the running thread, and continues the one of this record. Returns when something switches
// back.
void SwitchTo(CpuContext* context, u32 record);

}  // namespace SmallGuest
