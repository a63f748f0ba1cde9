/*
 * Checks what SystemBridge::SeedLowMemDefaults leaves in the guest's low memory and in the two
 * globals about the disc's file table. Each test sets up memory first and then seeds it, because
 * the seeds are written into that memory. Memory, globals and reservations belong to the process,
 * not to a test.
 */
#include "start/system_bridge.h"

#include <gtest/gtest.h>

#include "disc/file_system_table.h"
#include "memory/mod_registration.h"

namespace {

TEST(LowMemorySeeds, LookLikeAStartedConsole) {
  const Memory::Config config = Memory::Config::WiiDefaults();
  Memory::Init(config);
  Memory::Write32(0x800000F8, 5);  // somebody was here before: stays
  Memory::Write32(0x80003110, 5);  // replaced
  SystemBridge::SeedLowMemDefaults(config);
  // The values hang together: the table's 0x200000 bytes from 0x97DC0000 end at 0x97FC0000, the
  // word at 0x80003130.
  const std::pair<u32, u32> words[] = {
      {0x80000000, 0x5158374E}, {0x80000004, 0x32340000}, {0x800000F8, 5},
      {0x800000FC, 0x2B73A840}, {0x80000028, 0x01800000}, {0x80000034, 0x817F0520},
      {0x80003108, 0x81800000}, {0x80003110, 0x817F0520}, {0x80003120, 0x97FE0000},
      {0x80003128, 0x97DC0000}, {0x80003130, 0x97FC0000}, {0x8000314C, 0x98000000},
      {0x800017D8, 0}};
  for (const auto& [address, value] : words) EXPECT_EQ(Memory::Read32(address), value) << address;
  EXPECT_EQ(g_dvdFstReservedBase, 0x97DC0000u);
  EXPECT_EQ(g_dvdFstReservedSize, 0x200000u);
}

TEST(LowMemorySeeds, WithoutTheSecondMemoryNothingIsSaidOfIt) {
  Memory::Init(Memory::Config::WiiDefaults());
  // An earlier test in this process may have set it.
  g_dvdFstReservedBase = 0;
  SystemBridge::SeedLowMemDefaults({{{"MEM1", 0x80000000, 0x1800000}}});
  EXPECT_EQ(Memory::Read32(0x80003128), 0u);
  EXPECT_EQ(g_dvdFstReservedBase, 0u);
  EXPECT_EQ(Memory::Read32(0x80003100), 0x1800000u);
}

TEST(LowMemorySeeds, TheGameKeepsOutOfWhatModsReserve) {
  Memory::Init(Memory::Config::WiiDefaults());
  RecompMod::RegisterMemoryReservation(0x81700000, 0x81710000, "one");
  RecompMod::RegisterMemoryReservation(0x81780000, 0x81790000, "above it");
  RecompMod::RegisterMemoryReservation(0x80600000, 0x80610000, "inside the game");
  SystemBridge::SeedLowMemDefaults(Memory::Config::WiiDefaults());
  // The first reservation lowers the end from 0x817F0520 to 0x81700000. The one at 0x81780000 lies
  // higher, and the one at 0x80600000 is passed over although it is the lowest.
  EXPECT_EQ(Memory::Read32(0x80000034), 0x81700000u);
  EXPECT_EQ(Memory::Read32(0x80003110), 0x81700000u);
}

}  // namespace
