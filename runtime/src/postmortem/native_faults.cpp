#include "postmortem/native_faults.h"

#include <fmt/format.h>

#include <iostream>

#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "platform/host_stack.h"
#include "postmortem/crash_file.h"
#include "postmortem/guest_state_dump.h"
#include "postmortem/host_trace.h"

namespace {

// The page of the graphics pipe, taken for a host address: guest code that was translated without
// its redirection stores here.
constexpr u64 kGatherPipePage = 0xCC008;

std::string WhileExecuting() {
  return g_lastEntryLabel.empty() ? "" : " while executing " + g_lastEntryLabel;
}

void LogFault(const platform::FaultRecord& fault) {
  std::cerr << "[runtime] Native fault " << platform::FaultName(fault.signal) << WhileExecuting()
            << "\n";
  std::cerr << fmt::format("[runtime] Fault address: 0x{:X}\n", fault.instructionPointer);
  const platform::HostFrame place = platform::DescribeHostAddress(fault.instructionPointer);
  if (!place.module.empty()) {
    std::cerr << fmt::format("[runtime] Fault module: {} +0x{:x}\n", place.module,
                             place.moduleOffset);
  }
  if (fault.memoryAccess) {
    std::cerr << fmt::format("[runtime] Access type: {} at 0x{:X}\n",
                             fault.isWrite ? "write" : "read", fault.accessedAddress);
    if (fault.accessedAddress >> 12 == kGatherPipePage) {
      std::cerr << "[runtime] HINT: guest attempted a direct GX gather pipe write (0xCC00_8xxx).\n"
                   "[runtime]       These must go through GX_HLE_FIFO_Write*; check the translated "
                   "function for\n"
                   "[runtime]       literal stores to -0x8000(r4) after lis r4,0xCC01 and route "
                   "them via HLE.\n";
    }
  }
  std::cerr << fmt::format("[runtime] RIP=0x{:X} RSP=0x{:X}\n", fault.instructionPointer,
                           fault.stackPointer);
  std::cerr << "[runtime] ===== DUMPING CPU STATE =====" << std::endl;
  SystemBridge::DumpCpuState(g_currentCpuContext);
}

void ReportNativeFault(const platform::FaultRecord& fault) noexcept {
  if (!RuntimeCrash::ClaimFatalReport()) RuntimeCrash::EndProcessNow(1);
  LogFault(fault);
  const std::string details = DescribeNativeFault(fault);
  ShowRuntimeFatalPopup("a native crash occurred", details);
  DumpHostStackTrace();
  RuntimeCrash::WriteCrashArtifacts("seh", "", nullptr);
  std::cerr << details << "\n[runtime] ===== FLUSHING OUTPUT BEFORE EXIT =====" << std::endl;
  RuntimeCrash::EndProcessNow(1);
}

}  // namespace

std::string DescribeNativeFault(const platform::FaultRecord& fault) {
  std::string text = fmt::format("A native fault ({}) occurred{}",
                                 platform::FaultName(fault.signal), WhileExecuting());
  if (fault.memoryAccess) {
    text += fmt::format(".\n\nThe game attempted a {} at host address 0x{:X}",
                        fault.isWrite ? "write" : "read", fault.accessedAddress);
  }
  return text +
         ".\n\nThe process transcript and crash log contain the full CPU and stack diagnostics.";
}

void InstallNativeFaultReports() {
  SetGuestStateWriter(SystemBridge::DumpCpuState);
  platform::PrepareHostStackCapture();
  platform::SetFatalFaultReporter(ReportNativeFault);
}
