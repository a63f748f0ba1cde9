/*
 * Registers entries for mods and checks what is kept and what is run. The lists belong to the
 * whole process and nothing here clears them, so the expected counts hold only while no other code
 * in the test program registers the same kinds of entry. Initialisers run in one go; a second call
 * runs nothing and prints nothing.
 */
#include "memory/mod_registration.h"

#include <gtest/gtest.h>

namespace {

int g_runs = 0;

TEST(ModRegistration, RunsInitialisersOnceAndSaysSo) {
  RecompMod::RegisterMemoryInitializer(nullptr);
  RecompMod::RegisterMemoryInitializer([] {
    ++g_runs;
    // Registering from within a running initialiser is allowed, but the new entry misses this run
    // and the next: g_runs stays 1 and does not become 101.
    RecompMod::RegisterMemoryInitializer([] { g_runs += 100; });  // too late to run
  });
  testing::internal::CaptureStderr();
  RecompMod::RunMemoryInitializers();
  RecompMod::RunMemoryInitializers();
  RecompMod::RunPostRelInitializers();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[mod] Ran 1 recomp mod memory initializer(s)\n");
  EXPECT_EQ(g_runs, 1);
}

TEST(ModRegistration, KeepsEachEntryOnceAndIgnoresInvalidOnes) {
  RecompMod::RegisterRiivolutionOption("Speed", "Fast", 1);
  RecompMod::RegisterRiivolutionOption("Speed", "Fast", 2);
  RecompMod::RegisterRiivolutionOption(nullptr, "Fast", 3);
  RecompMod::RegisterRiivolutionOption("Speed", "", 4);
  ASSERT_EQ(RecompMod::RiivolutionOptionSelections().size(), 2u);
  EXPECT_EQ(RecompMod::RiivolutionOptionSelections()[0].value, 2u);

  RecompMod::RegisterMemoryReservation(0x81000000, 0x81100000, "mod");
  RecompMod::RegisterMemoryReservation(0x81000000, 0x81100000, "mod");
  RecompMod::RegisterMemoryReservation(0x81000000, 0x81000000, "empty");
  // The repeated range is dropped, and so is the one whose end equals its start.
  EXPECT_EQ(RecompMod::MemoryReservations().size(), 1u);

  RecompMod::RegisterDvdOverlayRoot("mods/one");
  RecompMod::RegisterDvdOverlayRoot("mods/one");
  RecompMod::RegisterDvdOverlayRoot("");
  ASSERT_EQ(RecompMod::DvdOverlayRoots().size(), 1u);
  EXPECT_TRUE(RecompMod::DvdOverlayRoots()[0].is_absolute());
}

}  // namespace
