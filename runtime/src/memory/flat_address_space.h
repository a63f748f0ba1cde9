// The guest's whole address space at one fixed host address, for translated code.
//
// Memory lies there as views of shared stores, so the console's mirrors are true mirrors. Host
// code uses a second view of each store (HostPointer, and all of guest_memory.h), which is always
// writable; protection applies to the guest's view alone:
//   - guest code is read-only: a store there faults and the guard decides;
//   - lazily produced ranges have no access until first touched;
//   - hardware registers and unmapped addresses never have access: a touch is fatal.
//
// Any thread. Locks: the state here is innermost, after those of the regions and deferred reads.
#pragma once

#include <vector>

#include "platform/types.h"

namespace GuestFlat {

enum class BackingKind : u8 { Own = 0, Mem1 = 1, Mem2 = 2 };

struct RegionRequest {
  u32 base;  // a multiple of 64 KiB
  u64 size;
  BackingKind kind;

  bool operator==(const RegionRequest&) const = default;
};

struct FaultCounters {
  u32 registerFaults;
  u32 deferredMaterialisations;
  u32 guardFaults;
  u32 reserved[2];  // always 0
};

// Maps the regions. Happens once per process: again with the same list clears memory, with
// another one throws std::runtime_error, like every failure.
void Initialize(const std::vector<RegionRequest>& requests);
bool IsActive();
u8* HostPointer(u32 address);  // null outside every region
FaultCounters Counters();

// Makes a range's pages inaccessible until its first touch calls the deferred reads.
void ProtectDeferredRange(u32 start, u64 size);
void UnprotectDeferredRange(u32 start, u64 size);

// Write-protects the pages that lie wholly in [start, end).
void RegisterExecutableRange(u32 start, u32 end);

// Decides an access fault; the signal handler asks here first. True: run the instruction again.
// False: not the guest's memory. A forbidden guest access is reported and ends the process.
bool HandleAccessViolation(void* faultAddress, bool isWrite);

// A line on the faults of this run, once per process.
void LogFaultSummary();

}  // namespace GuestFlat
