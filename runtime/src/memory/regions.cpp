/*
 * Lays out guest memory and translates guest addresses to host addresses. Init turns the
 * configured regions into requests for the flat address space, which does the mapping, then
 * records where each region lies on the host and builds the fast-path tables from that. FindHost
 * consults those tables first and the list of regions last. Init and Reset change the list and the
 * tables under RegionMutex, while FindHost takes no lock and relies on no guest code running
 * during a change.
 */
#include "memory/regions.h"

#include <stdexcept>

#include "guest_memory.h"
#include "memory/device_window.h"
#include "memory/fast_path_tables.h"
#include "memory/flat_address_space.h"

namespace Memory {
namespace {

// The console's three windows onto each of its memories differ only in the address. What lies
// elsewhere is memory of its own.
GuestFlat::BackingKind BackingOf(u64 base) {
  // The mask drops the top bit, so 0x00000000 and 0x80000000 pass alike; 0xC0000000 keeps a higher
  // bit and needs its own test. 0x81800000 becomes 0x01800000, just past the limit, and gets
  // memory of its own.
  if ((base & 0x7F800000) < 0x01800000 || (base >= 0xC0000000 && base < 0xC1800000)) {
    return GuestFlat::BackingKind::Mem1;
  }
  // Here too the first test takes the windows at 0x10000000 and 0x90000000, the second the one at
  // 0xD0000000.
  if ((base & 0x78000000) == 0x10000000 || (base & 0xF8000000) == 0xD0000000) {
    return GuestFlat::BackingKind::Mem2;
  }
  return GuestFlat::BackingKind::Own;
}

// An empty region is kept in the list, without a host address. For others a missing mapping is an
// error at start-up, not at the first access.
Region MapRegion(const RegionConfig& config) {
  Region region{config.name, config.base, config.size, nullptr, 0};
  if (config.size == 0) return region;
  region.host = GuestFlat::HostPointer(static_cast<u32>(config.base));
  if (region.host == nullptr) {
    throw std::runtime_error("Flat guest mapping is missing region '" + config.name + "'");
  }
  region.mappedSize = config.size;
  return region;
}

}  // namespace

std::mutex& RegionMutex() {
  static std::mutex& mutex = *new std::mutex;  // used by threads that outlive main
  return mutex;
}

std::vector<Region>& Regions() {
  static auto& regions = *new std::vector<Region>;
  return regions;
}

Config Config::WiiDefaults() {
  return {{{"MEM1_PHYS", 0x00000000, 0x01800000},
           {"MEM1", 0x80000000, 0x01800000},
           {"MEM1_UNCACHED", 0xC0000000, 0x01800000},
           {"MEM2_PHYS", 0x10000000, 0x08000000},
           {"MEM2", 0x90000000, 0x08000000},
           {"MEM2_UNCACHED", 0xD0000000, 0x08000000},
           {"MEM1_KAMEK_OVERLAY", 0x81800000, 0x00200000},
           {"LOCKED_CACHE", 0xE0000000, 0x00101000}}};
}

void Init(const Config& config) {
  ResetDevices();

  const std::lock_guard lock(RegionMutex());
  // The old entries go before the mapping is attempted, so that none is left if Initialize throws.
  Regions().clear();
  ClearFastPathTables();

  std::vector<GuestFlat::RegionRequest> requests;
  for (const RegionConfig& region : config.regions) {
    requests.push_back({static_cast<u32>(region.base), region.size, BackingOf(region.base)});
  }
  GuestFlat::Initialize(requests);

  for (const RegionConfig& region : config.regions) Regions().push_back(MapRegion(region));
  BuildFastPathTables();
}

void Init(u64 size) { Init(Config{{{"MEM1", 0x80000000, size}}}); }

// Empties the list and the tables only. The flat mapping is made once per process and isn't undone
// here.
void Reset() {
  ResetDevices();
  ClearDeferredReads();
  const std::lock_guard lock(RegionMutex());
  Regions().clear();
  ClearFastPathTables();
}

// The result can be given to Init again: mappedSize equals the configured size, also for an empty
// region.
std::vector<RegionConfig> DescribeRegions() {
  const std::lock_guard lock(RegionMutex());
  std::vector<RegionConfig> described;
  for (const Region& region : Regions()) {
    described.push_back({region.name, region.base, region.mappedSize});
  }
  return described;
}

void RefreshWritableFastPathsForExecutableRanges() {
  const std::lock_guard lock(RegionMutex());
  RefreshFastPathTables();
}

u8* FindHost(u32 address, u64 length) {
  // 0x80123456 lies in slice 0x801 at offset 0x23456.
  const u32 slice = address >> 20;
  const u32 offset = address & (MemoryInline::kSliceSize - 1);
  // A bias of 0 doesn't mean that there is no memory, only that the tests below must decide.
  if (length <= 8 && MemoryInline::g_fullPageBias[slice] != 0) {
    return MemoryInline::HostFromBias(MemoryInline::g_fullPageBias[slice], address);
  }
  const MemoryInline::PageTableEntry& entry = MemoryInline::g_pageTable[slice];
  // Written so that no length can overflow the sum.
  if (entry.host != nullptr && offset <= entry.validBytes && length <= entry.validBytes - offset) {
    return entry.host + offset;
  }
  for (const Region& region : Regions()) {
    // An address right at the end passes, so that an empty range there is still found.
    if (address < region.base || address - region.base > region.mappedSize) continue;
    const u64 start = address - region.base;
    // The host is tested as well because a range of length 0 at the base of an empty region passes
    // both size tests.
    if (length <= region.mappedSize - start && region.host != nullptr) return region.host + start;
  }
  return nullptr;
}

}  // namespace Memory
