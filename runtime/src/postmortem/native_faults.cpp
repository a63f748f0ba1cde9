/*
 * Reports a native fault and ends the process. InstallNativeFaultReports hooks ReportNativeFault
 * into the platform layer; on a fault it claims the fatal report, logs the raw facts and passes a
 * wordier description to BrokenProcess. LogFault and DescribeNativeFault both add the label in
 * g_lastEntryLabel when it is set.
 */
#include "postmortem/native_faults.h"

#include <cstdio>

#include "diagnostics/fatal_report.h"
#include "platform/host_stack.h"
#include "platform/standard_streams.h"
#include "postmortem/broken_process.h"
#include "postmortem/guest_state_dump.h"

namespace {

// The page of the graphics pipe, taken for a host address: guest code that was translated without
// its redirection stores here.
constexpr u64 kGatherPipePage = 0xCC008;

constexpr const char* kGatherPipeHint =
    "[runtime] HINT: guest attempted a direct GX gather pipe write (0xCC00_8xxx).\n"
    "[runtime]       These must go through GX_HLE_FIFO_Write*; check the translated function for\n"
    "[runtime]       literal stores to -0x8000(r4) after lis r4,0xCC01 and route them via HLE.\n";

const char* AccessName(const platform::FaultRecord& fault) {
  // A call is tested first, so it is named as such whatever isWrite says.
  return fault.isCall ? "call" : fault.isWrite ? "write" : "read";
}

// No streams and no heap: the fault may have hit either.
void LogFault(const platform::FaultRecord& fault) {
  char text[1024];
  int length = std::snprintf(
      text, sizeof text,
      "[runtime] Native fault %s%s%s\n[runtime] Fault address: 0x%llX\n"
      "[runtime] RIP=0x%llX RSP=0x%llX\n",
      platform::FaultName(fault.signal), g_lastEntryLabel.empty() ? "" : " while executing ",
      g_lastEntryLabel.c_str(), static_cast<unsigned long long>(fault.instructionPointer),
      static_cast<unsigned long long>(fault.instructionPointer),
      static_cast<unsigned long long>(fault.stackPointer));
  platform::WriteDescriptor(platform::kStandardError, text, static_cast<u64>(length));
  if (!fault.memoryAccess) return;
  // Dropping the low 12 bits compares pages: 0xCC008000 to 0xCC008FFF all give 0xCC008 and bring
  // the hint.
  length = std::snprintf(text, sizeof text, "[runtime] Access type: %s at 0x%llX\n%s",
                         AccessName(fault), static_cast<unsigned long long>(fault.accessedAddress),
                         fault.accessedAddress >> 12 == kGatherPipePage ? kGatherPipeHint : "");
  platform::WriteDescriptor(platform::kStandardError, text, static_cast<u64>(length));
}

void ReportNativeFault(const platform::FaultRecord& fault) noexcept {
  BrokenProcess::SkipFailedPart();
  // Whoever fails to get the claim ends here, so that two failures don't both write a report.
  if (!RuntimeCrash::ClaimFatalReport()) RuntimeCrash::EndProcessNow(1);
  // Logged before the larger report, so the registers are out even if that one fails.
  LogFault(fault);
  char details[1024];
  DescribeNativeFault(fault, details, sizeof details);
  BrokenProcess::Report({"seh", "a native crash occurred", details});
  RuntimeCrash::EndBrokenProcessNow(1);
}

}  // namespace

void DescribeNativeFault(const platform::FaultRecord& fault, char* text, u64 size) {
  // The text begins with the full stop of the sentence before it and leaves its own to the format
  // below. At its longest, a write with 16 hex digits, it has 64 characters.
  char access[96] = "";
  if (fault.memoryAccess) {
    std::snprintf(access, sizeof access, ".\n\nThe game attempted a %s at host address 0x%llX",
                  AccessName(fault), static_cast<unsigned long long>(fault.accessedAddress));
  }
  std::snprintf(
      text, size,
      "A native fault (%s) occurred%s%s%s.\n\nThe process transcript and crash log contain "
      "the full CPU and stack diagnostics.",
      platform::FaultName(fault.signal), g_lastEntryLabel.empty() ? "" : " while executing ",
      g_lastEntryLabel.c_str(), access);
}

void InstallNativeFaultReports() {
  SetGuestStateWriter(SystemBridge::DumpCpuState);
  platform::PrepareHostStackCapture();
  // Last, so that a fault finds the state writer and the stack capture ready.
  platform::SetFatalFaultReporter(ReportNativeFault);
}
