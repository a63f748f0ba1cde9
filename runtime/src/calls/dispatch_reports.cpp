// What the player is told when guest code goes where no host code is.
#include <fmt/format.h>

#include <cstdio>
#include <string>

#include "diagnostics/fatal_report.h"
#include "guest_dispatch.h"
#include "postmortem/crash_file.h"
#include "postmortem/host_trace.h"
#include "ppc_helpers.h"

void ReportMissingCpuTarget(u32 guestAddress, CpuContext* context) {
  RuntimeCrash::FatalMissingGuestTarget(guestAddress, context);
}

// Reports in order of what must survive: console text first, then the crash files, then the popup,
// and only then does the process end with code 1.
void ReportMissingIndirectJumpTarget(u32 guestAddress, CpuContext* context) {
  // Without a context the persistent CPU state stands in, so the register line can be printed
  // either way.
  const CpuContext& cpu = context ? *context : g_persistentCpu;
  fmt::print(stderr,
             "[runtime] InvokeIndirectJump: target 0x{:x} is not a registered function.\n"
             "This is likely a switch statement jump table that the translator\n"
             "failed to recognize. The function containing this bctr needs\n"
             "proper switch pattern recognition.\n",
             guestAddress);
  fmt::print(stderr,
             "[runtime] Indirect jump context: pc=0x{:x} lr=0x{:x} ctr=0x{:x} r1=0x{:x} r3=0x{:x} "
             "r29=0x{:x} r30=0x{:x} r31=0x{:x}\n",
             cpu.pc, cpu.lr, cpu.ctr, cpu.gpr[1], cpu.gpr[3], cpu.gpr[29], cpu.gpr[30],
             cpu.gpr[31]);
  DumpHostStackTrace();
  // Flushed here so that the text is out even if a later step fails.
  std::fflush(stderr);

  const std::string explanation = fmt::format(
      "The game stopped because an indirect jump targeted guest address 0x{:x}, but "
      "that address is not a registered translated function.\n\n"
      "The translator may have missed a switch/jump-table target.",
      guestAddress);
  // Written before the popup, so the files already exist if the process is killed while the
  // message is showing.
  RuntimeCrash::WriteCrashArtifacts("missing_jump_target", explanation, &guestAddress);
  SetRuntimeExitCode(1);
  ShowRuntimeFatalPopup("Missing indirect jump target", explanation);
  MarkFatalErrorReported();
  RuntimeCrash::EndProcessNow(1);
}

// A null `detail` prints as nothing on stderr, while the report gets a default sentence.
void PPC_Undefined(u32 pc, u32 instruction, const char* detail) {
  std::fprintf(stderr, "[runtime] UNDEFINED guest instruction: pc=0x%08X raw=0x%08X %s\n", pc,
               instruction, detail ? detail : "");
  char text[256];
  // Cuts the message at 255 characters; a longer `detail` appears in full only in the stderr line
  // above.
  std::snprintf(text, sizeof text,
                "The game stopped because it reached an unsupported guest instruction at PC 0x%08X "
                "(instruction 0x%08X).\n\n%s",
                pc, instruction, detail ? detail : "No additional details were provided.");
  AbortWithReport("Unsupported guest instruction", text);
}
