// Threads that a player may switch off or on: the game must neither play nor look different.
#include <gtest/gtest.h>

#include "tests/sample/game_report.h"
#include "tests/sample/sample_installation.h"

namespace {

struct Mode {
  const char* environment;
  const char* settings;
  const char* sign;  // a line that tells whether the mode is on...
  bool shown;        // ...by being there or not
};

struct Game {
  GameReport report;
  std::string picture;
};

constexpr u32 kTimedWords[] = {Result::kRetraces, Result::kThreadSwitches, Result::kAlarms,
                               Result::kSoundMails, Result::kSoundBuffers};

Game Play(const Mode& mode) {
  const SampleInstallation game;
  game.Configure(mode.settings);
  const std::string picture = game / "picture.bmp";
  const ProgramRun run =
      game.Play(130, {.environment = {mode.environment, "OXBARROW_GPU_CAPTURE_FRAME=120",
                                      "OXBARROW_GPU_CAPTURE_PATH=" + picture},
                      .seconds = 100});
  EXPECT_EQ(run.exitCode, 0) << run.output;
  EXPECT_EQ(run.output.find(mode.sign) != std::string::npos, mode.shown);
  Game result{ReadGameReport(run.output), ReadFile(picture)};
  // Time makes these: a slow machine has more of them for the same pictures. The game wakes at each
  // retrace while its disc is read, which switches threads.
  for (const u32 word : kTimedWords) result.report.erase(word);
  return result;
}

TEST(SampleModes, PlayAndLookTheSame) {
  constexpr const char* kConsumer = "started dedicated GX consumer";
  const Game usual = Play({"OXBARROW_KELVANE_GPU_THREAD=1", "", kConsumer, true});
  EXPECT_EQ(usual.report.size(), Result::kWords - std::size(kTimedWords));
  EXPECT_GT(usual.picture.size(), 900'000u);
  constexpr Mode kModes[] = {
      {"OXBARROW_KELVANE_GPU_THREAD=0", "", kConsumer, false},
      {"OXBARROW_OCHRE_DECODE_THREAD=1", "", "Asynchronous GX decoder started", true},
      {"OXBARROW_KELVANE_GPU_THREAD=1", "[audio]\nmix_worker = false\n",
       "starting the AX/DSP mix worker thread", false},
  };
  for (const Mode& mode : kModes) {
    SCOPED_TRACE(std::string(mode.environment) + " " + mode.settings);
    const Game game = Play(mode);
    EXPECT_EQ(game.report, usual.report);
    EXPECT_TRUE(game.picture == usual.picture);
  }
}

}  // namespace
