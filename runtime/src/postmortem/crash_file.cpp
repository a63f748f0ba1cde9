#include "postmortem/crash_file.h"

#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <iostream>
#include <string>

#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "memory/flat_address_space.h"
#include "postmortem/guest_state_dump.h"
#include "postmortem/host_trace.h"
#include "config/config_places.h"

namespace {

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

namespace RuntimeCrash {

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

}  // namespace RuntimeCrash
