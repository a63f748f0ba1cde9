// The test game from its start to its end, in the real program. Needs a display.
#include <gtest/gtest.h>

#include "tests/support/installation.h"

namespace {

TEST(DrifmoorGame, PlaysToItsEnd) {
  const Installation installation(DRIFMOOR_GAME);
  const ProgramRun run = installation.Run();
  EXPECT_EQ(run.exitCode, 0) << run.output;
  EXPECT_EQ(installation.CrashFiles(), "");

  EXPECT_NE(run.output.find("[OSReport] console: wide=1 area=2 region=4 code=LEH serial=1\n"),
            std::string::npos)
      << run.output;
  // The second worker takes a job while the first one sleeps, and then waits for the mutex until
  // the more urgent one finds no more work.
  EXPECT_NE(run.output.find("[OSReport] workers: A1A3A4A5B2\n"), std::string::npos) << run.output;
}

}  // namespace
