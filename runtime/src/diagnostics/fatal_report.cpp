#include "diagnostics/fatal_report.h"

#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>

#include "config/config_places.h"
#include "cpu_context_scope.h"
#include "diagnostics/run_log_folder.h"
#include "diagnostics/transcript.h"
#include "embedded_image.h"
#include "memory/flat_address_space.h"
#include "platform/dialogs.h"
#include "platform/environment.h"
#include "platform/process.h"
#include "postmortem/guest_state_dump.h"
#include "postmortem/host_trace.h"

namespace {

std::atomic<bool> g_fatalPopupShown{false};
std::atomic<bool> g_fatalErrorReported{false};
std::atomic<int> g_lastExitCode{0};

// Whose report it is: the address of that thread's own t_identity.
thread_local char t_identity;
std::atomic<const char*> g_reportingThread{nullptr};

constexpr unsigned kReportingSeconds = 30;

bool ReportedByThisThread() { return g_reportingThread.load() == &t_identity; }

std::string PopupText(std::string_view reason, std::string_view details) {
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

void WriteCrashLog(std::string_view reason, std::string_view details, const u32* guestJumpTarget) {
  const std::filesystem::path folder = RuntimeCrash::RunLogDirectory();
  std::ofstream file(folder / ("crash_" + std::string(reason) + ".txt"));
  if (!file) return;
  const auto now = std::chrono::duration_cast<std::chrono::seconds>(
      std::chrono::system_clock::now().time_since_epoch());
  // Each line is flushed: the report may be cut off by a second fault.
  file << "[runtime] fatal log" << std::endl;
  file << "[runtime] reason: " << reason << std::endl;
  file << "[runtime] timestamp(seconds): " << now.count() << std::endl;
  file << "[runtime] entry: " << (g_lastEntryLabel.empty() ? "<unknown>" : g_lastEntryLabel)
       << std::endl;
  if (!details.empty()) file << "[runtime] details: " << details << std::endl;
  if (guestJumpTarget) {
    file << "[runtime] guest jump target: 0x" << std::hex << std::uppercase << *guestJumpTarget
         << std::dec << std::nouppercase << std::endl;
  }
  const CpuContext* context = SystemBridge::ContextToReport();
  if (!context) context = GetPersistentCpuContext();
  SystemBridge::DumpCrashHeuristics(file, context, guestJumpTarget);
  SystemBridge::DumpCpuState(file, context);
  file << FormatHostStackTrace() << std::flush;

  static std::atomic<bool> s_memorySnapshotWritten{false};
  if (!s_memorySnapshotWritten.exchange(true)) {
    SystemBridge::WriteGuestMemorySnapshot(file, folder / "mem1.bin");
  }
  file.flush();
  std::cerr << "[runtime] crash artifacts written to " << RuntimeConfigFile::PathToUtf8(folder)
            << std::endl;
}

}  // namespace

void ShowRuntimeFatalPopup(std::string_view reason, std::string_view details) noexcept try {
  if (platform::IsSwitchedOn("OXBARROW_AUTOMATED_PROBE")) {
    std::fprintf(stderr, "[runtime] [probe-fatal-dialog-suppressed] %.*s: %.*s\n",
                 static_cast<int>(reason.size()), reason.data(), static_cast<int>(details.size()),
                 details.data());
    return;
  }
  if (g_fatalPopupShown.exchange(true)) return;
  const std::string text = PopupText(reason, details);
  const std::string caption = std::string(RuntimeProduct::Active().displayName) + " - Fatal Error";
  const bool timed = ReportedByThisThread();
  if (timed) platform::EndProcessAfter(0, 0);
  const bool shown = platform::ShowErrorBox(caption, text);
  if (timed) platform::EndProcessAfter(kReportingSeconds, 1);
  if (!shown) std::cerr << "[runtime] " << caption << ": " << text << std::endl;
} catch (...) {
  // The crash log and the log lines are all that is left to the player.
}

void MarkFatalErrorReported() noexcept { g_fatalErrorReported = true; }
bool FatalErrorReported() noexcept { return g_fatalErrorReported; }

void SetRuntimeExitCode(int code) noexcept { g_lastExitCode = code; }
int RuntimeExitCode() noexcept { return g_lastExitCode; }

namespace RuntimeCrash {

const std::filesystem::path& RunLogDirectory() {
  // Never destroyed: reports come until the very end of the process.
  static const auto& folder = *new std::filesystem::path(
      CreateRunLogFolder(RuntimeConfigFile::ApplicationDataDirectory() / "Logs",
                         RuntimeProduct::Active().id == 1 ? "tinselback" : "base"));
  return folder;
}

void WriteCrashArtifacts(std::string_view reason, std::string_view details,
                         const u32* guestJumpTarget) noexcept try {
  WriteCrashLog(reason, details, guestJumpTarget);
} catch (...) {
  // A report that can't be written must not hide the error it is about.
}

void FatalMissingGuestTarget(u32 guestAddress, CpuContext* context) noexcept {
  const u32 lr = context ? context->lr : 0;
  std::string details;
  try {
    fmt::print(stderr,
               "[runtime] InvokeIndirectCpu: target 0x{:x} not translated (missing function)\n"
               "[runtime] Caller LR = 0x{:x}\n",
               guestAddress, lr);
    details = fmt::format(
        "The game stopped because it tried to execute guest address 0x{:x}, but that function was "
        "not translated or registered.\n\nCaller LR: 0x{:x}",
        guestAddress, lr);
    if (guestAddress == 0) {
      details +=
          "\n\nA jump to address 0 usually means a virtual call through a bad object pointer; the "
          "crash log heuristics have details.";
    }
  } catch (...) {
  }
  SystemBridge::DumpCrashHeuristics(std::cerr, context, &guestAddress);
  SystemBridge::DumpCpuState(std::cerr, context);
  WriteCrashArtifacts("missing_target", details, &guestAddress);
  ShowRuntimeFatalPopup("Missing translated function", details);
  MarkFatalErrorReported();
  // Not exit: this is a guest thread's stack, which exit's destructors would free under our feet.
  GuestFlat::LogFaultSummary();
  EndProcessNow(1);
}

void EndProcessNow(int code) noexcept {
  WaitForOtherFatalReport();
  try {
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

bool ClaimFatalReport() noexcept {
  const char* nobody = nullptr;
  if (g_reportingThread.compare_exchange_strong(nobody, &t_identity)) {
    platform::EndProcessAfter(kReportingSeconds, 1);
    return true;
  }
  if (ReportedByThisThread()) return false;
  WaitForOtherFatalReport();
  return false;
}

void WaitForOtherFatalReport() noexcept {
  while (g_reportingThread.load() && !ReportedByThisThread()) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

}  // namespace RuntimeCrash
