// Where guest code lies in memory, and the guard that stops stores into it: the code that runs
// was translated ahead of time, so a change to the original bytes would silently do nothing.
//
// Every way of writing guest memory asks HandleExecutableWrite first. Nothing is registered in a
// plain run of the game; then it returns after one test.
#pragma once

#include <string>

#include "memory_inline.h"
#include "platform/types.h"

namespace RecompMod {

struct ExecutableRange {
  u32 start;
  u32 end;  // exclusive
  std::string label;
};

extern u8 g_executableWriteGuardEnabled;              // 1 once a range is registered
extern u8 g_executableWriteGuardCoarsePages[0x1000];  // a byte per MiB that holds guest code
extern u8 g_executableWriteGuardMidPages[0x10000];    // the same per 64 KiB

// Also covers the range's mirrors. An empty label becomes the addresses.
void RegisterExecutableRange(u32 start, u32 end, std::string label);

// Returns when the store may proceed, else reports it and ends the process.
void HandleExecutableWrite(u32 address, u64 size, u64 value);
// The same without the exemption for the game's own relocation of its modules.
void CheckExecutableWrite(u32 address, u64 size, u64 value);
[[noreturn]] void ReportForbiddenExecutableWrite(u32 address, u64 size, u64 value,
                                                 const ExecutableRange& range);

// The translated function this thread entered last through a dispatcher; 0: none.
u32 CurrentTranslatedExecutionAddress();

}  // namespace RecompMod
