// The report of a process that can't be trusted any more: a native fault, an abort out of the
// allocator, a game that hangs.
//
// It relies on nothing but system calls. The facts go into a crash file first, written from fixed
// memory. A fresh start of this program (platform/own_program.h) gets them with the native stack
// and a copy of guest memory. It writes the crash file that every error leaves, with names, then
// the images of guest memory, and shows the popup.
#pragma once

#include <span>

#include "cpu_context.h"
#include "platform/own_program.h"

namespace BrokenProcess {

// Once, when the run's log folder exists. The calling thread is the one that runs guest code.
void Prepare();

struct Error {
  const char* crashFile;    // crash_<this>.txt
  const char* popupReason;  // null: no popup
  const char* details;      // for the popup and the file
  // Whose native stacks the file shows; without any, the caller's. Taking those of others needs a
  // process that is whole, if stuck.
  std::span<const u32> threads = {};
};

// Returns when everything is written and the player has closed the popup. Any thread, also inside a
// fault or an abort.
void Report(const Error& error) noexcept;

// A fault inside the report above: goes on with what comes after the part that failed. Returns when
// no report is running on this thread.
void SkipFailedPart() noexcept;

// What the fresh program does. False when the task isn't one of ours.
bool Finish(const platform::OwnTask& task);

}  // namespace BrokenProcess
