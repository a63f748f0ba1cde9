// The real program with the sample game: its disc, its save, and what a player puts in their place.
#include <gtest/gtest.h>

#include <cstdio>
#include <map>

#include "platform/big_endian.h"
#include "tests/sample/sample_installation.h"
#include "tests/support/run_logs.h"

namespace {

namespace fs = std::filesystem;

class SampleGame : public testing::Test {
 protected:
  // Through all its checks and one picture. The game then raises its best score by ten.
  std::string Play() {
    const ProgramRun run = game_.Play(1);
    EXPECT_EQ(run.exitCode, 0) << run.output;
    return run.output;
  }

  // The disc's files lie in a folder, and the image is gone.
  void PlayFromFolder(const std::map<std::string, std::string>& files) {
    for (const auto& [name, bytes] : files) WriteFile(game_ / "extracted/files" / name, bytes);
    fs::remove(game_ / "game");
    game_.Configure("[paths]\ndvd_root = '../extracted'\n");
  }

  SampleInstallation game_;
};

void ExpectLines(const std::string& output, std::initializer_list<const char*> lines) {
  for (const char* line : lines) {
    EXPECT_NE(output.find(std::string("[sample] ") + line + "\n"), std::string::npos)
        << line << "\n"
        << output;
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
    files[image.data() + kTable + rows * 12 + word(at)] =
        image.substr(kData + size_t{word(at + 4)} * 4, word(at + 8));
  }
  return files;
}

TEST_F(SampleGame, KeepsItsBestScore) {
  ExpectLines(Play(), {"stage 7 0", "result c 0", "result 50 a"});
  ExpectLines(Play(), {"result c 0", "result 50 14"});
  std::string save = ReadFile(game_.Save());
  ASSERT_EQ(save.size(), 64u);
  save[8] = 1;
  WriteFile(game_.Save(), save);
  ExpectLines(Play(), {"result c 0", "result 50 a"});
}

TEST_F(SampleGame, TakesFilesAndSavesFromAPatchSet) {
  std::string assets = DiscFiles(ReadFile(game_ / "game/lantern_garden.iso"))["assets.bin"];
  assets[0x100] ^= 1;
  WriteFile(game_ / "patches/changed.bin", assets);
  WriteFile(game_ / "patches/riivolution/set.xml",
            R"(<wiidisc version="1"><options><section name="s"><option name="o" default="1">
               <choice name="c"><patch id="p"/></choice></option></section></options>
               <patch id="p"><file disc="/assets.bin" external="/changed.bin"/>
               <savegame external="/saves"/></patch></wiidisc>)");
  game_.Configure("[paths]\noverlay_roots = ['../patches']\n");
  // The check that compares the disc's art with the executable's own finds one word changed.
  ExpectLines(Play(), {"check 702 1", "result c 1", "result 50 a"});
  EXPECT_EQ(fs::file_size(game_ / "patches/saves/garden.sav"), 64u);
  EXPECT_FALSE(fs::exists(game_.Save()));
}

TEST_F(SampleGame, RunsFromAnExtractedFolder) {
  PlayFromFolder(DiscFiles(ReadFile(game_ / "game/lantern_garden.iso")));
  ExpectLines(Play(), {"stage 7 0", "result c 0"});
}

// The functions in which developers can watch the game say what they do, and only when asked.
TEST_F(SampleGame, LetsItsFilmPlayerBeTraced) {
  EXPECT_EQ(Play().find("[kelvane-movie-control]"), std::string::npos);
  const std::string picture = game_ / "picture";
  const ProgramRun run = game_.Play(
      1, {.environment = {"OXBARROW_TRACE_KELVANE_MOVIE_CONTROL=", "OXBARROW_TRACE_KELVANE_VIDEO=1",
                          "OXBARROW_TRACE_KELVANE_RESOURCE=1", "OXBARROW_TRACE_KELVANE_NAND=1",
                          "OXBARROW_TRACE_KELVANE_MII=1", "OXBARROW_DUMP_KELVANE_VIDEO_CALL=1",
                          "OXBARROW_DUMP_KELVANE_VIDEO_FRAME=" + picture}});
  EXPECT_EQ(run.exitCode, 0) << run.output;
  for (const char* line :
       {"[kelvane-movie-control] function=0x80259474 ",
        "[kelvane-movie-control] function=0x802599fc ",
        "[kelvane-video-call] address=0x803540a8 phase=return ", "[kelvane-video-object] ",
        "[kelvane-resource-stream] phase=2 ", "[kelvane-nand-sdk] phase=1 ",
        "[kelvane-mii-lookup] index=1 result=0x0 ", "[kelvane-video-reference-capture] "}) {
    EXPECT_NE(run.output.find(line), std::string::npos) << line;
  }
  EXPECT_EQ(ReadFile(picture + ".y.bin"), std::string(256, 0x59));
  EXPECT_EQ(ReadFile(picture + ".v.bin"), std::string(64, 0x56));
}

// Without the network the game's eighth stage asks the other devices.
TEST_F(SampleGame, RunsWithoutTheNetwork) {
  game_.Configure("[network]\nenabled = false\n");
  ExpectLines(Play(), {"result 4 8", "result c 0"});
}

TEST_F(SampleGame, RefusesAChangedModule) {
  std::map<std::string, std::string> files = DiscFiles(ReadFile(game_ / "game/lantern_garden.iso"));
  files["mod1.rso"][0x80] ^= 1;
  PlayFromFolder(files);
  const ProgramRun run = game_.Play(1);
  EXPECT_EQ(run.exitCode, 1);
  EXPECT_EQ(CrashFiles(game_.Data()), "crash_exception.txt ");
  EXPECT_NE(run.output.find("RSO section bytes differ outside the verified relocation fields"),
            std::string::npos)
      << run.output;
}

// The second start knows what the first one needed, and has nothing to compile anew.
TEST_F(SampleGame, StartsWarmTheSecondTime) {
  Play();
  const std::string output = Play();
  const size_t at = output.find("Pipeline prewarm finished: ");
  ASSERT_NE(at, std::string::npos) << output;
  u32 pipelines = 0, hits = 0, lookups = 0, stores = 0;
  ASSERT_EQ(std::sscanf(output.c_str() + at,
                        "Pipeline prewarm finished: %u pipelines in %*f s (Dawn blob cache: %u/%u "
                        "hits, %u stores",
                        &pipelines, &hits, &lookups, &stores),
            4);
  EXPECT_GT(hits, 0u);
  EXPECT_EQ(hits, lookups);
  EXPECT_EQ(stores, 0u);
}

}  // namespace
