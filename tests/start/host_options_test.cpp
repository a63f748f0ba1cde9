// Settings that reach their readers through the environment and the console's settings file.
#include "start/host_options.h"

#include <gtest/gtest.h>

#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

std::string Variable(const char* name) {
  const char* value = getenv(name);
  return value ? value : "(unset)";
}

TEST(HostOptions, TheUsersEnvironmentWinsAndTheConsoleIsTold) {
  const TemporaryFolder home;
  setenv("XDG_DATA_HOME", home.Path().c_str(), 1);
  const fs::path nand = home / "nand";
  fs::create_directories(nand);
  // The relative nand_root counts from the folder of Config.toml: Oxbarrow/../nand is the nand
  // folder made above.
  WriteFile(
      home / "Oxbarrow/Config.toml",
      "[video]\nwidescreen = false\n[kelvane]\ngpu_thread = true\nhost_audio_resampler = false\n"
      "present_on_copy = false\nsound_mode = \"surround\"\n[paths]\nnand_root = '../nand'\n");
  setenv("OXBARROW_KELVANE_GPU_THREAD", "0", 1);
  // A variable that is set but empty doesn't count as a choice: it comes out as 1, while the 0
  // above stays.
  setenv("OXBARROW_OCHRE_LAZY_END_DRAIN", "", 1);
  KelvaneHostOptions::ApplyAtStartup();
  EXPECT_EQ(Variable("OXBARROW_KELVANE_GPU_THREAD"), "0");
  // The setting is turned round on its way: host_audio_resampler = false becomes 1 here.
  EXPECT_EQ(Variable("OXBARROW_AUDIO_SDL_RESAMPLER"), "1");
  EXPECT_EQ(Variable("OXBARROW_KELVANE_PRESENT_ON_COPY"), "0");
  EXPECT_EQ(Variable("OXBARROW_OCHRE_OVERLAP_ENCODE"), "1");
  EXPECT_EQ(Variable("OXBARROW_OCHRE_LAZY_END_DRAIN"), "1");

  const fs::path file = nand / "shared2/sys/SYSCONF";
  const std::string image = ReadFile(file);
  ASSERT_EQ(image.size(), 0x4000u);
  // The low five bits of 0x65 are 5, one less than the letters of IPL.AR. The values hold a NUL,
  // hence the explicit length of 26.
  EXPECT_EQ(image.substr(14, 26), std::string("\x65IPL.AR\0\x66IPL.SND\x02\x66IPL.LNG\x01", 26));

  // An hour back, so that a second write would show even where file times are coarse.
  const auto written = fs::last_write_time(file) - std::chrono::hours(1);
  fs::last_write_time(file, written);
  KelvaneHostOptions::ApplyAtStartup();
  EXPECT_EQ(fs::last_write_time(file), written);
}

}  // namespace
