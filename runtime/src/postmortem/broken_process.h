// The report of a process that can't be trusted any more: a native fault, an abort out of the
// allocator, a game that hangs.
//
// It relies on nothing but system calls. The facts go into a crash file first, written from fixed
// memory. Then come the images of guest memory and the native stack. A fresh start of this program
// (platform/own_program.h) turns all that into the crash file that every error leaves, with names,
// and shows the popup.
#pragma once

#include "cpu_context.h"
#include "platform/own_program.h"

namespace BrokenProcess {

// Once, when the run's log folder exists. The calling thread is the one that runs guest code.
void Prepare();

struct Error {
  const char* crashFile;    // crash_<this>.txt
  const char* popupReason;  // null: no popup
  const char* details;      // for the popup and the file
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
