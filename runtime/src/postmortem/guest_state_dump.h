// Guest state as text for reports: registers, stack, memory images.
//
// All of it works on any thread and at any moment: it reads guest memory only where it is plain
// RAM, takes no lock, never throws and stays short on garbage.
#pragma once

#include <filesystem>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>

#include "platform/types.h"

struct CpuContext;

// Name of the guest entry function that is running; empty before. Written once, by start-up.
extern std::string g_lastEntryLabel;

namespace SystemBridge {

// The registers that a report made on this thread shows: those kept below, else the current
// context. Null when there is neither.
const CpuContext* ContextToReport() noexcept;
// An error of a guest thread is reported on the main one, whose registers say nothing of it. Keeps
// a copy for this host thread's report.
void KeepForReport(const CpuContext& failed) noexcept;

// Registers, the functions they point into, and the stack. A null context says so in a line.
void DumpCpuState(std::ostream& out, const CpuContext* context) noexcept;
// The same on standard error.
void DumpCpuState(const CpuContext* context) noexcept;

// Plain words on the commonest causes of a jump into nowhere. Nothing when a pointer is null.
void DumpCrashHeuristics(std::ostream& out, const CpuContext* context,
                         const u32* jumpTarget) noexcept;

// The bytes of MEM1 into `path` and those of MEM2 into `path`.mem2; says so in `log`.
void WriteGuestMemorySnapshot(std::ostream& log, const std::filesystem::path& path);

// A word of plain RAM; nothing where there is none.
std::optional<u32> PeekGuestWord(u32 address) noexcept;

// One value of a dump: " label=0x0000ABCD<function+0x10>" and a preview of text it points at.
void PrintGuestValue(std::ostream& out, std::string_view label, u32 value);

}  // namespace SystemBridge
