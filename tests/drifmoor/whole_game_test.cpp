// The test game from its start to its end, in the real program. Needs a display.
#include <gtest/gtest.h>

#include "tests/drifmoor/drifmoor_installation.h"
#include "tests/support/game_picture.h"
#include "tests/support/recorded_sound.h"

namespace {

constexpr Probe kProbes[] = {
    {"background", 10, 440, 100, 40, {0, 0, 64}},
    {"sphere in the light", 130, 170, 20, 20, {255, 0, 0}},
    {"sphere in the dark", 330, 290, 20, 10, {32, 0, 0}},
    {"texture's first half, stored again while it was shown", 600, 50, 200, 60, {0, 180, 0}},
    {"texture's second half, from a display list", 600, 130, 200, 60, {0, 0, 180}},
    {"palette's first colour", 510, 310, 150, 40, {180, 180, 0}},
    {"palette's fourth colour", 510, 370, 150, 40, {180, 0, 180}},
    {"background in the copy", 740, 310, 160, 30, {0, 0, 45}},
    {"sphere in the copy", 780, 390, 10, 10, {180, 0, 0}},
};

// The number behind this text.
u32 Reported(const std::string& output, const char* text) {
  const size_t at = output.find(text);
  return at == std::string::npos
             ? 0
             : static_cast<u32>(std::strtoul(&output[at + std::strlen(text)], nullptr, 10));
}

// 1000 Hz at a quarter of full strength, from the start to the end.
void ExpectTone(const std::vector<f32>& sound) {
  ASSERT_GT(sound.size(), 2 * kRate);
  const size_t middle = sound.size() / 2 - kRate / 2;
  EXPECT_NEAR(Level(sound, middle, kRate), 8000 / 32768.0 / std::numbers::sqrt2, 0.04);
  const f64 tone = Strength(sound, middle, kRate, 1000);
  for (const f64 other : {500.0, 980.0, 1020.0, 2000.0, 3000.0}) {
    EXPECT_GT(tone, 10 * Strength(sound, middle, kRate, other)) << other;
  }
}

TEST(DrifmoorGame, PlaysToItsEnd) {
  const DrifmoorInstallation installation;
  const std::string picture = installation / "picture.bmp", sound = installation / "sound.wav";
  const ProgramRun run = installation.Run(
      {.program = RECORD_SOUND,
       .arguments = {sound, installation.Program()},
       .environment = {"OXBARROW_GPU_CAPTURE_FRAME=80", "OXBARROW_GPU_CAPTURE_PATH=" + picture}});
  EXPECT_EQ(run.exitCode, 0) << run.output;
  EXPECT_EQ(installation.CrashFiles(), "");

  EXPECT_NE(run.output.find("[OSReport] console: wide=1 area=2 region=4 code=LEH serial=1\n"),
            std::string::npos)
      << run.output;
  EXPECT_NE(run.output.find("[OSReport] controllers: pad -1, 0 samples of a remote, which is -1\n"),
            std::string::npos)
      << run.output;
  // The second worker takes a job while the first one sleeps, and then waits for the mutex until
  // the more urgent one finds no more work.
  EXPECT_NE(run.output.find("[OSReport] workers: A1A3A4A5B2\n"), std::string::npos) << run.output;

  // A task's argument, then its callback's. The movie needs the memory of the last one.
  EXPECT_NE(run.output.find("[OSReport] tasks: A BB C mcfmspo!  (9)\n"), std::string::npos)
      << run.output;

  // A game that only draws is held back to one frame for each retrace.
  EXPECT_GE(Reported(run.output, "[OSReport] graphics: 60 frames in "), 970u) << run.output;
  ExpectColours(Picture(picture), kProbes);
  EXPECT_GT(Reported(run.output, "[OSReport] work: "), 20u) << run.output;
  // More retraces than waits: the machine was busy, and the game catches up.
  const u32 retraces = Reported(run.output, "[OSReport] video: ");
  EXPECT_GE(retraces, 60u) << run.output;
  EXPECT_EQ(Reported(run.output, " retraces, "), retraces);
  EXPECT_GE(Reported(run.output, " callbacks, "), (retraces - 1) * 16);

  ExpectTone(ReadSound(sound));

  // The folder is named after the letters of this game's disc.
  const std::filesystem::path saves = installation.Data() / "NAND/title/00010000/5156384b/data";
  EXPECT_EQ(ReadFile(saves / "kept/progress.sav"), "level 7");
  EXPECT_FALSE(std::filesystem::exists(saves / "progress.sav"));
  const std::string fromDisc = ReadFile(saves / "from_disc.bin");
  EXPECT_EQ(fromDisc.size(), 0x1000u);
  EXPECT_NE(ReadFile(installation / "game/drifmoor.iso").find(fromDisc), std::string::npos);
  EXPECT_NE(run.output.find("[OSReport] disc: 4096 bytes read, 12 unpacked: firefirefire\n"),
            std::string::npos)
      << run.output;
  EXPECT_NE(run.output.find("[OSReport] progress: 7 bytes, level 7\n"), std::string::npos);
}

}  // namespace
