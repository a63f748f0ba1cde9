// A patch set that moves the saves. It is loaded once a process, hence a program of its own.
#include <gtest/gtest.h>

#include "guest_memory.h"
#include "ios/nand_paths.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// The option's default of 1 selects choice c, which applies patch p. Its external folder "/moved/"
// is taken below the overlay root, so the saves belong in patches/moved.
TEST(SaveRedirect, TakesOldSavesAlong) {
  const TemporaryFolder folder;
  setenv("XDG_DATA_HOME", folder.Path().c_str(), 1);
  const fs::path data = folder / "nand/title/00010000/5158374e/data";
  const fs::path moved = fs::canonical(folder.Path()) / "patches/moved";
  WriteFile(data / "old", "save");
  WriteFile(data / "sub/deep", "save");
  WriteFile(folder / "Oxbarrow/Config.toml",
            "[paths]\nnand_root = '../nand'\noverlay_roots = ['../patches']\n");
  WriteFile(folder / "patches/riivolution/set.xml",
            R"(<wiidisc version="1"><options><section name="s"><option name="o" default="1">
               <choice name="c"><patch id="p"/></choice></option></section></options>
               <patch id="p"><savegame external="/moved/"/></patch></wiidisc>)");
  Memory::Init(Memory::Config::WiiDefaults());
  // The first four bytes, 51 58 37 4E, name the title folder 5158374e, so they must be in memory
  // before the first path is translated.
  Memory::Write64(0x80000000, 0x5158374E32340000);

  const std::string title = "/title/00010000/5158374e/data";
  // Relative names start at the title's data folder. The last case only shares the beginning of
  // its text with that folder and must stay in the NAND, so a match has to end at a whole path
  // component.
  const std::pair<std::string, fs::path> cases[] = {
      {title, moved},
      {title + "/old", moved / "old"},
      {"sub", moved / "sub"},
      {"new", moved / "new"},
      {title + "x", folder / "nand/title/00010000/5158374e/datax"},
  };
  for (const auto& [console, host] : cases) {
    EXPECT_EQ(fs::weakly_canonical(TranslateNandPath(console.c_str())), fs::weakly_canonical(host));
  }
  EXPECT_EQ(ReadFile(moved / "old"), "save");
  EXPECT_EQ(ReadFile(moved / "sub/deep"), "save");

  // The old folder still has this file, as saves are copied and not moved. Copying again at a
  // later translation would bring the deleted save back.
  fs::remove(moved / "old");  // by the game: it stays deleted
  EXPECT_FALSE(fs::exists(TranslateNandPath("old")));
  EXPECT_TRUE(fs::exists(data / "old"));
}

}  // namespace
