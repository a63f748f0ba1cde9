// The road that a recompiler's output takes: configured by its folder, built as it is, started
// beside a disc.
#include <gtest/gtest.h>

#include "tests/support/program_run.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

TEST(RecompiledGame, IsBuiltAndPlayed) {
  // An empty data folder keeps the settings and saves of whoever runs the test out of it.
  const TemporaryFolder data;
  const ProgramRun run =
      RunToEnd({.program = GAME, .environment = {"XDG_DATA_HOME=" + data.Path().string()}});
  EXPECT_EQ(run.exitCode, 0) << run.output;
  EXPECT_NE(run.output.find("Loaded _sdata (16 bytes) @ 0x806781C0"), std::string::npos)
      << run.output;
}

TEST(RecompiledGame, IsConfiguredByItsFolderAlone) {
  const TemporaryFolder build;
  // Every call uses the same build folder, whose CMake cache outlives the call. That is why
  // DRIFMOOR is passed even when it is empty: it replaces the value that an earlier call left.
  const auto configure = [&](const std::string& sources, const std::string& game = "") {
    return RunToEnd({.program = "/usr/bin/env",
                     .arguments = {"cmake", "-S", PROJECT, "-B", build.Path().string(), "-G",
                                   "Ninja", "-DGAME_SOURCES=" + sources, "-DDRIFMOOR=" + game}});
  };
  // Ninja lists the commands that would make the target without running them, so the test sees
  // what would be compiled and linked and needs no build.
  const auto plan = [&] {
    const ProgramRun commands = RunToEnd({.program = "/usr/bin/env",
                                          .arguments = {"ninja", "-C", build.Path().string(), "-t",
                                                        "commands", "own_game/oxbarrow"}});
    EXPECT_EQ(commands.exitCode, 0) << commands.output;
    return commands.output;
  };
  const ProgramRun configured = configure(GAME_SOURCES);
  ASSERT_EQ(configured.exitCode, 0) << configured.output;
  EXPECT_NE(plan().find("functions_00.cpp.o"), std::string::npos);
  EXPECT_EQ(plan().find("libdrifmoor"), std::string::npos);
  // Only the switch differs from the first run, so the library in the plan comes from it.
  ASSERT_EQ(configure(GAME_SOURCES, "ON").exitCode, 0);
  EXPECT_NE(plan().find("libdrifmoor_gx.a"), std::string::npos);

  // Nothing here creates this folder. Configuring has to fail with a message that names the cause,
  // rather than leave a game without code.
  const ProgramRun empty = configure((build / "empty").string());
  EXPECT_NE(empty.exitCode, 0);
  EXPECT_NE(empty.output.find("There are no .cpp files in"), std::string::npos) << empty.output;
}

}  // namespace
