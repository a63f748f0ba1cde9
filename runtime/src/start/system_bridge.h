// Gives guest memory the contents that the console's boot code leaves behind, and turns guest
// state into text for reports.
//
// The dump functions work on any thread and at any moment: they read guest memory only where it
// is plain RAM, take no lock, never throw and stay short on garbage.
#pragma once

#include <filesystem>
#include <iosfwd>
#include <string_view>

#include "guest_memory.h"
#include "platform/types.h"

struct CpuContext;

// The part of guest memory kept free for the disc's file-system table.
extern u32 g_dvdFstReservedBase;
extern u32 g_dvdFstReservedSize;

namespace SystemBridge {

// Maps guest memory, seeds low memory, copies the game's executable into place and publishes
// the disc's file-system table. Once, on the main thread. Throws when any of it fails.
void Initialize();
void SeedLowMemDefaults(const Memory::Config& config);
// Null when no region has exactly this name.
const Memory::RegionConfig* FindRegionConfig(const Memory::Config& config, std::string_view name);

// Registers, the functions they point into, and the stack. A null context says so in a line.
void DumpCpuState(std::ostream& out, const CpuContext* context) noexcept;
// The same on standard error.
void DumpCpuState(const CpuContext* context) noexcept;

// Plain words on the commonest causes of a jump into nowhere. Nothing when a pointer is null.
void DumpCrashHeuristics(std::ostream& out, const CpuContext* context,
                         const u32* jumpTarget) noexcept;

// The bytes of MEM1 into `path` and those of MEM2 into `path`.mem2; says so in `log`.
void WriteGuestMemorySnapshot(std::ostream& log, const std::filesystem::path& path);

// One value of a dump: " label=0x0000ABCD<function+0x10>" and a preview of text it points at.
void PrintGuestValue(std::ostream& out, std::string_view label, u32 value);

}  // namespace SystemBridge
