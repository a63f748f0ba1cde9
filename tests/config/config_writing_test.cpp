// Settings written into a Config.toml of the test's own.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <limits>
#include <thread>

#include "config/config_file.h"
#include "config/setting_writer.h"
#include "config/user_config.h"
#include "config/window_placement.h"
#include "tests/support/temporary_folder.h"

namespace {

class ConfigWriting : public testing::Test {
 protected:
  // folder_ is declared last but is still constructed before this body runs, so its path can be
  // used here. The variable is set before the test touches any setting, which keeps the tests away
  // from the user's own file.
  ConfigWriting() {
    setenv("XDG_DATA_HOME", folder_.Path().c_str(), 1);
    // The comments, the blank lines and the spelling 1_000 are what a program that parsed and
    // rewrote the whole file could lose.
    WriteFile(File(),
              "# mine\n\n[video]\n# samples\nmsaa = 1   # few\nwindow_width = 1_000\n\n"
              "[paths]\n# iso_path = \"...\"\n");
  }
  std::filesystem::path File() const { return folder_ / "Oxbarrow/Config.toml"; }
  // Set may return before the file has changed, so pending writes are finished first. Reading at
  // once could show the old text.
  std::string Text() const {
    RuntimeConfigFile::FinishWritingSettings();
    return ReadFile(File());
  }

 private:
  TemporaryFolder folder_;
};

// The three changes cover three cases: msaa is replaced in its line, with the comment behind it
// kept; the bit mask is a new key at the end of [video], written in hexadecimal; iso_path is added
// above its commented example, which stays. Quotes and backslashes in the path are escaped.
TEST_F(ConfigWriting, ChangesTheValueAndNothingElse) {
  ASSERT_TRUE(RuntimeConfigFile::Get().msaa.Set(4));
  ASSERT_TRUE(RuntimeConfigFile::Get().iso_path.Set("/a \"b\"\\c"));
  ASSERT_TRUE(RuntimeConfigFile::Get().disabled_post_processing_paths.Set(16));
  EXPECT_EQ(Text(),
            "# mine\n\n[video]\n# samples\nmsaa = 4   # few\nwindow_width = 1_000\n"
            "disabled_post_processing_paths = 0x10\n\n"
            "[paths]\niso_path = \"/a \\\"b\\\"\\\\c\"\n# iso_path = \"...\"\n");
  EXPECT_EQ(RuntimeConfigFile::Get().msaa.Value(), 4u);
  // A second object filled from the file shows that the written text reads back as the same
  // values, not merely that memory holds them.
  RuntimeUserConfig again;
  RuntimeConfigFile::LoadConfigFile(again);
  EXPECT_EQ(again.iso_path.Value(), "/a \"b\"\\c");
  EXPECT_EQ(again.disabled_post_processing_paths.Value(), 16u);
}

TEST_F(ConfigWriting, RefusesWhatTheNextStartWouldRefuse) {
  const std::string before = Text();
  // Read changes the value in memory and leaves the file at 1. The checks below can thus tell a
  // refused Set, which keeps 2, from one that fell back to the file.
  RuntimeConfigFile::Get().msaa.Read(s64{2});
  EXPECT_FALSE(RuntimeConfigFile::Get().msaa.Set(3));
  EXPECT_FALSE(RuntimeConfigFile::Get().frame_interpolation_fps.Set(240));
  EXPECT_FALSE(RuntimeConfigFile::Get().display_mode.Set("tiny"));
  EXPECT_FALSE(RuntimeConfigFile::Get().window_height.Set(0));
  // NaN compares false with both limits, so a test such as "below the minimum or above the
  // maximum" would let it through.
  EXPECT_FALSE(
      RuntimeConfigFile::Get().texture_upscale_sharpen.Set(std::numeric_limits<f32>::quiet_NaN()));
  EXPECT_EQ(RuntimeConfigFile::Get().msaa.Value(), 2u);
  EXPECT_EQ(Text(), before);
}

TEST_F(ConfigWriting, WritesEachKindOfNumberInItsForm) {
  // Without a file the expected text is everything that was written, including the order in which
  // the tables were added.
  std::filesystem::remove(File());
  // A volume above the range is not refused like the values in the test before: 1.7 is accepted
  // and written as 1.
  EXPECT_TRUE(RuntimeConfigFile::Get().volume.Set(1.7f));
  EXPECT_TRUE(RuntimeConfigFile::Get().music_volume.Set(0.75f));
  EXPECT_TRUE(RuntimeConfigFile::Get().resolution_multiplier.Set(1.5f));
  EXPECT_TRUE(RuntimeConfigFile::Get().texture_upscale_sharpen.Set(0.5f));
  // Puts the first four settings into the file before the offsets are added, so their tables come
  // first in the text below.
  RuntimeConfigFile::FinishWritingSettings();
  // A bare TOML key allows letters, digits, "_" and "-", so the space and the slash force quotes
  // around this name. -0.125 is exact in binary and in four decimals, which is why it can be
  // compared for equality after reading back.
  EXPECT_TRUE(RuntimeConfigFile::SetWiiAccelOffsetFor("usb 1/2", {0, -0.125, 1}));
  EXPECT_TRUE(RuntimeConfigFile::Get().controller_buttons[4].Set("Enter"));
  EXPECT_EQ(Text(),
            "[audio]\nvolume = 1\nmusic_volume = 0.75\n\n"
            "[video]\nresolution_multiplier = 1.5\ntexture_upscale_sharpen = 0.50\n\n"
            "[controller.wii_accel_offsets]\n\"usb 1/2\" = [0.0000, -0.1250, 1.0000]\n\n"
            "[controller]\nstart = \"Enter\"\n");
  RuntimeUserConfig again;
  RuntimeConfigFile::LoadConfigFile(again);
  EXPECT_EQ(again.wii_accel_offsets.at("usb 1/2")[1], -0.125);
}

TEST_F(ConfigWriting, LeavesAFileAloneThatItCannotUnderstand) {
  WriteFile(File(), "[video\nmsaa = 1\n");
  testing::internal::CaptureStderr();
  // Set succeeds because the value itself is valid and takes effect in memory. The trouble with
  // the file shows up later, on standard error and in ObstacleToSaving.
  EXPECT_TRUE(RuntimeConfigFile::Get().msaa.Set(8));
  RuntimeConfigFile::FinishWritingSettings();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[runtime-config] Not updating invalid " + File().string() + "\n");
  EXPECT_EQ(Text(), "[video\nmsaa = 1\n");
  EXPECT_EQ(RuntimeConfigFile::Get().msaa.Value(), 8u);
  EXPECT_EQ(RuntimeConfigFile::ObstacleToSaving(), "it has an error");

  // Once it is mended, the next change brings the older one along. One that fits nowhere is left.
  WriteFile(File(), "controller = \"gone\"\n");
  // Here controller is a string, so there is no table for the expression and it is dropped. The
  // msaa = 8 held back above is written, and the dropped entry does not count as an obstacle
  // afterwards.
  RuntimeConfigFile::SetControllerExpression("expr_1_a", "x");
  EXPECT_EQ(Text(), "controller = \"gone\"\n\n[video]\nmsaa = 8\n");
  EXPECT_EQ(RuntimeConfigFile::ObstacleToSaving(), "");
}

TEST_F(ConfigWriting, LeavesNoTemporaryFileWhereItCannotWrite) {
  std::filesystem::remove(File());
  // A folder in the file's place makes the last step of saving fail, after a temporary file may
  // already exist.
  std::filesystem::create_directories(File() / "inside");  // no file can take this place
  testing::internal::CaptureStderr();
  EXPECT_TRUE(RuntimeConfigFile::Get().msaa.Set(1));
  RuntimeConfigFile::FinishWritingSettings();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[runtime-config] Unable to write " + File().string() + ": Is a directory\n");
  std::filesystem::directory_iterator entries(File().parent_path());
  // The one entry is the folder named Config.toml; a temporary file left behind would be a second.
  EXPECT_EQ(std::distance(begin(entries), end(entries)), 1);
}

TEST_F(ConfigWriting, FollowsALinkToTheFile) {
  const auto real = File().parent_path() / "dotfiles/real.toml";
  WriteFile(real, "");
  std::filesystem::remove(File());
  // A relative link target counts from the folder of the link, so it leads to the real file above.
  // Replacing the link itself by a new file would leave that one empty.
  std::filesystem::create_symlink("dotfiles/real.toml", File());
  EXPECT_TRUE(RuntimeConfigFile::Get().msaa.Set(1));
  RuntimeConfigFile::FinishWritingSettings();
  EXPECT_TRUE(std::filesystem::is_symlink(File()));
  EXPECT_EQ(ReadFile(real), "[video]\nmsaa = 1\n");
}

TEST_F(ConfigWriting, TwoProgramsKeepEachOthersSettings) {
  constexpr int kTimes = 40;
  // From here two processes run the same loop. Each write has to take in what the other has just
  // written, or a key would vanish when the file is replaced.
  const pid_t other = fork();
  for (int i = 1; i <= kTimes; ++i) {
    const char* mine = other == 0 ? "theirs" : "ours";
    RuntimeConfigFile::WriteSetting("audio", mine + std::to_string(i), "1");
  }
  // _exit skips the destructors, so the child doesn't delete the folder the parent still uses.
  // Nothing left pending would be written either: WriteSetting must be done when it returns.
  if (other == 0) _exit(0);
  ASSERT_EQ(waitpid(other, nullptr, 0), other);
  const std::string text = Text();
  for (int i = 1; i <= kTimes; ++i) {
    for (const char* key : {"theirs", "ours"}) {
      // The " = 1" directly behind the number keeps ours1 from being found in ours10.
      EXPECT_NE(text.find(key + std::to_string(i) + " = 1\n"), std::string::npos) << key << i;
    }
  }
}

struct TextCase {
  const char* text;
  const char* section;
  const char* expected;  // null: the key can't be set
};

TEST(SettingText, AddsTheKeyWhereItsTableIs) {
  // Each row sets k to [1, 2]. A new key goes below the last entry of its own table, and [t.s]
  // doesn't count as [t]. An old value is replaced whole, even over several lines, while the
  // comment behind it stays. An inline table is extended in place. A plain value, an array of
  // tables or broken text gives no result.
  const TextCase cases[] = {
      {"", "t", "[t]\nk = [1, 2]\n"},
      {"a = 1", "t", "a = 1\n\n[t]\nk = [1, 2]\n"},
      {"[t]", "t", "[t]\nk = [1, 2]\n"},
      {"[t]\nk = 'old' # why\n", "t", "[t]\nk = [1, 2] # why\n"},
      {"[t]\nk = [\n  3,\n  4 ]\nz = 1\n", "t", "[t]\nk = [1, 2]\nz = 1\n"},
      {"[t]\r\na = 1\r\n[u]\r\n", "t", "[t]\r\na = 1\r\nk = [1, 2]\n[u]\r\n"},
      {"[t.s]\nb = 1\n", "t", "[t.s]\nb = 1\n\n[t]\nk = [1, 2]\n"},
      {"[t]\na = 1\n# last\n\n[u]\nb = 1\n", "t.s",
       "[t]\na = 1\n# last\n\n[u]\nb = 1\n\n[t.s]\nk = [1, 2]\n"},
      {"t = { a = 1 }\n", "t", "t = {a = 1, k = [1, 2]}\n\n"},
      {"t = 1\n", "t", nullptr},
      {"[[t]]\na = 1\n", "t", nullptr},
      {"[t\n", "t", nullptr},
  };
  for (const TextCase& row : cases) {
    const auto result = RuntimeConfigFile::UpdateSettingText(row.text, row.section, "k", "[1, 2]");
    EXPECT_EQ(result.value_or("(refused)"), row.expected ? row.expected : "(refused)") << row.text;
  }
  // The value must be exactly one TOML value: the first text is none, and the second would bring
  // in another key through its line break.
  EXPECT_FALSE(RuntimeConfigFile::UpdateSettingText("", "t", "k", "no value"));
  EXPECT_FALSE(RuntimeConfigFile::UpdateSettingText("", "t", "k", "1\nother = 2"));
}

TEST_F(ConfigWriting, AWindowIsWrittenOnceItRests) {
  using namespace WindowPlacementPersistence;
  const std::string before = Text();
  // Moves and sizes reported within kOpeningTime count as part of opening, so not even Flush(true)
  // writes them.
  NoteOpened(100, 100, 854, 480);
  NoteMoved(101, 120);
  NoteResized(854, 480);
  Flush(true);
  EXPECT_EQ(Text(), before) << "nobody chose how the window opened";
  std::this_thread::sleep_for(kOpeningTime);

  NoteMoved(-20, 30);
  Flush(false);
  EXPECT_EQ(Text(), before) << "it may still be moving";
  // Flush(false) writes only after kQuietTime without a change, whereas Flush(true), used below,
  // doesn't wait.
  std::this_thread::sleep_for(kQuietTime);
  Flush(false);
  EXPECT_NE(Text().find("window_x = -20\nwindow_y = 30\n"), std::string::npos);

  NoteResized(1280, 720);
  // The empty size is ignored and must not displace 1280 by 720, which the flush then writes.
  NoteResized(0, 0);  // minimised
  Flush(true);
  EXPECT_NE(Text().find("window_width = 1280\n"), std::string::npos);
  EXPECT_EQ(RuntimeConfigFile::Get().window_height.Value(), 720u);
}

}  // namespace
