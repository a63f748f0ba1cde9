// The mapped regions of guest memory, shared between the files of this folder.
//
// Locks, outermost first: RegionMutex, that of the deferred reads, the flat address space's own.
// Lookups read the regions and tables without any: both change only while no guest code runs, but
// for entries that switch between "direct" and "slow", where either answer is right.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "platform/types.h"

namespace Memory {

struct Region {
  std::string name;
  u64 base;
  u64 size;
  u8* host;  // in the view that protection never touches; null for an empty region
  u64 mappedSize;
};

std::mutex& RegionMutex();
std::vector<Region>& Regions();  // written under RegionMutex

// The host address of the whole range; null when no single region holds it.
u8* FindHost(u32 address, u64 length);

}  // namespace Memory
