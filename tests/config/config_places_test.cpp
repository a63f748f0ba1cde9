// Where a program finds its data, from the place it lies in and the files around it.
#include <gtest/gtest.h>

#include <cstdio>

#include "config/config_places.h"
#include "config/setting.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// The data home goes into the environment of the child alone, and 2>&1 joins its standard error to
// the text that is returned. The shell takes both paths in single quotes, so neither may contain
// one.
std::string RunProgram(const fs::path& program, const fs::path& dataHome) {
  const std::string command =
      "XDG_DATA_HOME='" + dataHome.string() + "' '" + program.string() + "' 2>&1";
  std::string output;
  FILE* pipe = popen(command.c_str(), "r");
  // Kept as an int, because in a char the byte 0xFF could not be told from EOF.
  for (int character; (character = std::fgetc(pipe)) != EOF;)
    output += static_cast<char>(character);
  EXPECT_EQ(pclose(pipe), 0) << output;
  return output;
}

class ConfigPlaces : public testing::Test {
 protected:
  // The probe judges by the place it lies in, so each case needs a real copy there. copy_file
  // makes no folders of its own and throws if the target exists, which allows one installation per
  // place.
  fs::path Install(const char* where) {
    const fs::path program = folder_ / where / "probe";
    fs::create_directories(program.parent_path());
    fs::copy_file(PLACES_PROBE, program);
    return program;
  }
  TemporaryFolder folder_;
};

TEST_F(ConfigPlaces, APortableInstallationKeepsEverythingTogether) {
  WriteFile(folder_ / "root/portable.txt", "");
  // TOML takes a single-quoted string literally, so dvd_root is x\y. The expected result lies
  // below UserData, next to the Config.toml copied from this file, and has a slash for the
  // backslash.
  WriteFile(folder_ / "root/Config.default.toml",
            "[video]\nmsaa = 4\n[paths]\ndvd_root = 'x\\y'\n");
  // The folder 0.iso would come first by name and a.txt has the wrong ending, so the image
  // expected is a.rvz, ahead of b.ISO.
  WriteFile(folder_ / "root/game/b.ISO", "");
  WriteFile(folder_ / "root/game/a.txt", "");
  WriteFile(folder_ / "root/game/a.rvz", "");
  fs::create_directories(folder_ / "root/game/0.iso");
  const fs::path program = Install("root/1/2/3/4");
  const std::string root = (folder_ / "root").string();
  EXPECT_EQ(RunProgram(program, folder_ / "home"), "data=" + root + "/UserData\nimage=" + root +
                                                       "/game/a.rvz\ndvd=" + root +
                                                       "/UserData/x/y\nmsaa=4\n");
  EXPECT_EQ(ReadFile(folder_ / "root/UserData/Config.toml"),
            ReadFile(folder_ / "root/Config.default.toml"));
  EXPECT_FALSE(fs::exists(folder_ / "home"));
}

TEST_F(ConfigPlaces, OtherwiseTheUsersDataFolderIsUsed) {
  WriteFile(folder_ / "root/portable.txt", "");             // five folders up: too far
  // From root/1/2/3/4/5 this is four folders up, the distance at which the portable case does find
  // its file.
  fs::create_directories(folder_ / "root/1/portable.txt");  // a folder says nothing
  const fs::path program = Install("root/1/2/3/4/5");
  const fs::path config = folder_ / "home/Oxbarrow/Config.toml";
  EXPECT_EQ(RunProgram(program, folder_ / "home"),
            "data=" + config.parent_path().string() + "\nimage=\ndvd=\nmsaa=1\n");
  // The first run created this file. dvd_root stands in it as a comment, which agrees with the
  // empty dvd= line above.
  const std::string text = ReadFile(config);
  EXPECT_NE(text.find("\n[video]\nwidescreen = true\n"), std::string::npos) << text;
  EXPECT_NE(text.find("\n\n[paths]\n# dvd_root = \"D:"), std::string::npos) << text;

  // A file that is there stays, whatever it holds.
  WriteFile(config, "");
  RunProgram(program, folder_ / "home");
  EXPECT_EQ(ReadFile(config), "");
  WriteFile(config, "= broken");
  const std::string output = RunProgram(program, folder_ / "home");
  // The message reaches the output through 2>&1, and RunProgram has checked that the program still
  // ended with 0.
  EXPECT_TRUE(output.starts_with("[runtime-config] Invalid TOML; using built-in defaults: "));
  EXPECT_EQ(ReadFile(config), "= broken");
}

struct PathCase {
  const char* text;
  const char* expected;
};

// Backslashes turn into slashes in relative paths only: in an absolute one such as /odd\name they
// belong to the name.
TEST(ConfigPaths, RelativeOnesStartAtTheBase) {
  const PathCase cases[] = {
      {"sub\\DATA", "/base/sub/DATA"},
      {"/abs/./x/../y", "/abs/y"},
      {"../up", "/up"},
      {"/odd\\name", "/odd\\name"},
  };
  for (const PathCase& row : cases) {
    EXPECT_EQ(RuntimeConfigFile::ResolveRelativeTo("/base", row.text), row.expected) << row.text;
  }
  // An empty path stays empty and doesn't become the config folder itself, so "not set" can still
  // be recognised.
  EXPECT_EQ(RuntimeConfigFile::ResolveRelativeToConfig(""), "");
}

TEST(ConfigOptions, AVariableOfZeroOrOneWins) {
  // The value read is true, so the row "0" is the one that shows the variable winning. "01", "yes"
  // and "" must not be taken for a zero.
  const PathCase cases[] = {{"0", "0"}, {"1", "1"}, {"01", "1"}, {"yes", "1"}, {"", "1"}};
  for (const PathCase& row : cases) {
    setenv("OXBARROW_TEST_SWITCH", row.text, 1);
    std::vector<AnySetting*> all;
    Setting<bool> option({all, "kelvane"}, {.key = "k", .variable = "OXBARROW_TEST_SWITCH"});
    option.Read(true);
    EXPECT_EQ(option.Value(), std::string(row.expected) == "1") << row.text;
  }
}

}  // namespace
