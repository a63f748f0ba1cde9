/*
 * Fills guest memory with what the game expects to find at its start. Initialize maps the memory
 * first, then seeds low memory, then loads the data sections and publishes the file-system table.
 * SeedLowMemDefaults gathers tables of address and value, and Apply decides for each entry whether
 * it is written. The tables depend on the sizes of MEM1 and MEM2, and the one for MEM2 also on
 * g_dvdFstReservedBase, which must be set before the table is built.
 */
#include "start/system_bridge.h"

#include <fmt/format.h>

#include <iostream>
#include <vector>

#include "disc/file_system_table.h"
#include "embedded_image.h"
#include "interrupts/register_window.h"
#include "memory/game_addresses.h"
#include "memory/mod_registration.h"

namespace SystemBridge {
namespace {

// The upper limit when no mod reserves memory, 0xFAE0 bytes below the end of MEM1.
constexpr u32 kMem1ArenaHigh = 0x817F0520;
constexpr u32 kFileSystemTableSize = 0x200000;

struct SeedEntry {
  u32 address;
  u32 value;
  const char* label;
  bool force;  // replaces what is there already
};

std::vector<SeedEntry> SeedsOfEveryConsole() {
  // How the mod distribution's game code knows that it was recompiled.
  const u32 marker = RuntimeProduct::Active().id == 1 ? 1 : 0;
  // Entries without force keep a word that is already set. A marker of 0 isn't written at all,
  // since Apply skips zero values even with force.
  return {
      {0x80000000, kGame.discCode, "Disc game code", false},
      {0x80000004, kGame.discTail, "Disc ID tail", false},
      {0x80003180, kGame.discCode, "OS app game code", false},
      {0x80003194, kGame.discCode, "OS app gamename", false},
      {0x800017D8, marker, "Tinselback recomp runtime marker", true},
      {0x800000F8, 243'000'000, "__OSBusClock", false},
      {0x800000FC, 729'000'000, "__OSClock", false},
      {0x80003140, 0x00240E18, "IOS36 version", false},
      {0x80003144, 0x00030110, "IOS36 date", false},
  };
}

// Where the memory ends that the game may hand out: below everything that mods have reserved.
u32 FindMem1ArenaHigh() {
  constexpr u32 kMem1End = 0x81800000;
  u32 high = kMem1ArenaHigh;
  for (const RecompMod::MemoryReservation& reserved : RecompMod::MemoryReservations()) {
    // The lowest matching start wins, whatever the order of the list. Reservations at 0x81600000
    // and then 0x81500000 lower the limit twice; in reverse order the second one no longer lies
    // below the limit and is passed over.
    const bool inArena = reserved.start >= kGame.endOfExecutable && reserved.start < high;
    if (!inArena || reserved.end > kMem1End) continue;
    high = reserved.start;
    std::cerr << fmt::format(
                     "[mod] Reserved MEM1 range 0x{:X}-0x{:X} for {}; MEM1 arena hi now 0x{:X}\n",
                     reserved.start, reserved.end, reserved.label, high)
              << std::flush;
  }
  return high;
}

// The older and the newer addresses get the same values and must stay in step. A size of
// 0x01800000 puts the end at 0x81800000.
std::vector<SeedEntry> SeedsOfMem1(u32 size) {
  const u32 arenaHigh = FindMem1ArenaHigh();
  return {
      {0x80000028, size, "Legacy MEM1 size", true},
      {0x80000030, kGame.endOfExecutable, "Legacy MEM1 arena lo", true},
      {0x80000034, arenaHigh, "Legacy MEM1 arena hi", true},
      {0x800000F0, size, "Legacy simulated MEM1 size", true},
      {0x80003100, size, "Physical MEM1 size", true},
      {0x80003104, size, "Simulated MEM1 size", true},
      {0x80003108, 0x80000000 + size, "MEM1 end", true},
      {0x8000310C, kGame.endOfExecutable, "MEM1 arena lo", true},
      {0x80003110, arenaHigh, "MEM1 arena hi", true},
  };
}

// The top of MEM2 belongs to the I/O processor; the file-system table lies right below it, out of
// the arena that the game hands out.
std::vector<SeedEntry> SeedsOfMem2(u32 size) {
  // With 64 MB, end is 0x94000000. The I/O processor's part then starts at 0x93FE0000, the IPC
  // buffer at 0x93FC0000 and the file-system table at 0x93DC0000, where the arena ends.
  const u32 end = 0x90000000 + size;
  return {
      {0x80003118, size, "Physical MEM2 size", true},
      {0x8000311C, size, "Simulated MEM2 size", true},
      {0x80003120, end - 0x20000, "MEM2 end", true},
      {0x80003124, 0x90000800, "MEM2 arena lo", true},
      {0x80003128, g_dvdFstReservedBase, "MEM2 arena hi", true},
      {0x80003130, end - 0x40000, "IPC Buffer lo", true},
      {0x80003134, end - 0x20000, "IPC Buffer hi", true},
      {0x80003138, 2, "Hollywood revision", true},
      {0x80003148, end - 0x20000, "IOS reserved lo", true},
      {0x8000314C, end, "IOS reserved hi", true},
  };
}

// True only when the word was written, which is what the caller counts. Zero values and addresses
// outside mapped memory are refused before anything is read.
bool Apply(const SeedEntry& seed) {
  if (seed.value == 0 || !Memory::Contains(seed.address, 4)) return false;
  if (!seed.force && Memory::Read32(seed.address) != 0) return false;
  Memory::Write32(seed.address, seed.value);
  return true;
}

// 0 stands for a missing region, and SeedLowMemDefaults then leaves out that region's table.
u32 RegionSize(const Memory::Config& config, std::string_view name) {
  const Memory::RegionConfig* region = FindRegionConfig(config, name);
  return region ? static_cast<u32>(region->size) : 0;
}

}  // namespace

void Initialize() {
  InstallRegisterWindow();
  const Memory::Config config = Memory::Config::WiiDefaults();
  Memory::Init(config);
  // Needs the mapped memory: before Memory::Init, there would be no region for Apply to write to.
  SeedLowMemDefaults(config);
  std::cerr << "[runtime] Initializing data sections from embedded DOL/REL data" << std::endl;
  InitializeDataSections();
  // By now SeedLowMemDefaults has set the range that is kept for the table.
  KelvanePublishDvdFst();
}

// The result points into config and is valid only as long as config lives and its regions don't
// change.
const Memory::RegionConfig* FindRegionConfig(const Memory::Config& config, std::string_view name) {
  for (const Memory::RegionConfig& region : config.regions) {
    if (region.name == name) return &region;
  }
  return nullptr;
}

void SeedLowMemDefaults(const Memory::Config& config) {
  const u32 mem1Size = RegionSize(config, "MEM1");
  const u32 mem2Size = RegionSize(config, "MEM2");
  int written = 0;
  const auto apply = [&written](const std::vector<SeedEntry>& seeds) {
    for (const SeedEntry& seed : seeds) written += Apply(seed) ? 1 : 0;
  };
  apply(SeedsOfEveryConsole());
  if (mem1Size != 0) apply(SeedsOfMem1(mem1Size));
  if (mem2Size != 0) {
    // Both globals come before SeedsOfMem2, which copies the base into the table as the end of the
    // arena. Without MEM2 they keep their values.
    g_dvdFstReservedSize = kFileSystemTableSize;
    g_dvdFstReservedBase = 0x90000000 + mem2Size - 0x40000 - kFileSystemTableSize;
    apply(SeedsOfMem2(mem2Size));
  }
  if (written == 0) return;
  std::cerr << "[runtime] Seeded " << written << " low-memory default(s)" << std::endl;
  if (mem2Size == 0) return;
  // Reads the words back from guest memory, so the line shows what the game will see. The shift
  // turns bytes into MB: 0x04000000 gives 64.
  std::cerr << fmt::format("[runtime] MEM2 defaults active -> size={} MB, arena 0x{:X} - 0x{:X}\n",
                           Memory::Read32(0x8000311C) >> 20, Memory::Read32(0x80003124),
                           Memory::Read32(0x80003128))
            << std::flush;
}

}  // namespace SystemBridge
