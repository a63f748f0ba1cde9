// How every fatal error of the program reaches the player: one popup, a crash file in this run's
// log folder, exit code 1.
//
// A reporter logs what it knows, then writes the crash file (postmortem/crash_file.h), shows the
// popup, marks the error as reported and ends the process with EndProcessNow. The rooms below that
// file's log what they know and abort; the handler of aborts does the rest. None of these calls
// throws. Any thread.
#pragma once

#include <filesystem>
#include <string_view>

#include "platform/types.h"

struct CpuContext;

// "The game stopped because <reason>." with the details and the log folder to send. Shown once
// per process; blocks until it is closed. With OXBARROW_AUTOMATED_PROBE=1 only a line on
// standard error, for every report.
void ShowRuntimeFatalPopup(std::string_view reason, std::string_view details) noexcept;

// For rooms below the crash file, when nothing can go on: the handler of aborts writes the file,
// then shows the popup with this reason and these details. Log what you know before.
[[noreturn]] void AbortWithReport(std::string_view reason, std::string_view details) noexcept;
// The same for an abort that somebody else is about to call.
void NoteReasonOfAbort(std::string_view reason, std::string_view details) noexcept;
struct AbortReport {
  char reason[128];
  char details[4096];
};
// Of the first such call; an empty reason when the abort came from elsewhere.
const AbortReport& ReasonOfAbort() noexcept;

// The error is fully reported: the handlers that run when the process ends add nothing to it.
void MarkFatalErrorReported() noexcept;
bool FatalErrorReported() noexcept;

// The guest's registers and stack on standard error, for reports of the rooms below those that can
// read them. The writer comes with native fault reports (postmortem/native_faults.h).
void DumpGuestState(const CpuContext* context) noexcept;
void SetGuestStateWriter(void (*writer)(const CpuContext*) noexcept);

// What the process ends with. A code other than 0 that nobody reported is reported at exit.
void SetRuntimeExitCode(int code) noexcept;
// The code set last; 0 when none was.
int RuntimeExitCode() noexcept;

namespace RuntimeCrash {

// This run's folder for the transcript and crash files. Created by the first call, which also
// deletes the folders of runs older than four days.
const std::filesystem::path& RunLogDirectory();

// For a process that reports for another one. Before the first use of the folder.
void AdoptRunLogDirectory(const std::filesystem::path& folder);

// Ends the process at once: the standard streams are flushed, the transcript receives its last
// lines, no static object is destroyed and no at-exit handler runs. Safe on every thread and
// guest fiber. All immediate exits go through here; a bare _Exit loses the report itself.
[[noreturn]] void EndProcessNow(int code) noexcept;

// The same for a process whose streams may be locked for good: nothing is flushed.
[[noreturn]] void EndBrokenProcessNow(int code) noexcept;

// Claims the report of a native fault, an abort or a terminate for the calling thread. False when
// this thread has it already, so that the report itself failed: end the process. When another
// thread is reporting, waits for that one to end the process. From the claim on, a report that
// gets stuck (the fault hit code that holds the allocator's lock, say) ends the process with code
// 1 after half a minute; an open popup stops that time.
bool ClaimFatalReport() noexcept;

// Stops that time, and starts it anew.
void StopReportTime() noexcept;
void StartReportTime() noexcept;
// Something that may take long goes on: the time starts anew when this thread has claimed a report.
void NoteReportProgress() noexcept;

// Returns unless another thread is reporting: then that thread ends the process.
void WaitForOtherFatalReport() noexcept;

}  // namespace RuntimeCrash
