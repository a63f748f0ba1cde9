// Starts this same program once more, for a task that must not depend on the state of the process.
//
// A broken process can't trust its heap, its locks or its libraries. A fresh one has none of its
// troubles, and knows the same functions by name. It also shows messages: a box of this process
// would outlive an interrupt.
#pragma once

#include <string>

#include "platform/types.h"

namespace platform {

// The main function of this program hands such a task on (see OwnTask). Without this call
// RunOwnProgram refuses, or a program that doesn't would start itself for ever.
void AllowOwnProgram();

// Starts the program with the task's name and these bytes, and waits for its end. Returns its exit
// code; -1 when it didn't run, -2 when something ended it. Allocates nothing and takes no lock:
// also for fault handlers.
int RunOwnProgram(const char* task, const void* data, u64 size) noexcept;

// One runs now: the player may be reading.
bool OwnProgramRuns() noexcept;
// Ends it, with the window that it may show. Every immediate end of the process does.
void EndOwnProgram() noexcept;

// In the started program: what is asked of it. An empty name: nothing, this is an ordinary start.
struct OwnTask {
  std::string name;
  std::string data;
};
OwnTask ReadOwnTask(int argc, char** argv);

}  // namespace platform
