// The root is found once per process: each case runs in a process of its own.
#include "ios/nand_root.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "guest_memory.h"
#include "ios/console_settings.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// The fixture builds the data home and a source tree on disk in the test process, then each
// discovery runs in a child that EXPECT_EXIT starts. The child inherits the environment and its
// changes to the disk outlive it, so the parent can look at the files afterwards.
class NandRootDeathTest : public testing::Test {
 protected:
  NandRootDeathTest() {
    setenv("XDG_DATA_HOME", (folder_ / "home").c_str(), 1);
    // Each initial file holds its own relative name as its text, so a copy can be told from a file
    // that was there before.
    for (const char* file : {"misc.bin", "nwc24dl.bin", "nwc24fl.bin", "nwc24fls.bin",
                             "nwc24msg.cbk", "nwc24msg.cfg", "mbox/Readme.txt", "mbox/wc24recv.ctl",
                             "mbox/wc24recv.mbx", "mbox/wc24send.ctl", "mbox/wc24send.mbx"}) {
      WriteFile(folder_ / "sources/runtime/assets/wii/shared2/wc24" / file, file);
    }
    // Two levels below the assets' parent, so a start from here finds them only by looking
    // upwards.
    fs::create_directories(folder_ / "sources/a/b");
  }
  void Configure(const std::string& text) {
    WriteFile(folder_ / "home/Oxbarrow/Config.toml", text);
  }
  fs::path Managed() const { return folder_ / "home/Oxbarrow/NAND"; }
  TemporaryFolder folder_;
};

// From a folder below those that hold the initial files, or from one that doesn't.
[[noreturn]] void Discover(const fs::path& from) {
  // The result goes to standard error because that is what EXPECT_EXIT matches. _exit leaves
  // without the exit handlers that the child took over from the test process.
  fs::current_path(from);
  dprintf(2, "root=%s\n", RuntimeNandPath::DiscoverNandRootPath().c_str());
  _exit(0);
}

TEST_F(NandRootDeathTest, TheManagedRootIsPreparedAndKept) {
  // An empty file stands where the asset would put the text "misc.bin". It must stay empty while
  // the missing files around it are filled in.
  WriteFile(Managed() / "shared2/wc24/misc.bin", "");
  const std::string found = "root=" + Managed().string() + "\n";
  EXPECT_EXIT(Discover(folder_ / "sources/a/b"), testing::ExitedWithCode(0), found);
  EXPECT_EQ(ReadFile(Managed() / "shared2/wc24/misc.bin"), "");
  EXPECT_EQ(ReadFile(Managed() / "shared2/wc24/mbox/wc24send.mbx"), "mbox/wc24send.mbx");
  EXPECT_EQ(ReadFile(Managed() / ".vrk_recompiled_managed_nand"), "version=1\n");
  EXPECT_TRUE(fs::exists(RuntimeNandSettings::FilePath(Managed())));
  // Complete now: but the program can't know that without the files to compare.
  EXPECT_EXIT(Discover("/"), testing::ExitedWithCode(1), "Unable to initialize managed NAND");
}

// A double click where one was wanted.
TEST_F(NandRootDeathTest, ManyStartsAtOnceAllSucceed) {
  // The starts are forked inside the death test's child, so wait sees only them and returns -1
  // once all eight are gone. Discover doesn't return, which keeps a forked start from running the
  // loop itself. A status of 0 means a normal exit with code 0, so a crash isn't counted.
  const auto startAll = [this] {
    constexpr int kStarts = 8;
    int succeeded = 0;
    for (int i = 0; i < kStarts; ++i) {
      if (fork() == 0) Discover(folder_ / "sources");
    }
    for (int status = 0; wait(&status) > 0;) succeeded += status == 0;
    _exit(succeeded == kStarts ? 0 : 1);
  };
  EXPECT_EXIT(startAll(), testing::ExitedWithCode(0), "");
}

TEST_F(NandRootDeathTest, AConfiguredRootMustExist) {
  // The path is relative to the folder of Config.toml: from home/Oxbarrow, "..\mine" leads to
  // home/mine. The backslash has to work as a separator on this host too.
  Configure("[paths]\nnand_root = '..\\mine'\n");
  const fs::path mine = folder_ / "home/mine";
  EXPECT_EXIT(Discover("/"), testing::ExitedWithCode(1),
              "ERROR: Configured NAND root is not an existing directory: " + mine.string());
  EXPECT_FALSE(fs::exists(mine));

  // With a configured root, initial files that can't be found are only reported and the start goes
  // on, whereas the managed root ends the program. No marker is written into a folder that the
  // user chose.
  fs::create_directories(mine);
  EXPECT_EXIT(Discover("/"), testing::ExitedWithCode(0),
              "seeding failed for the configured NAND root\nroot=" + mine.string() + "\n");
  EXPECT_FALSE(fs::exists(mine / ".vrk_recompiled_managed_nand"));

  // A settings file that can't be read must stop the start, not be replaced.
  WriteFile(RuntimeNandSettings::FilePath(mine), "damaged");
  EXPECT_EXIT(Discover("/"), testing::ExitedWithCode(1), "restore it from this console's backup");
}

TEST_F(NandRootDeathTest, TheTitleFolderFollowsTheGameInMemory) {
  // The code has to be in guest memory before GetNandBasePath, which derives the folder from it:
  // 0x5158374E becomes 5158374e. A code with zero bytes, such as 0x51580000, gives the folder
  // 5156384b instead.
  const auto prepare = [this](u32 gameCode) {
    fs::current_path(folder_ / "sources");
    RuntimeNandPath::DiscoverNandRootPath();
    Memory::Init(Memory::Config::WiiDefaults());
    Memory::Write32(0x80000000, gameCode);
    GetNandBasePath();
    _exit(0);
  };
  EXPECT_EXIT(prepare(0x5158374E), testing::ExitedWithCode(0), "title/00010000/5158374e/data");
  EXPECT_EXIT(prepare(0x51580000), testing::ExitedWithCode(0), "title/00010000/5156384b/data");
  EXPECT_TRUE(fs::is_directory(Managed() / "title/00010000/5158374e/data"));
}

TEST_F(NandRootDeathTest, TheIdentityComesFromTheSerial) {
  const auto print = [this] {
    fs::current_path(folder_ / "sources");
    const auto& identity = RuntimeConsoleIdentity::Current();
    const auto& mac = identity.macAddress;
    dprintf(2, "%s %s %02x%02x%02x%02x%02x%02x\n", identity.serial.c_str(),
            identity.productCode.c_str(), mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
    _exit(0);
  };
  // The settings must lie in the managed root before the child asks for the identity. The last
  // three bytes of the address are the low 24 bits of the hash: 0xBB86B11C gives 86b11c, and the
  // top byte BB is dropped.
  const auto image = RuntimeNandSettings::EncodeNew("123456789");
  WriteFile(RuntimeNandSettings::FilePath(Managed()), std::string(image->begin(), image->end()));
  // The hash of this text is 0xBB86B11C.
  EXPECT_EXIT(print(), testing::ExitedWithCode(0), "123456789 LEH 0009bf86b11c");
}

}  // namespace
