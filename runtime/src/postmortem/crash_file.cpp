/*
 * Writes the reports of a fatal error into the run's log folder. WriteCrashArtifacts gathers the
 * state of this process, has WriteCrashFile write the text, and then lets WriteMemoryImages save
 * the large images and add its notes to the end of that same file, so both need the same reason.
 * Those two also work by themselves, for a caller that brings facts about another process.
 * FatalMissingGuestTarget handles a call that leads nowhere: it writes to the console first, then
 * the files, shows the popup and ends the process.
 */
#include "postmortem/crash_file.h"

#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <iostream>
#include <string>

#include "config/config_places.h"
#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "memory/flat_address_space.h"
#include "postmortem/guest_state_dump.h"
#include "postmortem/guest_threads.h"
#include "postmortem/host_trace.h"

namespace RuntimeCrash {

void WriteCrashFile(const CrashFacts& facts) {
  const std::filesystem::path folder = RunLogDirectory();
  std::ofstream file(folder / ("crash_" + std::string(facts.reason) + ".txt"));
  if (!file) return;
  const auto now = std::chrono::duration_cast<std::chrono::seconds>(
      std::chrono::system_clock::now().time_since_epoch());
  // Each line is flushed: the report may be cut off by a second fault.
  file << "[runtime] fatal log" << std::endl;
  file << "[runtime] reason: " << facts.reason << std::endl;
  file << "[runtime] timestamp(seconds): " << now.count() << std::endl;
  file << "[runtime] entry: " << (g_lastEntryLabel.empty() ? "<unknown>" : g_lastEntryLabel)
       << std::endl;
  if (!facts.details.empty()) file << "[runtime] details: " << facts.details << std::endl;
  if (facts.guestJumpTarget) {
    // The hexadecimal setting sticks to the stream, so it is undone before the dumps below use it.
    file << "[runtime] guest jump target: 0x" << std::hex << std::uppercase
         << *facts.guestJumpTarget << std::dec << std::nouppercase << std::endl;
  }
  SystemBridge::DumpCrashHeuristics(file, facts.guest, facts.guestJumpTarget);
  SystemBridge::DumpCpuState(file, facts.guest);
  GuestThreads::Dump(file);
  file << facts.hostStack << std::flush;
}

void WriteMemoryImages(std::string_view reason) {
  if (g_lastEntryLabel.empty()) return;  // no game ran: they hold nothing of it
  const std::filesystem::path& folder = RunLogDirectory();
  // Appends, since opening the file afresh would wipe the text that WriteCrashFile left.
  std::ofstream file(folder / ("crash_" + std::string(reason) + ".txt"), std::ios::app);
  SystemBridge::WriteGuestMemorySnapshot(file, folder / "mem1.bin");
}

void WriteCrashArtifacts(std::string_view reason, std::string_view details,
                         const u32* guestJumpTarget) noexcept try {
  const CpuContext* context = SystemBridge::ContextToReport();
  // A thread without a context of its own reports the persistent one.
  if (!context) context = GetPersistentCpuContext();
  WriteCrashFile({.reason = reason,
                  .details = details,
                  .guestJumpTarget = guestJumpTarget,
                  .guest = context,
                  .hostStack = FormatHostStackTrace()});
  static std::atomic<bool> s_memorySnapshotWritten{false};
  // Only the first caller gets past the exchange; a later report in this process leaves its text
  // without new images.
  if (!s_memorySnapshotWritten.exchange(true)) WriteMemoryImages(reason);
  std::cerr << "[runtime] crash artifacts written to "
            << RuntimeConfigFile::PathToUtf8(RunLogDirectory()) << std::endl;
} catch (...) {
  // A report that can't be written must not hide the error it is about.
}

void FatalMissingGuestTarget(u32 guestAddress, CpuContext* context) noexcept {
  const u32 lr = context ? context->lr : 0;
  std::string details;
  // Formatting can throw, and this function must not: the report then goes on with the text it
  // has, perhaps none.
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
  // With a null context this prints nothing, and the next call prints a single line.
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
