// Settings changed in the running game: they work at once, stay in the file, and are there at the
// next start. Needs a display.
#include <gtest/gtest.h>

#include "tests/support/program_run.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// The comments and the unusual layout are part of the test: saving a setting must change its value
// and leave the rest of the text alone.
constexpr const char* kConfig = R"(# My settings
[video]
widescreen = true # as my screen

[audio]
volume = 0.5
)";

// Keeps only the player's own lines, as the program prints other output between them.
std::string PlayerLines(const std::string& output) {
  std::string lines;
  std::istringstream in(output);
  for (std::string line; std::getline(in, line);) {
    if (line.starts_with("[player]")) lines += line + "\n";
  }
  return lines;
}

TEST(ChangedSettings, WorkAtOnceAndStay) {
  const fs::path built = SETTINGS_PLAYER;
  // The temporary folder is placed next to the program because a hard link can't reach into
  // another file system.
  const TemporaryFolder home(built.parent_path());
  // A hard link is a full name of the file, whereas a symbolic link would resolve to the build
  // folder, and the program would look for its files there.
  fs::create_hard_link(built, home / built.filename());
  for (const char* shared : {"game", "wii_bootstrap", "dsp_coef.bin"}) {
    fs::create_symlink(built.parent_path() / shared, home / shared);
  }
  // With this file beside the program, settings are kept in UserData in the same folder, where the
  // test can reach them.
  WriteFile(home / "portable.txt", "");
  const fs::path config = home / "UserData/Config.toml";
  WriteFile(config, kConfig);

  // SDL's disk driver writes the samples to a file, so sound can be checked without a sound
  // device.
  ProgramSetup setup{.program = home / built.filename(),
                     .environment = {"SDL_AUDIO_DRIVER=disk",
                                     "SDL_AUDIO_DISK_OUTPUT_FILE=" + (home / "sound.raw").string()},
                     .seconds = 240};
  const ProgramRun run = RunToEnd(setup);
  const std::string lines = PlayerLines(run.output);
  EXPECT_EQ(run.exitCode, 0) << run.output;
  // Compared as a whole, so a step that is missing, repeated or out of order fails as well as one
  // that says no.
  EXPECT_EQ(lines,
            "[player] the picture is narrow: no\n"
            "[player] F1 opens the settings: yes\n"
            "[player] the shape of the picture is found: yes\n"
            "[player] the picture follows: yes\n"
            "[player] there is sound: yes\n"
            "[player] the volume is found: yes\n"
            "[player] the sound follows: yes\n"
            "[player] the pause key is found: yes\n"
            "[player] a click on a tab is no key: yes\n"
            "[player] the panel keeps its keys: yes\n"
            "[player] F1 closes the settings: yes\n"
            "[player] a held key doesn't fire: yes\n"
            "[player] the game has its keys back: yes\n"
            "[player] the new key pauses: yes\n"
            "[player] Escape asks: yes\n");
  const std::string text = ReadFile(config);
  // The value has changed from true to false, while both comments are still in their places.
  EXPECT_TRUE(text.starts_with("# My settings\n[video]\nwidescreen = false # as my screen\n"))
      << text;
  EXPECT_NE(text.find("\nvolume = 0\n"), std::string::npos) << text;
  EXPECT_NE(text.find("\nplus = [\"P\"]\n"), std::string::npos) << text;

  // The second start changes nothing and only looks. The picture is narrow now, unlike at the
  // first start, so the saved value was read back.
  setup.environment.push_back("OXBARROW_TEST_ONLY_LOOK=1");
  const ProgramRun next = RunToEnd(setup);
  EXPECT_EQ(next.exitCode, 0) << next.output;
  EXPECT_EQ(PlayerLines(next.output),
            "[player] the picture is narrow: yes\n[player] Escape asks: yes\n");
}

}  // namespace
