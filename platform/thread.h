// Names, priorities and processor counts of host threads.
#pragma once

#include <string_view>

#include "platform/types.h"

namespace platform {

// Names the calling thread for debuggers and the profiler. The system may keep only the start.
void NameCurrentThread(std::string_view name);

enum class ThreadPriority { BelowNormal, Normal, AboveNormal, High };

// Asks for a priority for the calling thread. False: the user's rights do not allow it, and the
// thread keeps the priority it had; the program works the same, only less evenly under load.
bool SetCurrentThreadPriority(ThreadPriority priority);

// The number that the system's tools show for the calling thread.
u32 CurrentThreadId();

struct ProcessorCounts {
  u32 logical;   // at least 1
  u32 physical;  // at least 1, at most `logical`
};

// Of the processors this process may run on. Reads the system every time: keep the answer.
ProcessorCounts CountProcessors();

}  // namespace platform
