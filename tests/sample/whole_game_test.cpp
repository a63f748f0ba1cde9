// The real program with the sample game, from its start to the end of a round: what it counts,
// shows, plays and keeps; and how it ends when one of the game's threads fails.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/sample/game_report.h"
#include "tests/sample/sample_installation.h"
#include "tests/support/game_picture.h"
#include "tests/support/recorded_sound.h"
#include "tests/support/run_logs.h"

namespace {

// ---- Counters

struct Range {
  // The guest address of a result word and its bounds, both inclusive: 560 to 560 asks for exactly
  // 560.
  u32 word, least, most;
};

void ExpectRanges(const GameReport& report, std::initializer_list<Range> ranges) {
  for (const Range& range : ranges) {
    // Names the word by its offset in the result block, in hexadecimal.
    SCOPED_TRACE(testing::Message() << "result " << std::hex << range.word - Result::kBlock);
    // A missing word ends this function, so the ranges behind it stay unchecked, but the calling
    // test goes on.
    ASSERT_TRUE(report.contains(range.word));
    EXPECT_GE(report.at(range.word), range.least);
    EXPECT_LE(report.at(range.word), range.most);
  }
}

// ---- Picture

constexpr Probe kProbes[] = {
    {"sky", 150, 15, 60, 30, {115, 72, 103}},    {"island", 380, 400, 200, 60, {47, 62, 57}},
    {"pillar", 645, 105, 35, 60, {56, 69, 127}}, {"water", 450, 180, 150, 60, {78, 55, 95}},
    {"orb", 428, 284, 28, 20, {80, 179, 253}},   {"score", 45, 42, 78, 26, {132, 112, 127}},
    {"clock", 462, 24, 26, 22, {134, 115, 133}}, {"corner", 0, 440, 40, 40, {43, 58, 51}},
};

// ---- Sound

void ExpectMusic(const std::vector<f32>& sound) {
  constexpr size_t kTenth = kRate / 10;
  // Leaves this function when the recording is too short. With more than eight seconds, the loop
  // over the keys below gets at least six whole seconds.
  ASSERT_GT(sound.size(), 8 * kRate);
  u32 silent = 0, longest = 0, loud = 0;
  for (size_t at = 0; at + kTenth <= sound.size(); at += kTenth) {
    const bool heard = Level(sound, at, kTenth) > 0.005;
    // The length of the present run of quiet tenths; a loud one sets it back to zero.
    silent = heard ? 0 : silent + 1;
    loud += heard;
    // Quiet before the first sound is not counted, since the program is still starting. For quiet,
    // loud, quiet, quiet, loud the longest gap is 2.
    if (loud != 0) longest = std::max(longest, silent);
  }
  // A busy machine makes short gaps, and the recording goes on while the program ends.
  EXPECT_LT(longest, 15u);
  // More than six seconds of sound in total, not necessarily in one piece.
  EXPECT_GT(loud, 60u);

  // The song is in A minor: the white keys. Wrong rates would shift it onto the others.
  constexpr bool kBlack[12] = {false, true,  false, false, true,  false,
                               true,  false, false, true,  false, true};
  // The table above counts semitones from A, so its black keys are 1, 4, 6, 9 and 11: A sharp, C
  // sharp, D sharp, F sharp and G sharp.
  f64 white = 0, black = 0;
  // Skips the first two seconds, then takes one second at a time and leaves out an incomplete
  // rest.
  for (size_t at = 2 * kRate; at + kRate < sound.size(); at += kRate) {
    // One octave upwards from 220 Hz: key 3 is 220 * 2^(3/12), about 261.6 Hz, which is C.
    for (u32 key = 0; key < 12; ++key) {
      (kBlack[key] ? black : white) += Strength(sound, at, kRate, 220 * std::exp2(key / 12.0));
    }
  }
  EXPECT_GT(white, 8 * black);
}

// ---- Tests

TEST(WholeGame, PlaysARoundAndKeepsItsScore) {
  // One installation for both runs, as the second has to find the save of the first.
  const SampleInstallation game;
  const std::string picture = game / "picture.bmp", sound = game / "sound.wav";
  // The recorder is started in the game's place, and gets the sound file and the game's own
  // program as arguments. The picture is taken at frame 300 of 560, well inside the round.
  const ProgramRun run = game.Play(560, {.program = RECORD_SOUND,
                                         .arguments = {sound, game.Program()},
                                         .environment = {"OXBARROW_GPU_CAPTURE_FRAME=300",
                                                         "OXBARROW_GPU_CAPTURE_PATH=" + picture},
                                         .seconds = 200});
  // The report, the picture and the sound are worth reading only after a clean end, so a failure
  // stops the test here.
  ASSERT_EQ(run.exitCode, 0) << run.output;
  const GameReport report = ReadGameReport(run.output);
  // The largest 32-bit value, an upper bound that cannot be exceeded.
  constexpr u32 kAny = ~0u;
  ExpectRanges(report, {{Result::kMagicWord, Result::kMagic, Result::kMagic},
                        {Result::kStage, 8, 8},
                        {Result::kChecksRun, 80, kAny},
                        {Result::kChecksFailed, 0, 0},
                        {Result::kFrames, 560, 560},
                        {Result::kRetraces, 620, kAny},
                        {Result::kThreadSwitches, 1000, 5000},
                        {Result::kAlarms, 12, kAny},
                        {Result::kIpcReplies, 60, 110},
                        {Result::kSoundMails, 2000, kAny},
                        {Result::kSoundBuffers, 2000, kAny},
                        {Result::kRemoteCallbacks, 3, 3},
                        {Result::kDiscBytes, 100'000, 400'000},
                        {Result::kModuleBinds, 5, 5},
                        {Result::kLightAverage, 40, 160},
                        {Result::kScore, 10, 2000},
                        {Result::kBestScore, 100, 2000},
                        {Result::kSaveState, 2, 2}});
  ExpectColours(Picture(picture), kProbes);
  ExpectMusic(ReadSound(sound));

  // The same folder again. The checks before the first picture add ten to the best score that they
  // find.
  const ProgramRun again = game.Play(1);
  EXPECT_EQ(again.exitCode, 0) << again.output;
  // If the first run ended with a best score of 300, this one must report 310. A lost save would
  // give 10, which the range above keeps apart from any right answer.
  EXPECT_EQ(ReadGameReport(again.output)[Result::kBestScore], report.at(Result::kBestScore) + 10);
}

TEST(WholeGame, AFailingThreadEndsItWithAReport) {
  const struct {
    int fault;
    const char* crashFile;
    const char* said;
  } cases[] = {
      {1, "crash_exception.txt ", "PowerPC trap condition fired"},
      {2, "crash_missing_target.txt ", "target 0x0 "},
      {3, "crash_access_violation.txt ", "0xCC003000"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.fault);
    // A new installation for each fault, so that the crash files of one are not found in the next.
    const SampleInstallation game;
    const ProgramRun run =
        game.Play(1, {.environment = {"OXBARROW_SAMPLE_FAULT=" + std::to_string(c.fault)}});
    EXPECT_EQ(run.exitCode, 1);
    // Compares the whole list of crash files, so a second report would fail here as well.
    EXPECT_EQ(CrashFiles(game.Data()), c.crashFile);
    EXPECT_NE(run.output.find(c.said), std::string::npos) << run.output;
  }
}

}  // namespace
