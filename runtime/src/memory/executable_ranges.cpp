/*
 * Records where guest code lies and ends the process when a store would change it. Registration
 * puts a range and its mirrors on a list, marks three byte tables, closes the direct way to write
 * and tells GuestFlat. A store is looked up from the coarsest table to the finest, and the list,
 * which needs the mutex, is searched only if all three are marked. Ranges are added here but not
 * removed.
 */
#include "memory/executable_ranges.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <vector>

#include "cpu_context_scope.h"
#include "diagnostics/fatal_report.h"
#include "guest_memory.h"
#include "memory/flat_address_space.h"

namespace RecompMod {

u8 g_executableWriteGuardEnabled;
u8 g_executableWriteGuardCoarsePages[0x1000];
u8 g_executableWriteGuardMidPages[0x10000];
// The finest of the three: a byte per 4 KiB page, so 0x100000 of them span the 4 GiB of guest
// addresses.
u8 g_executableWriteGuardPages[0x100000];

namespace {

struct RangeState {
  std::mutex mutex;
  std::vector<ExecutableRange> ranges;  // under mutex, as are writes to the guard tables
};

RangeState& State() {
  static RangeState& state = *new RangeState;
  return state;
}

// The three windows onto one of the console's memories.
struct Mirrors {
  u32 physical;
  u32 cached;
  u32 uncached;
  u32 size;
};
constexpr Mirrors kMirrors[] = {
    {0x00000000, 0x80000000, 0xC0000000, 0x01800000},
    {0x10000000, 0x90000000, 0xD0000000, 0x08000000},
};

// Needs start < end. With a shift of 12, 0x80004000 to 0x80006000 marks entries 0x80004 and
// 0x80005 but not 0x80006.
void MarkGuarded(u8* table, u32 shift, u32 start, u32 end) {
  std::fill(table + (start >> shift), table + ((end - 1) >> shift) + 1, u8{1});
}

// Needs the mutex.
void AddRange(std::vector<ExecutableRange>& ranges, u32 start, u32 end, const std::string& label) {
  const bool known = std::any_of(ranges.begin(), ranges.end(), [&](const ExecutableRange& range) {
    return range.start == start && range.end == end && range.label == label;
  });
  // The label counts, too: the same addresses under another label become an entry of their own.
  if (known) return;
  ranges.push_back({start, end, label});
  MarkGuarded(g_executableWriteGuardPages, 12, start, end);
  MarkGuarded(g_executableWriteGuardMidPages, 16, start, end);
  MarkGuarded(g_executableWriteGuardCoarsePages, 20, start, end);
  // Closes the direct way at once; the full refresh follows when the lock is free.
  for (u32 slice = start >> 20; slice <= (end - 1) >> 20; ++slice) {
    MemoryInline::g_fullWritablePageBias[slice] = 0;
  }
  GuestFlat::RegisterExecutableRange(start, end);
  // Until this is set, FindGuardedRange returns before it looks at a table.
  g_executableWriteGuardEnabled = 1;
}

bool AnyGuarded(const u8* table, u64 tableSize, u32 shift, u64 first, u64 last) {
  const u8* const begin = table + (first >> shift);
  // The last address has 64 bits and may lie beyond 4 GiB, so the search is cut off at the table's
  // end.
  const u8* const end = table + std::min(tableSize, (last >> shift) + 1);
  return std::find(begin, end, 1) != end;
}

std::optional<ExecutableRange> FindGuardedRange(u32 address, u64 size) {
  if (size == 0 || g_executableWriteGuardEnabled == 0) return std::nullopt;
  const u64 last = address + size - 1;
  if (!AnyGuarded(g_executableWriteGuardCoarsePages, 0x1000, 20, address, last) ||
      !AnyGuarded(g_executableWriteGuardMidPages, 0x10000, 16, address, last) ||
      !AnyGuarded(g_executableWriteGuardPages, 0x100000, 12, address, last)) {
    return std::nullopt;
  }
  // The tables know whole pages only, so the exact bounds decide here. With code from 0x80004000
  // to 0x80004100, a store at 0x80004800 finds all three marks but no range.
  RangeState& state = State();
  const std::lock_guard lock(state.mutex);
  for (const ExecutableRange& range : state.ranges) {
    if (range.start <= last && range.end > address) return range;
  }
  return std::nullopt;
}

// The game's own loader relocates its first module in place; these are its routines.
bool IsModuleRelocation(const ExecutableRange& range) {
  // A mirror's label only has a suffix added, so the name is found there as well. Without a CPU
  // context the caller is unknown, and nothing is exempt.
  if (range.label.find("StaticR.rel") == std::string::npos || g_currentCpuContext == nullptr) {
    return false;
  }
  // The link register holds a return address, which shows the routine that was running.
  const u32 caller = g_currentCpuContext->lr;
  return (caller >= 0x8000A000 && caller <= 0x8000A3FF) ||
         (caller >= 0x801A6000 && caller <= 0x801A6FFF);
}

}  // namespace

void RegisterExecutableRange(u32 start, u32 end, std::string label) {
  if (start >= end) return;
  if (label.empty()) {
    char text[32];
    std::snprintf(text, sizeof text, "0x%X-0x%X", start, end);
    label = text;
  }
  {
    RangeState& state = State();
    const std::lock_guard lock(state.mutex);
    AddRange(state.ranges, start, end, label);
    for (const Mirrors& mirrors : kMirrors) {
      for (const u32 window : {mirrors.physical, mirrors.cached, mirrors.uncached}) {
        // The range has to lie wholly in one window. From 0x80004000 to 0x80005000 the offset is
        // 0x4000, which adds 0x80004000 as cached and 0xC0004000 as uncached, next to the entry
        // with the plain label.
        if (start < window || end > window + mirrors.size) continue;
        const u32 offset = start - window;
        const u32 size = end - start;
        AddRange(state.ranges, mirrors.cached + offset, mirrors.cached + offset + size,
                 label + " [cached]");
        AddRange(state.ranges, mirrors.uncached + offset, mirrors.uncached + offset + size,
                 label + " [uncached]");
        // The windows don't overlap, so no other one of this memory can match.
        break;
      }
    }
  }
  Memory::RefreshWritableFastPathsForExecutableRanges();
}

void HandleExecutableWrite(u32 address, u64 size, u64 value) {
  if (g_executableWriteGuardEnabled == 0) return;
  const std::optional<ExecutableRange> range = FindGuardedRange(address, size);
  if (!range || IsModuleRelocation(*range)) return;
  ReportForbiddenExecutableWrite(address, size, value, *range);
}

void CheckExecutableWrite(u32 address, u64 size, u64 value) {
  if (const auto range = FindGuardedRange(address, size)) {
    ReportForbiddenExecutableWrite(address, size, value, *range);
  }
}

void ReportForbiddenExecutableWrite(u32 address, u64 size, u64 value,
                                    const ExecutableRange& range) {
  std::fprintf(stderr,
               "[mod] FATAL unsupported executable write\n"
               "  address: 0x%08X\n"
               "  value:   0x%016llX\n"
               "  width:   %llu\n"
               "  range:   0x%08X-0x%08X %s\n",
               address, static_cast<unsigned long long>(value),
               static_cast<unsigned long long>(size), range.start, range.end, range.label.c_str());
  if (const CpuContext* context = g_currentCpuContext) {
    std::fprintf(stderr, "  caller pc: 0x%08X\n  caller lr: 0x%08X\n", context->pc, context->lr);
    DumpGuestState(context);
  } else {
    std::fprintf(stderr, "  caller pc: unavailable\n");
  }
  std::fprintf(stderr, "  reason: executable runtime writes are forbidden\n");

  char where[16];
  std::snprintf(where, sizeof where, "0x%X", address);
  // Doesn't come back, so the details have to be on stderr before this.
  AbortWithReport("forbidden executable memory write",
                  "The game stopped because translated code attempted to write to "
                  "executable memory at " +
                      std::string(where) +
                      ". Runtime executable patches are not supported in this build.");
}

u32 CurrentTranslatedExecutionAddress() { return g_currentTranslatedExecutionAddress; }

}  // namespace RecompMod
