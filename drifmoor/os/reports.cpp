// The game's messages to its developers, as lines that begin with "[OSReport] ".
//
// Runs of one message become a count, and the first warnings and panics come with the processor's
// state.
#include <cstdio>
#include <set>
#include <string>

#include "drifmoor/guest_call.h"
#include "drifmoor/os/functions.h"
#include "drifmoor/os/guest_printf.h"
#include "drifmoor/os/guest_text.h"
#include "guest_memory.h"
#include "postmortem/guest_state_dump.h"

namespace {

// An unreadable address yields a placeholder, so one bad pointer does not cost the rest of the
// report.
std::string GetGuestString(u32 address) {
  try {
    return ReadGuestText(address, 4096).text;
  } catch (const Memory::AccessViolation&) {
    return "<invalid_guest_memory>";
  }
}

// The arguments behind the format, where the guest's calling convention puts them.
class OsReportVarArgState {
 public:
  // Keeps a reference, so the context must outlive this object.
  explicit OsReportVarArgState(const CpuContext& context) : context_(context) {}

  // r4 to r10, then the caller's parameter area.
  u32 NextU32() {
    constexpr u32 kInRegisters = 7;
    const u32 index = gprIndex_++;
    if (index < kInRegisters) return context_.gpr[4 + index];
    // r3 holds the format, so index 0 is r4 and 6 is r10. Index 7 is the word at r1 + 8, index 8
    // the one at r1 + 12.
    const u32 address = context_.gpr[1] + 8 + 4 * (index - kInRegisters);
    if (Memory::Contains(address, 4)) return Memory::Read32(address);
    if (!missingWarned_) {
      std::fputs("[OSReport] warning: missing GPR vararg; defaulting to 0\n", stdout);
      missingWarned_ = true;
    }
    return 0;
  }
  // Two registers, of which the first is r5, r7 or r9.
  u64 NextU64() {
    // Makes the index odd. From 0 it goes to 1, which skips r4 and reads r5 and r6; 3 stays and
    // reads r7 and r8; 6 goes to 7, the first word on the stack.
    gprIndex_ |= 1;
    // Read in a statement of its own, because the operands of | have no fixed order and the high
    // word comes first.
    const u64 high = NextU32();
    return high << 32 | NextU32();
  }
  f64 NextDouble() {
    constexpr u32 kInRegisters = 8;
    // f1 to f8, counted apart from the general registers. Further ones read as 0.0.
    return fprIndex_ < kInRegisters ? FprDouble(context_, 1 + fprIndex_++) : 0.0;
  }

 private:
  const CpuContext& context_;
  u32 gprIndex_ = 0;
  u32 fprIndex_ = 0;
  bool missingWarned_ = false;
};

std::string FormatReport(const CpuContext& context, const std::string& format) {
  OsReportVarArgState arguments(context);
  u64 written = 0;
  return RuntimeHle::FormatGuestPrintf(
      format, written, [&] { return arguments.NextU32(); }, [&] { return arguments.NextU64(); },
      [&] { return arguments.NextDouble(); },
      [](u32 address) { return address == 0 ? "(null)" : GetGuestString(address); });
}

void PrintLine(const std::string& message) {
  std::printf("[OSReport] %s%s", message.c_str(), message.ends_with('\n') ? "" : "\n");
  std::fflush(stdout);
}

// True when the message is the last one again.
bool IsRepetition(const std::string& message) {
  static std::string last;
  static u64 repeated = 0;
  // Blank messages never become the last one. During a run they are swallowed, so that A, A,
  // blank, A still counts as 2 repetitions; otherwise they are printed.
  if (message.find_first_not_of(" \t\r\n") == std::string::npos) return repeated != 0;
  if (message == last) {
    ++repeated;
    return true;
  }
  if (repeated != 0) {
    // The count appears only when a different message arrives, just ahead of it.
    PrintLine("previous message repeated " + std::to_string(repeated) + " time(s)");
  }
  repeated = 0;
  last = message;
  return false;
}

void DumpStateOfWarning(const CpuContext& context, const std::string& message) {
  constexpr size_t kMostDumps = 8;
  static std::set<std::string> dumped;
  if (message.find(" Warning:") == std::string::npos &&
      message.find(" Panic:") == std::string::npos) {
    return;
  }
  // The size is tested first, so the set stops at 8 entries. A message already in it is not dumped
  // twice.
  if (dumped.size() == kMostDumps || !dumped.insert(message).second) return;
  SystemBridge::DumpCpuState(&context);
  if (dumped.size() == kMostDumps) {
    std::fprintf(stderr,
                 "[runtime] guest warning context dumps capped at %zu; further warnings log the "
                 "message only.\n",
                 kMostDumps);
  }
}

}  // namespace

void OS__Report_801a25d0(CpuContext* context) {
  const GuestCall call(context);
  if (call.Argument(0) == 0) return PrintLine("(null fmt)");
  const std::string message = FormatReport(*g_currentCpuContext, GetGuestString(call.Argument(0)));
  if (IsRepetition(message)) return;
  PrintLine(message);
  DumpStateOfWarning(*g_currentCpuContext, message);
}

// Only checks the request and writes no text. 0 means accepted, with the length left alone; a
// buffer outside guest memory sets the length to 0 and returns 1.
u32 ConsoleWrite_HLE_80015500(u32, u32 buffer, u32 lengthAddress) {
  if (lengthAddress == 0) return 1;
  const u32 length = Memory::Read32(lengthAddress);
  if (length == 0 || Memory::Contains(buffer, length)) return 0;
  Memory::Write32(lengthAddress, 0);
  return 1;
}
