// The file library as the game uses it: saves that are written, moved and interrupted.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

#include "drifmoor/ios/entries.h"
#include "drifmoor/nand/entries.h"
#include "ios/guest_completions.h"
#include "tests/drifmoor/guest/program.h"
#include "tests/ios/small_console.h"
#include "tests/support/killed_process.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// Uses the game's file functions on a small console whose title folder is a real folder on the
// host. Paths, file records and data are first placed at fixed guest addresses, and the tests then
// compare the returned codes with the files found on the host. A written file is kept beside the
// real one until it is closed, and several tests depend on that: two handles, safe opens, a full
// disc and a process killed midway. Others cover the codes for bad arguments, callbacks that run
// later, the library's heap and the title's names.
constexpr u32 kPath = 0x80130000, kFolder = 0x80130400, kFile = 0x80130800, kOther = 0x80130900,
              kAnswer = 0x80130A00, kBytes = 0x80140000;
constexpr u32 kNoMemory = 0x70000000;

// r3 and r4 of each callback.
std::vector<std::pair<s32, u32>> g_heard;
// The callbacks are plain functions without captures, so what they hear goes into a global list
// that outlives a test.
const GuestFunction kCallback(0x80402000, "file_callback", [](CpuContext* context) {
  g_heard.emplace_back(static_cast<s32>(context->gpr[3]), context->gpr[4]);
});

class DrifmoorFiles : public SmallConsole {
 protected:
  void SetUp() override {
    SmallConsole::SetUp();
    // r1 is the stack pointer and r13 the base of the small data, which the heap test uses to find
    // the library's variables.
    registers_.gpr[1] = 0x80700000;
    registers_.gpr[13] = 0x806801C0;
  }
  // Each call overwrites the path of the one before. Code that passes kPath alone uses the path
  // set last.
  static u32 At(std::string_view path) {
    PutText(kPath, std::string(path) + '\0');
    return kPath;
  }
  // Has its own buffer, so a move can have both of its paths in memory at once, whichever is
  // written first.
  static u32 In(std::string_view folder) {
    PutText(kFolder, std::string(folder) + '\0');
    return kFolder;
  }
  // The text goes in without a closing zero, since the length is passed along.
  static s32 Write(u32 file, std::string_view text) {
    PutText(kBytes, text);
    return func_8019B884(file, kBytes, static_cast<u32>(text.size()));
  }

  CpuContext registers_{};
  const CpuContextScope scope_{&registers_};
};

TEST_F(DrifmoorFiles, AFileIsWrittenBesideItselfAndReplacedByTheClose) {
  const fs::path save = TitleData() / "best.sav";
  EXPECT_EQ(func_8019C800(At("new/best.sav"), kFile, 2), 0);  // makes file and folder
  EXPECT_EQ(func_8019CA80(kFile), 0);
  WriteFile(save, "0123456789");

  ASSERT_EQ(func_8019C800(At("best.sav"), kFile, 3), 0);
  // Origin 0 counts from the start. The two bytes written at 4 move the position to 6, so the next
  // read gives "67".
  EXPECT_EQ(func_8019B964(kFile, 4, 0), 4);
  EXPECT_EQ(Write(kFile, "AB"), 2);
  EXPECT_EQ(func_8019B7A4(kFile, kAnswer, 2), 2);
  EXPECT_EQ(Text(kAnswer, 2), "67");
  EXPECT_EQ(func_8019BF4C(kFile, kAnswer), 0);
  EXPECT_EQ(Memory::Read32(kAnswer), 10u);
  // Nothing reaches the real file before the close.
  EXPECT_EQ(ReadFile(save), "0123456789");

  // Somebody has it open: the second one writes to the file itself.
  testing::internal::CaptureStderr();
  EXPECT_EQ(func_8019C800(kPath, kOther, 2), 0);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("already has a live handle"),
            std::string::npos);
  EXPECT_EQ(Write(kOther, "xx"), 2);
  // This handle has no copy of its own, so its bytes are visible at once.
  EXPECT_EQ(ReadFile(save), "xx23456789");
  EXPECT_EQ(func_8019CA80(kOther), 0);

  EXPECT_EQ(func_8019CA80(kFile), 0);
  // The close puts the first handle's whole copy in place, and the "xx" written in between is
  // gone.
  EXPECT_EQ(ReadFile(save), "0123AB6789");
  EXPECT_EQ(func_8019CA80(kFile), -8);  // closed already
  EXPECT_FALSE(fs::exists(TitleData() / "best.sav.nandsafe.tmp"));
}

TEST_F(DrifmoorFiles, ASafeOpenNeedsASafeClose) {
  WriteFile(TitleData() / "best.sav", "old");
  // A safe open doesn't create a file, unlike the plain open for writing.
  EXPECT_EQ(func_8019CB74(At("missing"), kFile, 2), -12);
  EXPECT_FALSE(fs::exists(TitleData() / "missing"));
  EXPECT_EQ(func_8019CB74(At("/title"), kFile, 2), -8);
  // Access goes from 1 to 3: 1 reads, 2 writes and 3 does both.
  EXPECT_EQ(func_8019CB74(At("best.sav"), kFile, 4), -8);
  ASSERT_EQ(func_8019CB74(kPath, kFile, 2), 0);
  EXPECT_EQ(Write(kFile, "new"), 3);
  // The plain close refuses a file that was opened safely. The record stays open and the old
  // contents stay in place until the safe close.
  EXPECT_EQ(func_8019CA80(kFile), -8);
  EXPECT_EQ(ReadFile(TitleData() / "best.sav"), "old");
  EXPECT_EQ(func_8019CF28(kFile), 0);
  // A second safe close succeeds, while a second plain close gives -8.
  EXPECT_EQ(func_8019CF28(kFile), 0);  // nothing more to do
  EXPECT_EQ(ReadFile(TitleData() / "best.sav"), "new");

  // What a crash left is thrown away, but for the only data of the system save.
  WriteFile(TitleData() / "best.sav.nandsafe.tmp", "half");
  EXPECT_EQ(func_8019CB74(kPath, kFile, 3), 0);
  EXPECT_EQ(func_8019CF28(kFile), 0);
  EXPECT_EQ(ReadFile(TitleData() / "best.sav"), "new");
  // Eight zero bytes count as blank, so the file beside it holds the only data. Any open, safe or
  // plain, is refused with -64, because opening would throw that data away.
  WriteFile(TitleData() / "drifsave.dat", std::string(8, '\0'));
  WriteFile(TitleData() / "drifsave.dat.nandsafe.tmp", "data");
  for (const u32 access : {1, 2, 3}) {
    EXPECT_EQ(func_8019CB74(At("drifsave.dat"), kFile, access), -64) << access;
    EXPECT_EQ(func_8019C800(kPath, kFile, access), -64) << access;
  }
  EXPECT_EQ(ReadFile(TitleData() / "drifsave.dat.nandsafe.tmp"), "data");
  fs::remove(TitleData() / "drifsave.dat.nandsafe.tmp");
  // Without the data beside it the blank file counts as missing for reading, but it can be opened
  // for writing.
  EXPECT_EQ(func_8019C800(kPath, kFile, 1), -12);  // blank
  EXPECT_EQ(func_8019C800(kPath, kFile, 2), 0);
  EXPECT_EQ(func_8019CA80(kFile), 0);
}

TEST_F(DrifmoorFiles, AFullDiscLeavesTheOldSave) {
  WriteFile(TitleData() / "best.sav", "old");
  ASSERT_EQ(func_8019C800(At("best.sav"), kFile, 2), 0);
  // Writing past the size limit raises this signal, which ends the process by default. Ignored, it
  // leaves an ordinary write error.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Six bytes are allowed and "too much" has eight, so the write can't be completed.
  const rlimit full{6, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  const s32 written = Write(kFile, "too much");
  // The limit holds for the whole process, so it is lifted before the checks, which may write
  // output themselves.
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_EQ(written, -64);
  // The failed write is remembered: the close reports it too, drops the unfinished copy and leaves
  // the old save.
  EXPECT_EQ(func_8019CA80(kFile), -64);
  EXPECT_EQ(ReadFile(TitleData() / "best.sav"), "old");
  EXPECT_FALSE(fs::exists(TitleData() / "best.sav.nandsafe.tmp"));
}

TEST_F(DrifmoorFiles, NamesHaveTheLibrarysCodes) {
  WriteFile(TitleData() / "file", "x");
  WriteFile(TitleData() / "folder/inside", "x");
  // As long as this text is, it has no closing zero and so never becomes a valid path.
  std::string endless(0x800, 'a');
  PutText(kBytes, endless);
  // The calls run in the order of the rows while the table is built, and later rows need the
  // earlier ones: "create again" needs "create", and the reads need the open. The last two moves
  // bring the file to a/c/folder/file. An unknown seek origin isn't an error, and a read is
  // refused if just its end lies outside of memory.
  const struct {
    const char* what;
    s32 is, expected;
  } cases[] = {
      {"create", func_8019B43C(At("a/b/new")), 0},
      {"create again", func_8019B43C(At("a/b/new")), -6},
      {"create below a file", func_8019B43C(At("file/new")), -64},
      {"folder", func_8019BBE0(At("a/c/d")), 0},
      {"folder again", func_8019BBE0(At("a/c/d")), 0},
      {"folder over a file", func_8019BBE0(At("file")), -6},
      {"status", func_8019C380(At("file"), kAnswer), 0},
      {"status of nothing", func_8019C380(At("missing"), kAnswer), -12},
      {"status to nowhere", func_8019C380(At("file"), 0), -8},
      {"type of a file", func_8019E770(At("file"), kAnswer) + Memory::Read8(kAnswer), 1},
      {"type of a folder", func_8019E770(At("folder"), kAnswer) + Memory::Read8(kAnswer), 2},
      {"delete a full folder", func_8019B59C(At("folder")), -64},
      {"delete", func_8019B59C(At("a/b/new")), 0},
      {"delete again", func_8019B59C(At("a/b/new")), -12},
      {"no path", func_8019B59C(0), -8},
      {"path outside of memory", func_8019B59C(kNoMemory), -8},
      {"path without end", func_8019B59C(kBytes), -8},
      {"open nothing", func_8019C800(At("missing"), kFile, 1), -12},
      {"open a folder", func_8019C800(At("folder"), kFile, 2), -12},
      {"open without a record", func_8019C800(At("file"), 0, 1), -8},
      {"open", func_8019C800(At("file"), kFile, 1), 0},
      {"seek before the start", func_8019B964(kFile, -1, 0), -64},
      {"seek from an unknown origin", func_8019B964(kFile, 1, 7), 1},
      {"read outside of memory", func_8019B7A4(kFile, kNoMemory, 1), -8},
      {"read past the end of memory", func_8019B7A4(kFile, 0x817FFFF0, 0x400000), -8},
      {"close", func_8019CA80(kFile), 0},
      {"read a closed file", func_8019B7A4(kFile, kBytes, 1), -8},
      {"room", func_8019EAD0(16384, 4, kAnswer), 0},
      {"room without an answer", func_8019EAD0(16384, 4, kNoMemory), -8},
      {"move into a file", func_8019BEE8(At("folder/inside"), In("file")), -12},
      {"move nothing", func_8019BEE8(At("missing"), In("folder")), -12},
      {"move the root", func_8019BEE8(At("/"), In("folder")), -8},
      {"move", func_8019BEE8(At("file"), In("folder")), 0},
      {"move a folder", func_8019BEE8(At("folder"), In("a/c")), 0},
      {"contents", func_8015BC80(), -106},
      {"reading contents", func_8015BCF8(), -101},
  };
  // The calls are over by now, so a wrong result here may come from an earlier row.
  for (const auto& row : cases) EXPECT_EQ(row.is, row.expected) << row.what;
  EXPECT_EQ(ReadFile(TitleData() / "a/c/folder/file"), "x");
  WriteFile(TitleData() / "file", "second");
  // A move doesn't replace a file of the same name: -6, and both files stay as they were.
  EXPECT_EQ(func_8019BEE8(At("file"), In("a/c/folder")), -6);
  EXPECT_EQ(ReadFile(TitleData() / "a/c/folder/file"), "x");
}

TEST_F(DrifmoorFiles, CallbacksHearTheResultLater) {
  // The list is global and may still hold results of another test.
  g_heard.clear();
  WriteFile(TitleData() / "file", "0123456789");
  // The last number comes back in r4 and ties each result to its call. Calls that are accepted
  // return 0 now and give the callback their result later, here 8 bytes for the read.
  EXPECT_EQ(func_8019C918(At("file"), kFile, 1, 0x80402000, 1), 0);
  EXPECT_EQ(func_8019B80C(kFile, kBytes, 8, 0x80402000, 2), 0);
  // A call that fails at once returns its code and sends the same code to the callback.
  EXPECT_EQ(func_8019BA04(kFile, -1, 0, 0x80402000, 3), -64);
  EXPECT_EQ(func_8019CAEC(kFile, 0, 4), 0);  // without a callback
  EXPECT_EQ(func_8019D104(At("missing"), kFile, 2, kBytes, 64, 0x80402000, 5), -12);

  // The same from the system libraries below.
  EXPECT_EQ(Call(func_801937E0, {At("/dev/fs"), 0, 0x80402000, 6}), 0u);
  EXPECT_EQ(Call(func_801944FC, {1, 99, 0, 0, 0, 0x80402000, 7}), 0u);
  EXPECT_EQ(Call(func_80194158, {0x7FFF, 1, 0, 0, 0, 0, 0x80402000, 8}), 0u);
  EXPECT_EQ(Call(func_80193B80, {77, kBytes, 1, 0x80402000, 9}), 0u);
  // No callback may run within the calls themselves. They wait until the pending ones are
  // processed, and then run in the order of the calls.
  EXPECT_TRUE(g_heard.empty());
  EXPECT_TRUE(NandProcessPendingCallbacks(&registers_, 1));
  const std::vector<std::pair<s32, u32>> expected = {{0, 1}, {8, 2},    {-64, 3}, {-12, 5},
                                                     {1, 6}, {-101, 7}, {0, 8},   {-101, 9}};
  EXPECT_EQ(g_heard, expected);
}

TEST_F(DrifmoorFiles, TheLibraryTakesItsHeapFromTheArena) {
  static std::vector<u32> calls;
  const GuestFunction makeHeap(0x801949B8, "make_heap", [](CpuContext* context) {
    calls.insert(calls.end(), {context->gpr[3], context->gpr[4]});
    context->gpr[3] = 7;
  });
  const GuestFunction setArena(0x80193040, "set_arena",
                               [](CpuContext* context) { calls.push_back(context->gpr[3]); });
  const u32 data = registers_.gpr[13];
  // The arena starts one byte behind a 32-byte boundary, which forces the library to round up.
  Memory::Write32(data - 25620, 0x80500001);
  Memory::Write32(data - 25616, 0x80510000);
  registers_.lr = 0x1234;
  // The second call changes nothing: the calls are recorded once.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Call(func_80169BCC, {5, 6}), 0u);
  // The start 0x80500001 is rounded up to 0x80500020. The heap takes 5440 bytes, 0x1540, and the
  // arena then begins at 0x80501560.
  EXPECT_EQ(calls, (std::vector<u32>{0x80500020, 5440, 0x80501560}));
  EXPECT_EQ(Memory::Read32(data - 25724), 7u);
  // The library calls other guest functions on its way, and the caller's return address has to
  // survive them.
  EXPECT_EQ(registers_.lr, 0x1234u);
  EXPECT_EQ(Text(data - 29400, 8), std::string("/dev/fs\0", 8));
}

TEST_F(DrifmoorFiles, TheTitleIsKnownByItsGameCode) {
  EXPECT_EQ(func_8016799C(kAnswer), 0);
  // The high word is 0x00010004 and the low word the letters QX7N.
  EXPECT_EQ(Memory::Read64(kAnswer), 0x000100045158374Eu);
  EXPECT_EQ(func_80167904(0x00010004, 0x5158374E, kAnswer), 0);
  // The folder's name uses small hex digits, and the closing zero is the thirtieth byte.
  EXPECT_EQ(Text(kAnswer, 30), std::string("/title/00010004/5158374e/data\0", 30));
  testing::internal::CaptureStderr();
  // Two rounds, but each message appears once. The codes are returned both times.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(func_8016799C(0), -1017);
    EXPECT_EQ(func_80167904(1, 1, 0), -1017);
    EXPECT_EQ(func_80167904(1, 1, kAnswer + 4), -1017);
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[hle] ESP_GetTitleId: null output pointer, returning error\n"
            "[hle] ESP_GetDataDir: null output pointer, returning error\n"
            "[hle] ESP_GetDataDir: output pointer is not 32-byte aligned, returning error\n");
}

// ---- Ended in the middle

const std::string kOld(100'000, 'a'), kNew(100'000, 'b');

TEST_F(DrifmoorFiles, AKillAmidASafeWriteLeavesTheOldOrTheNewFile) {
  const fs::path save = TitleData() / "best.sav";
  // Path and data are placed before the runs, so the part that gets killed consists of the three
  // file calls alone.
  At("best.sav");
  PutText(kBytes, kNew);
  bool sawOld = false, sawNew = false;
  // The first function puts the old file back, the second is the one killed at a system call, and
  // the third looks at what is left. A negative count means that processes can't be watched here.
  const int kills =
      KillAtEachSystemCall([&] { WriteFile(save, kOld); },
                           [] {
                             func_8019CB74(kPath, kFile, 2);
                             func_8019B884(kFile, kBytes, static_cast<u32>(kNew.size()));
                             func_8019CF28(kFile);
                           },
                           [&](int moment) {
                             const std::string left = ReadFile(save);
                             sawOld |= left == kOld;
                             sawNew |= left == kNew;
                             EXPECT_TRUE(left == kOld || left == kNew) << "killed at " << moment;
                           });
  if (kills < 0) GTEST_SKIP() << "this system doesn't let a process watch another";
  // Guards against a sweep that stops too early and so proves little.
  EXPECT_GT(kills, 20);
  // Both contents must turn up, or the kills didn't reach both sides of the moment of replacement.
  EXPECT_TRUE(sawOld && sawNew);
}

TEST_F(DrifmoorFiles, AKillAmidAMoveLeavesOneWholeFile) {
  const TemporaryFolder elsewhere("/dev/shm");
  struct stat here, there;
  stat(TitleData().c_str(), &here);
  stat(elsewhere.Path().c_str(), &there);
  // A rename can't cross file systems, so the second round needs a real copy. On one file system
  // it would test nothing new.
  ASSERT_NE(here.st_dev, there.st_dev);
  fs::create_directory(TitleData() / "here");
  fs::create_directory_symlink(elsewhere.Path(), TitleData() / "there");

  for (const char* folder : {"here", "there"}) {
    SCOPED_TRACE(folder);
    const fs::path from = TitleData() / "best.sav", to = TitleData() / folder / "best.sav";
    At("best.sav");
    In(folder);
    const int kills = KillAtEachSystemCall(
        [&] {
          // A run killed late leaves the file at its target, which would make the next move fail.
          fs::remove(to);
          WriteFile(from, kOld);
        },
        [] { func_8019BEE8(kPath, kFolder); },
        [&](int moment) {
          const bool old = fs::exists(from), moved = fs::exists(to);
          // Old and new may exist together, between copying and removing, but never neither of
          // them. Each one that exists must be complete.
          EXPECT_TRUE(old || moved) << "killed at " << moment;
          EXPECT_TRUE(!old || ReadFile(from) == kOld) << "killed at " << moment;
          EXPECT_TRUE(!moved || ReadFile(to) == kOld) << "killed at " << moment;
        });
    if (kills < 0) GTEST_SKIP() << "this system doesn't let a process watch another";
    EXPECT_GT(kills, 5);
    EXPECT_TRUE(fs::exists(to) && !fs::exists(from));
    const fs::directory_iterator left(to.parent_path());
    // Just the moved file may be in the folder, so copies left by killed runs have to be cleared
    // away by later ones.
    EXPECT_EQ(std::distance(begin(left), end(left)), 1) << "unfinished copies of killed runs";
  }
}

TEST_F(DrifmoorFiles, AFolderMovesToAnotherFileSystem) {
  const TemporaryFolder elsewhere("/dev/shm");
  // The game sees an ordinary folder, while the link leads to the other file system, so the tree
  // has to be copied and then removed.
  fs::create_directory_symlink(elsewhere.Path(), TitleData() / "there");
  WriteFile(TitleData() / "saves/deep/one", "1");
  WriteFile(TitleData() / "saves/two", "2");
  EXPECT_EQ(func_8019BEE8(At("saves"), In("there")), 0);
  EXPECT_FALSE(fs::exists(TitleData() / "saves"));
  EXPECT_EQ(ReadFile(elsewhere / "saves/deep/one"), "1");
  const fs::directory_iterator left(elsewhere.Path());
  EXPECT_EQ(std::distance(begin(left), end(left)), 1);  // and no temporary folder
}

}  // namespace
