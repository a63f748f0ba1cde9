/*
 * Keeps the process-wide state of a fatal end and brings the process down in order.
 * ClaimFatalReport makes one thread the reporter and starts a time limit, which progress renews
 * and an open error box suspends. Other threads that claim or call EndProcessNow wait meanwhile,
 * so they don't cut the report short. The reason for an abort is kept in fixed memory, and the log
 * folder is settled at its first use.
 */
#include "diagnostics/fatal_report.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <string>
#include <thread>

#include "config/config_places.h"
#include "diagnostics/run_log_folder.h"
#include "diagnostics/transcript.h"
#include "embedded_image.h"
#include "platform/dialogs.h"
#include "platform/environment.h"
#include "platform/process.h"

namespace {

std::atomic<bool> g_fatalPopupShown{false};
std::atomic<bool> g_fatalErrorReported{false};
std::atomic<int> g_lastExitCode{0};

// Does nothing by default, so DumpGuestState can call it without a test; a writer set later must
// not be null.
void (*g_guestStateWriter)(const CpuContext*) noexcept = [](const CpuContext*) noexcept {};

// Whose report it is: the address of that thread's own t_identity.
thread_local char t_identity;
// Null until a thread claims the report, and never reset, so the first claim holds for the rest of
// the process.
std::atomic<const char*> g_reportingThread{nullptr};

constexpr unsigned kReportingSeconds = 30;

bool ReportedByThisThread() { return g_reportingThread.load() == &t_identity; }

std::string PopupText(std::string_view reason, std::string_view details) {
  // Of 5000 bytes of details the box shows the first 4096 and adds the note about the crash log.
  constexpr size_t kShownDetails = 4096;
  std::string text = "The game stopped because ";
  text += reason.empty() ? "a fatal error occurred" : reason;
  text += ".\n\n";
  if (details.empty()) {
    text += "No additional details were available.";
  } else {
    text += details.substr(0, kShownDetails);
    if (details.size() > kShownDetails) {
      text += "\n\n[Additional details were written to the crash log.]";
    }
  }
  text +=
      "\n\nTo report this, zip and attach this folder (it holds the log and crash files of this "
      "run):\n";
  text += RuntimeConfigFile::PathToUtf8(RuntimeCrash::RunLogDirectory());
  text += "\n\nPlease also say where in the game you were.";
  return text;
}

// Cuts the text to fit and always ends it with a zero: an array of 8 keeps "overflo" of
// "overflowing". It allocates nothing, so it also works when memory has run out.
template <size_t kSize>
void Copy(char (&target)[kSize], std::string_view text) {
  const size_t length = std::min(text.size(), kSize - 1);
  std::memcpy(target, text.data(), length);
  target[length] = 0;
}

AbortReport g_abortReport{};  // written once, before the abort
std::filesystem::path& AdoptedRunLogDirectory() {
  static auto& folder = *new std::filesystem::path;
  return folder;
}

}  // namespace

void NoteReasonOfAbort(std::string_view reason, std::string_view details) noexcept {
  static std::atomic<bool> s_taken{false};
  // The first reason wins; failures that follow from it don't overwrite it.
  if (s_taken.exchange(true)) return;
  Copy(g_abortReport.details, details);
  Copy(g_abortReport.reason, reason);
}
void AbortWithReport(std::string_view reason, std::string_view details) noexcept {
  NoteReasonOfAbort(reason, details);
  std::abort();
}
const AbortReport& ReasonOfAbort() noexcept { return g_abortReport; }

void ShowRuntimeFatalPopup(std::string_view reason, std::string_view details) noexcept try {
  // An automated run has nobody to close a box, so the text goes to stderr. The lengths are passed
  // along because a string_view need not end in a zero.
  if (platform::IsSwitchedOn("OXBARROW_AUTOMATED_PROBE")) {
    std::fprintf(stderr, "[runtime] [probe-fatal-dialog-suppressed] %.*s: %.*s\n",
                 static_cast<int>(reason.size()), reason.data(), static_cast<int>(details.size()),
                 details.data());
    return;
  }
  if (g_fatalPopupShown.exchange(true)) return;
  const std::string text = PopupText(reason, details);
  const std::string caption = std::string(RuntimeProduct::Active().displayName) + " - Fatal Error";
  // The player may read for longer than the time limit, which would end the process under the open
  // box. Only the reporting thread may stop the clock, as it runs for that thread's report.
  const bool timed = ReportedByThisThread();
  if (timed) RuntimeCrash::StopReportTime();
  const bool shown = platform::ShowErrorBox(caption, text);
  if (timed) RuntimeCrash::StartReportTime();
  if (!shown) std::cerr << "[runtime] " << caption << ": " << text << std::endl;
} catch (...) {
  // The crash log and the log lines are all that is left to the player.
}

void SetGuestStateWriter(void (*writer)(const CpuContext*) noexcept) {
  g_guestStateWriter = writer;
}
void DumpGuestState(const CpuContext* context) noexcept { g_guestStateWriter(context); }

void MarkFatalErrorReported() noexcept { g_fatalErrorReported = true; }
bool FatalErrorReported() noexcept { return g_fatalErrorReported; }

void SetRuntimeExitCode(int code) noexcept { g_lastExitCode = code; }
int RuntimeExitCode() noexcept { return g_lastExitCode; }

namespace RuntimeCrash {

// The choice is made once, at the first call. An adopted folder is used as it is; otherwise a new
// one is created.
const std::filesystem::path& RunLogDirectory() {
  // Never destroyed: reports come until the very end of the process.
  static const auto& folder = *new std::filesystem::path(
      !AdoptedRunLogDirectory().empty()
          ? AdoptedRunLogDirectory()
          : CreateRunLogFolder(RuntimeConfigFile::ApplicationDataDirectory() / "Logs",
                               RuntimeProduct::Active().id == 1 ? "tinselback" : "base"));
  return folder;
}

// Must come before the first call of RunLogDirectory, after which it has no effect.
void AdoptRunLogDirectory(const std::filesystem::path& folder) {
  AdoptedRunLogDirectory() = folder;
}

void StopReportTime() noexcept { platform::EndProcessAfter(0, 0); }
void StartReportTime() noexcept { platform::EndProcessAfter(kReportingSeconds, 1); }

void NoteReportProgress() noexcept {
  // Each sign of progress grants the full 30 seconds again: with one at 20 and one at 40 seconds,
  // the limit is reached at 70. Calls from other threads change nothing.
  if (ReportedByThisThread()) StartReportTime();
}

// Unlike EndProcessNow it neither waits for a report nor flushes streams, either of which could
// block in a broken process.
void EndBrokenProcessNow(int code) noexcept {
  DrainProcessTranscript();
  platform::EndProcessImmediately(code);
}

void EndProcessNow(int code) noexcept {
  WaitForOtherFatalReport();
  try {
    // Flushed before the transcript is drained, so that buffered text still gets into it. A stream
    // set to throw must not end this noexcept function.
    std::cout.flush();
    std::cerr.flush();
  } catch (...) {
  }
  // Not all streams: another thread may hold the lock of one for good.
  std::fflush(stdout);
  std::fflush(stderr);
  DrainProcessTranscript();
  platform::EndProcessImmediately(code);
}

// True for the first thread only. The same thread gets false at once if it fails again during its
// report; any other stays in the wait below until the process ends.
bool ClaimFatalReport() noexcept {
  const char* nobody = nullptr;
  if (g_reportingThread.compare_exchange_strong(nobody, &t_identity)) {
    StartReportTime();
    return true;
  }
  if (ReportedByThisThread()) return false;
  WaitForOtherFatalReport();
  return false;
}

void WaitForOtherFatalReport() noexcept {
  // Returns at once if nobody reports or the caller is the reporter. Polling takes no lock that a
  // stopped thread might hold.
  while (g_reportingThread.load() && !ReportedByThisThread()) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

}  // namespace RuntimeCrash
