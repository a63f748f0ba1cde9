/*
 * Handles abort, exit and std::terminate. The abort and terminate handlers claim the fatal report,
 * write it and end the process; the exit handler waits for another report, finishes writing the
 * settings and reports a nonzero exit code that nothing has explained yet. RunningGame holds the
 * flag that decides whether an exit goes on to the usual destructors.
 */
#include "start/process_handlers.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <exception>
#include <iostream>
#include <string>

#include "config/setting_writer.h"
#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "diagnostics/transcript.h"
#include "memory/flat_address_space.h"
#include "platform/process.h"
#include "postmortem/broken_process.h"
#include "postmortem/crash_file.h"
#include "postmortem/guest_state_dump.h"
#include "postmortem/host_trace.h"

namespace {

// Atomic, since exit may be called on another thread than the one that owns the RunningGame.
std::atomic<bool> g_gameRuns{false};

// Also called by the allocator, when it finds its heap destroyed, with its lock held.
void AbortSignalHandler(int) {
  BrokenProcess::SkipFailedPart();
  if (FatalErrorReported() || !RuntimeCrash::ClaimFatalReport())
    RuntimeCrash::EndBrokenProcessNow(1);
  GuestFlat::LogFaultSummary();
  const AbortReport& known = ReasonOfAbort();
  // An empty reason means that none was noted, and the general text is used. The renderer's log
  // callback notes one on a fatal message.
  const bool isKnown = known.reason[0] != 0;
  BrokenProcess::Report(
      {"sigabrt", isKnown ? known.reason : "a fatal internal error occurred",
       isKnown
           ? known.details
           : "The process called abort while running the game or Ochre renderer.\n\nThis usually "
             "means an unimplemented function, failed renderer assertion, or another unrecoverable "
             "runtime condition was reached."});
  RuntimeCrash::EndBrokenProcessNow(1);
}

void AtExitHandler(int code) {
  static std::atomic<bool> s_done{false};
  // This handler is registered again for a running game, so the second call must do nothing.
  if (s_done.exchange(true)) return;
  RuntimeCrash::WaitForOtherFatalReport();
  RuntimeConfigFile::FinishWritingSettings();
  GuestFlat::LogFaultSummary();
  if (!FatalErrorReported() && RuntimeExitCode() != 0) {
    RuntimeCrash::WriteCrashArtifacts("exitcode", "", nullptr);
    ShowRuntimeFatalPopup("the runtime exited with an error",
                          "The game stopped after reporting a fatal error. Check the process "
                          "transcript and crash log for details.");
  }
  // exit doesn't unwind the stack, so a RunningGame there still counts and the remaining exit
  // handlers and static destructors are skipped.
  if (g_gameRuns) RuntimeCrash::EndProcessNow(code);
  std::cerr.flush();
  std::cout.flush();
  std::fflush(stdout);
  std::fflush(stderr);
  // After the flushes, so that buffered output still gets into the transcript.
  DrainProcessTranscript();
}

std::string DescribeCurrentException() {
  const std::exception_ptr current = std::current_exception();
  if (!current) return "std::terminate() without current exception.";
  std::string description = "Unhandled non-std C++ exception.";
  try {
    // Rethrowing gives access to the exception's type; one that isn't a std::exception keeps the
    // text set above.
    std::rethrow_exception(current);
  } catch (const std::exception& error) {
    description = std::string("Unhandled C++ exception: ") + error.what();
  } catch (...) {
  }
  std::cerr << "[runtime] " << description << std::endl;
  return description;
}

[[noreturn]] void TerminateHandler() {
  // The claim comes before any output, so a failure that is already being reported gets no second
  // report.
  if (FatalErrorReported() || !RuntimeCrash::ClaimFatalReport()) RuntimeCrash::EndProcessNow(1);
  const std::string description = DescribeCurrentException();
  RuntimeCrash::WriteCrashArtifacts("terminate", description, nullptr);
  std::cerr << "[runtime] std::terminate() called - program exiting" << std::endl;
  DumpHostStackTrace();
  if (const CpuContext* context = SystemBridge::ContextToReport()) {
    std::cerr << "[runtime] CPU state at terminate:" << std::endl;
    SystemBridge::DumpCpuState(context);
  }
  ShowRuntimeFatalPopup("an unhandled C++ exception occurred", description);
  RuntimeCrash::EndProcessNow(1);
}

}  // namespace

void InstallProcessHandlers() {
  std::signal(SIGABRT, AbortSignalHandler);
  platform::CallAtExit(AtExitHandler);
  std::set_terminate(TerminateHandler);
}

RunningGame::RunningGame() {
  g_gameRuns = true;
  platform::CallAtExit(AtExitHandler);  // once more, to come before the destructors of this moment
}
RunningGame::~RunningGame() { g_gameRuns = false; }
