// The five ways in which the game itself ends the program.
#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <string>
#include <thread>

#include "audio/ax_dsp_hle.h"
#include "config/setting_writer.h"
#include "config/window_placement.h"
#include "diagnostics/fatal_report.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/guest_text.h"
#include "guest_memory.h"
#include "postmortem/crash_file.h"
#include "postmortem/guest_state_dump.h"

namespace {

// Flushes at once, because the process may end right after the line.
void Say(const std::string& text) {
  std::fputs((text + "\n").c_str(), stderr);
  std::fflush(stderr);
}

// The exit code, the window placement and the settings must all be dealt with before the last
// call, as nothing here runs after it.
[[noreturn]] void End(int code) {
  SetRuntimeExitCode(code);
  WindowPlacementPersistence::Flush(true);
  RuntimeConfigFile::FinishWritingSettings();
  RuntimeCrash::EndProcessNow(code);
}

// What the player gets to see and to send.
void Report(std::string_view crashReason, std::string_view popupReason,
            const std::string& details) {
  // The crash files come first, so they're already written while the popup shows.
  RuntimeCrash::WriteCrashArtifacts(crashReason, details, nullptr);
  ShowRuntimeFatalPopup(popupReason, details);
  MarkFatalErrorReported();
}

// A null address gives "<null>" and not an empty text, so an empty result means that the first
// byte was zero. A text of 4096 bytes without a zero byte is cut there and marked.
std::string FatalMessage(u32 address) {
  if (address == 0) return "<null>";
  const GuestText message = ReadGuestText(address, 4096);
  return message.ended ? message.text : message.text + "<unterminated>";
}

// A panic must get through whatever it says.
std::string PanicText(u32 address) try {
  // Cut at 512 bytes without a mark. Null gives an empty text, which OS__Panic shows as "<null>"
  // for the file and leaves out for the message.
  return address == 0 ? "" : ReadGuestText(address, 512).text;
} catch (const Memory::AccessViolation&) {
  return "<invalid_guest_ptr>";
}

// Both results end with a newline, so the rule that OS__Panic appends starts on a line of its own.
std::string PanicRegisters(const CpuContext* context) {
  if (!context) return "  (CPU context is NULL)\n";
  const u32* r = context->gpr;
  return fmt::format(
      "  PC: 0x{:08X}  LR: 0x{:08X}  CTR: 0x{:08X}\n"
      "  r1: 0x{:08X}  r2: 0x{:08X}  r13: 0x{:08X}\n"
      "  r3: 0x{:08X}  r4: 0x{:08X}  r5: 0x{:08X}\n",
      context->pc, context->lr, context->ctr, r[1], r[2], r[13], r[3], r[4], r[5]);
}

}  // namespace

void OSFatal_HLE_801a4ec4(CpuContext* context) {
  // Stands in for a missing context: all arguments read as zero and the message becomes "<null>".
  // It must live as long as r, which may point into it.
  const CpuContext none{};
  const u32* r = context ? context->gpr : none.gpr;
  const std::string message = FatalMessage(r[5]);
  Say(fmt::format("[os] OS::Fatal called fg=0x{:x} bg=0x{:x} message=0x{:x} '{}'", r[3], r[4], r[5],
                  message));
  if (context) SystemBridge::DumpCpuState(context);
  Report("osfatal", "the guest operating system reported a fatal error",
         message.empty() ? "OS::Fatal was called without a message." : message);
  End(1);
}

// Takes the steps of Report in the same order, but by itself, because the popup and the crash file
// get different details here.
void PPCHalt_8012E5A4() {
  Say("[os] PPCHalt called, exiting process");
  RuntimeCrash::WriteCrashArtifacts("halt", "The guest executed PPCHalt.", nullptr);
  ShowRuntimeFatalPopup("the guest operating system halted the console",
                        "Drifmoor executed PPCHalt, which the console only reaches after an "
                        "unrecoverable error.");
  MarkFatalErrorReported();
  End(1);
}

void OS__Panic_801A2660_Cpu(CpuContext* context) {
  const std::string file = context ? PanicText(context->gpr[3]) : "";
  // Signed, so that a line of 0xFFFFFFFF shows as -1.
  const s32 line = context ? static_cast<s32>(context->gpr[4]) : 0;
  const std::string message = context ? PanicText(context->gpr[5]) : "";

  const std::string rule(40, '=');
  Say(fmt::format("\n\n{}\n[os] OS::Panic called!\n{}\n[os] Location: {}:{}", rule, rule,
                  file.empty() ? "<null>" : file, line));
  if (!message.empty()) Say("[os] Message: " + message);
  Say(rule + "\n[os] Dumping CPU state...");
  Say("[os] CPU registers:\n" + PanicRegisters(context) + rule +
      "\n[os] Flushing output and exiting...");
  // Say flushes standard error only; what still waits for standard output goes out here.
  std::fflush(stdout);

  std::string details = "Drifmoor reported an OS panic";
  if (!file.empty()) details += fmt::format(" at {}:{}", file, line);
  if (!message.empty()) details += "\n\n" + message;
  Report("panic", "the guest operating system reported a panic", details);
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  End(1);
}

void OSResetSystem() {
  Say("[os] OSResetSystem: simulating console reset");
  // The mixing worker is switched off, then joined, and only then is guest memory reset, so it
  // can't be at work while the memory changes under it.
  AxDspHle::SetMixWorkerEnabled(false);
  AxDspHle::JoinMixWorker();
  Memory::Reset();
  End(0);
}

void Exit_801AE58C(int status) {
  Say(fmt::format("[os] exit(status={}) called via 0x801AE58C", status));
  // Status 0 leaves just the line above. Status 3 would also write crash files and show the popup,
  // then end the process with code 3.
  if (status != 0) {
    Report("exit", "the game exited with an error status",
           fmt::format("Drifmoor called exit({}).", status));
  }
  End(status);
}
