// The real program with the sample game: its disc, its save, and what a player puts in their place.
#include <gtest/gtest.h>

#include <map>

#include "runtime/include/big_endian.h"
#include "tests/support/program_run.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// An installation of its own, without any settings or saves.
class SampleGame : public testing::Test {
 protected:
  SampleGame() : home_(Built().parent_path()) {
    fs::create_hard_link(Built(), home_ / "oxbarrow");
    for (const char* shared : {"game", "wii_bootstrap", "dsp_coef.bin"}) {
      fs::create_symlink(Built().parent_path() / shared, home_ / shared);
    }
    WriteFile(home_ / "portable.txt", "");
  }
  static fs::path Built() { return GAME; }

  void Configure(const std::string& paths) { WriteFile(Data() / "Config.toml", "[paths]\n" + paths); }
  fs::path Data() const { return home_ / "UserData"; }
  fs::path Save() const { return Data() / "NAND/title/00010000/5158374e/data/garden.sav"; }

  // Through all its checks and one picture. The game then raises its best score by ten.
  std::string Play() {
    const ProgramRun run = RunToEnd(
        {.program = home_ / "oxbarrow", .environment = {"OXBARROW_SAMPLE_AUTO=1", "OXBARROW_SAMPLE_FRAMES=1"}});
    EXPECT_EQ(run.exitCode, 0) << run.output;
    return run.output;
  }

  TemporaryFolder home_;
};

void ExpectLines(const std::string& output, std::initializer_list<const char*> lines) {
  for (const char* line : lines) {
    EXPECT_NE(output.find(std::string("[sample] ") + line + "\n"), std::string::npos) << line << "\n" << output;
  }
}

// The files of the sample game's disc: its table lies at a fixed place, as do the names behind it.
std::map<std::string, std::string> DiscFiles(const std::string& image) {
  constexpr size_t kData = 0x70000, kTable = kData + 0x8000;
  const auto word = [&image](size_t at) { return LoadBigEndian<u32>(image.data() + at); };
  const u32 rows = word(kTable + 8);
  std::map<std::string, std::string> files;
  for (u32 row = 1; row < rows; ++row) {
    const size_t at = kTable + row * 12;
    files[image.data() + kTable + rows * 12 + word(at)] = image.substr(kData + size_t{word(at + 4)} * 4, word(at + 8));
  }
  return files;
}

TEST_F(SampleGame, KeepsItsBestScore) {
  ExpectLines(Play(), {"stage 7 0", "result c 0", "result 50 a"});
  ExpectLines(Play(), {"result c 0", "result 50 14"});
  std::string save = ReadFile(Save());
  ASSERT_EQ(save.size(), 64u);
  save[8] = 1;
  WriteFile(Save(), save);
  ExpectLines(Play(), {"result c 0", "result 50 a"});
}

TEST_F(SampleGame, TakesFilesAndSavesFromAPatchSet) {
  std::string assets = DiscFiles(ReadFile(home_ / "game/lantern_garden.iso"))["assets.bin"];
  assets[0x100] ^= 1;
  WriteFile(home_ / "patches/changed.bin", assets);
  WriteFile(home_ / "patches/riivolution/set.xml",
            R"(<wiidisc version="1"><options><section name="s"><option name="o" default="1">
               <choice name="c"><patch id="p"/></choice></option></section></options>
               <patch id="p"><file disc="/assets.bin" external="/changed.bin"/>
               <savegame external="/saves"/></patch></wiidisc>)");
  Configure("overlay_roots = ['../patches']\n");
  // The check that compares the disc's art with the executable's own finds one word changed.
  ExpectLines(Play(), {"check 702 1", "result c 1", "result 50 a"});
  EXPECT_EQ(fs::file_size(home_ / "patches/saves/garden.sav"), 64u);
  EXPECT_FALSE(fs::exists(Save()));
}

TEST_F(SampleGame, RunsFromAnExtractedFolder) {
  for (const auto& [name, bytes] : DiscFiles(ReadFile(home_ / "game/lantern_garden.iso"))) {
    WriteFile(home_ / "extracted/files" / name, bytes);
  }
  fs::remove(home_ / "game");
  Configure("dvd_root = '../extracted'\n");
  ExpectLines(Play(), {"stage 7 0", "result c 0"});
}

}  // namespace
