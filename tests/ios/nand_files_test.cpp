// The console's flash file system as the game uses it: saves, folders, and what stands in their
// way.
#include "ios/nand_files.h"

#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <functional>
#include <set>
#include <thread>

#include "diagnostics/player_messages.h"
#include "ios/face_library.h"
#include "ios/nand_paths.h"
#include "small_console.h"
#include "tests/support/killed_process.h"
#include "tests/support/temporary_folder.h"

// The disc takes what is written, and has no room when it must keep it.
static bool g_discFillsLate = false;

// Takes the place of the C library's fsync in the whole test program. With the flag off it goes
// straight to the system call, since calling fsync would end up here again. With the flag on
// writes still succeed and only the sync fails.
extern "C" int fsync(int file) {
  if (!g_discFillsLate) return static_cast<int>(syscall(SYS_fsync, file));
  errno = ENOSPC;
  return -1;
}

namespace {

namespace fs = std::filesystem;

class NandFiles : public SmallConsole {
 protected:
  static constexpr u32 kCreateFolder = 3, kAttributes = 6, kDelete = 7, kRename = 8, kCreate = 9,
                       kExtent = 11;

  void SetUp() override {
    SmallConsole::SetUp();
    fileSystem_ = Open("/dev/fs");
  }
  s32 Create(std::string_view path, u32 code = kCreate) {
    // The block has 76 bytes with the path at 6, for files and folders alike.
    PutText(kInput + 6, path);
    return Request(kIoctl, fileSystem_, {code, kInput, 76, 0, 0});
  }
  s32 Rename(std::string_view from, std::string_view to) {
    PutText(kInput, from);
    PutText(kInput + 64, to);
    return Request(kIoctl, fileSystem_, {kRename, kInput, 128, 0, 0});
  }
  s32 Delete(std::string_view path) {
    PutText(kInput, path);
    return Request(kIoctl, fileSystem_, {kDelete, kInput, 64, 0, 0});
  }
  s32 Write(u32 fd, std::string_view text) {
    // The text goes where the other helpers put their paths, so nothing may count on kInput from
    // one call to the next.
    PutText(kInput, text);
    return Request(kWrite, fd, {kInput, static_cast<u32>(text.size())});
  }
  u32 fileSystem_ = 0;
};

TEST_F(NandFiles, PathsStayBelowTheRoot) {
  // A path without a leading slash starts at the title's data folder, a backslash counts as a
  // slash, and .. stops at the root. The data folder is four levels deep, so the five steps up
  // would leave the root if they were simply followed.
  const struct {
    const char* console;
    fs::path host;
  } cases[] = {
      {R"(saves\slot1.bin)", TitleData() / "saves/slot1.bin"},
      {"/a/./b//c/../d", NandRoot() / "a/b/d"},
      {"/../x", NandRoot() / "x"},
      {"../../../../../x", NandRoot() / "x"},
      {"/", NandRoot()},
      {"", {}},
      {nullptr, {}},
  };
  // The host's path names the case, because the console's may be null and a null string can't be
  // printed.
  for (const auto& c : cases) EXPECT_EQ(TranslateNandPath(c.console), c.host) << c.host;
}

TEST_F(NandFiles, ASaveIsWrittenBesideTheOldOneAndTakesItsPlace) {
  WriteFile(TitleData() / "best.sav", "old");
  EXPECT_EQ(Create("best.tmp"), 0);
  const u32 fd = Open("best.tmp", 2);
  EXPECT_EQ(Write(fd, "0123456789"), 10);
  // Four back from the end of ten bytes is 6. The read then moves the position to 8, so AB
  // replaces the 8 and the 9.
  EXPECT_EQ(Request(kSeek, fd, {static_cast<u32>(-4), 2}), 6);
  EXPECT_EQ(Request(kRead, fd, {kOutput, 2}), 2);
  EXPECT_EQ(Write(fd, "AB"), 2);  // right behind what was read
  // The answer is two words, the size and the position, and both are 10 now.
  EXPECT_EQ(Request(kIoctl, fd, {kExtent, 0, 0, kOutput, 8}), 0);
  EXPECT_EQ(Memory::Read64(kOutput), 0x0000000A0000000Au);
  // Before the file is closed: all of it is out of the process already.
  EXPECT_EQ(ReadFile(TitleData() / "best.tmp"), "01234567AB");
  EXPECT_EQ(Request(kClose, fd, {}), 0);
  EXPECT_EQ(ReadFile(TitleData() / "best.sav"), "old");
  EXPECT_EQ(Rename("best.tmp", "best.sav"), 0);

  const u32 saved = Open("/title/00010000/5158374e/data/best.sav");
  // 7 is no known origin and counts as the start. From 8 on, two bytes are left of the 100 asked
  // for.
  EXPECT_EQ(Request(kSeek, saved, {8, 7}), 8);
  EXPECT_EQ(Request(kRead, saved, {kOutput, 100}), 2);
  EXPECT_EQ(Text(kOutput, 3), std::string("AB\0", 3));
  EXPECT_EQ(Request(kRead, saved, {kOutput, 0}), 0);
  EXPECT_EQ(Request(kClose, saved, {}), 0);
  EXPECT_FALSE(fs::exists(TitleData() / "best.tmp"));
}

// Saves again and again, each time with another letter, until somebody ends the process.
TEST_F(NandFiles, AKillAmidASaveLeavesAWholeOne) {
  constexpr u32 kLength = 0x10000;
  const fs::path save = TitleData() / "best.sav";
  WriteFile(save, std::string(kLength, 'a'));
  for (int round = 0; round < 20; ++round) {
    // The child has its own copy of the guest's memory and its own descriptors, so the parent can
    // go on after the kill.
    const pid_t game = fork();
    if (game == 0) {
      // Has no end, so the child can't fall out of the test into the rest of the program.
      for (char letter = 'a';; letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1)) {
        Create("best.tmp");
        const u32 fd = Open("best.tmp", 2);
        std::memset(Memory::GetPointer(kOutput, kLength), letter, kLength);
        Request(kWrite, fd, {kOutput, kLength});
        Request(kClose, fd, {});
        Rename("best.tmp", "best.sav");
      }
    }
    // From 3000 to 3000 + 19 * 777 = 17763 microseconds, so that the kills fall at different
    // points of a save.
    usleep(static_cast<useconds_t>(3000 + round * 777));
    kill(game, SIGKILL);
    waitpid(game, nullptr, 0);
    const std::string left = ReadFile(save);
    // Whole means the full length in a single letter, whichever it is. An empty file fails too,
    // since left[0] is then a zero character.
    ASSERT_EQ(left, std::string(kLength, left[0])) << round;
  }
}

// A game that creates its save over the old one, through several runs.
class SavesCreatedOver : public NandFiles {
 protected:
  using Run = std::function<void()>;

  void Save(std::string_view text) {
    Create("best.sav");
    const u32 fd = Open("best.sav", 2);
    Write(fd, text);
    Request(kClose, fd, {});
  }
  [[noreturn]] void DieAmidSave() {
    Create("best.sav");
    // The descriptor isn't closed, and _exit skips destructors and exit handlers, as in a crash
    // after three bytes.
    Write(Open("best.sav", 2), "mon");
    _exit(0);
  }
  // There is room for the old save's copy, and for as much of the new one.
  void SaveOnFullDisc() {
    // A write beyond the limit raises this signal, which would end the process. When it is
    // ignored, the write fails with EFBIG instead.
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered, so that it can be raised again below. It holds for each file
    // by itself: 14 bytes, the length of the old save.
    const rlimit full{kMonths.size(), before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    Save("more than the disc has room for");
    setrlimit(RLIMIT_FSIZE, &before);
  }
  void ReadSave() { Request(kClose, Open("best.sav", 1), {}); }
  // Saves twice, as it is the second save that could push out an older backup.
  void BeginAnew() {
    Save("a new life");
    Save("its second save");
  }

  // What each file beside the backups' own marks holds.
  std::multiset<std::string> Kept() const {
    // A multiset, so that a copy kept twice doesn't pass for one.
    std::multiset<std::string> kept;
    for (const auto& entry : fs::recursive_directory_iterator(DataHome() / "NAND backup")) {
      if (entry.is_regular_file() && entry.path().extension() != ".unfinished")
        kept.insert(ReadFile(entry.path()));
    }
    return kept;
  }
  void StartWithMonthsOfWork() {
    // Each case starts without the backups of the one before. The old save is written straight to
    // the host's folder and not through the device.
    fs::remove_all(DataHome() / "NAND backup");
    WriteFile(TitleData() / "best.sav", kMonths);
  }

  static inline const std::string kMonths = "months of work";
};

TEST_F(SavesCreatedOver, NoSecondSaveReplacesTheLastWholeOne) {
  // Here kept lists what the backups hold at the end, not the save itself. After two sound saves
  // only the one before the last is kept. Once a save has broken off or failed, though, the months
  // of work have to outlive the sound saves that follow, as the backup may be their only whole
  // copy.
  const struct {
    const char* what;
    std::vector<Run> runs;
    std::multiset<std::string> kept;
  } cases[] = {
      {"sound saves keep the one before", {[&] { BeginAnew(); }}, {"a new life"}},
      {"created twice before it is written",
       {[&] { Create("best.sav"), Save("more work"); }},
       {kMonths}},
      {"a crash, and the next run begins anew",
       {[&] { DieAmidSave(); }, [&] { ReadSave(), BeginAnew(); }},
       {kMonths, "a new life"}},
      {"the same without a look at the old save",
       {[&] { DieAmidSave(); }, [&] { BeginAnew(); }},
       {kMonths, "a new life"}},
      {"the damaged save is deleted first",
       {[&] { DieAmidSave(); }, [&] { Delete("best.sav"), BeginAnew(); }},
       {kMonths, "a new life"}},
      {"the new save comes under another name",
       {[&] { DieAmidSave(); },
        [&] { Create("best.tmp"), Rename("best.tmp", "best.sav"), BeginAnew(); }},
       {kMonths, "a new life"}},
      {"three crashes", {3, [&] { DieAmidSave(); }}, {kMonths}},
      {"a full disc, three times",
       {[&] {
         // All three in one process, unlike the crashes, so that what a run remembers of its own
         // files is tested as well.
         for (int i = 0; i < 3; ++i) SaveOnFullDisc();
       }},
       {kMonths}},
      {"a full disc, and the same run begins anew",
       {[&] { SaveOnFullDisc(), SaveOnFullDisc(), ReadSave(), BeginAnew(); }},
       {kMonths, "a new life"}},
  };
  for (const auto& c : cases) {
    StartWithMonthsOfWork();
    for (const Run& run : c.runs) {
      // Each run is a process of its own, so only the files pass from one to the next and nothing
      // that a run has in memory. _exit keeps the child from going on with the other tests.
      const pid_t game = fork();
      if (game == 0) {
        run();
        _exit(0);
      }
      waitpid(game, nullptr, 0);
    }
    EXPECT_EQ(Kept(), c.kept) << c.what;
  }
}

TEST_F(SavesCreatedOver, AKillAtAnyMomentLeavesAWholeSave) {
  // The first function sets up the files, the second is the one that gets killed, and the third
  // looks at what is left.
  const int kills =
      KillAtEachSystemCall([&] { StartWithMonthsOfWork(); }, [&] { Save("more work"); },
                           [&](int moment) {
                             // Either whole save in its place is enough. Otherwise the game begins
                             // anew with two saves, and the old work has to be among the backups
                             // even after those.
                             const std::string left = ReadFile(TitleData() / "best.sav");
                             if (left == kMonths || left == "more work") return;
                             BeginAnew();
                             EXPECT_TRUE(Kept().contains(kMonths)) << "killed at " << moment;
                           });
  if (kills < 0) GTEST_SKIP() << "this system doesn't let a process watch another";
  // With few kills the saving would hardly have been interrupted, and the test would pass without
  // having shown anything.
  EXPECT_GT(kills, 20);
}

TEST_F(SavesCreatedOver, ThePlayerIsToldWhereTheOldSaveIs) {
  // Each copy is told of once, and those of other tests bear the same name within the same second.
  std::this_thread::sleep_for(std::chrono::seconds(1));
  StartWithMonthsOfWork();
  Create("best.sav");
  // Takes away earlier messages, so that the next one can only come from ReadSave.
  while (TakePlayerMessage()) {
  }
  ReadSave();  // this run may still be about to write it
  EXPECT_EQ(TakePlayerMessage(), std::nullopt);

  SaveOnFullDisc();
  while (TakePlayerMessage()) {  // that saving failed
  }
  ReadSave();
  ReadSave();
  const std::string message = TakePlayerMessage().value_or("");
  EXPECT_EQ(TakePlayerMessage(), std::nullopt);
  // The title's folder is an absolute path, and appending it as it is would replace what stands
  // before it. relative_path takes the root off.
  const fs::path backups = DataHome() / "NAND backup" / TitleData().relative_path();
  const size_t copy = message.find(backups.string());
  ASSERT_NE(copy, std::string::npos) << message;
  // The path goes up to the end of its line, or of the message if no other line follows.
  EXPECT_EQ(ReadFile(message.substr(copy, message.find('\n', copy) - copy)), kMonths);
}

// A folder of the title may lie on another disc of the player's.
TEST_F(NandFiles, AKillAmidAMoveToAnotherFileSystemLeavesAWholeSave) {
  const TemporaryFolder elsewhere("/dev/shm");
  struct stat here, there;
  stat(TitleData().c_str(), &here);
  stat(elsewhere.Path().c_str(), &there);
  // A plain rename can't cross file systems, so the move needs a copy. With a single file system
  // that way isn't taken and there is nothing to test.
  if (here.st_dev == there.st_dev) GTEST_SKIP() << "there is one file system only";
  fs::create_directory_symlink(elsewhere.Path(), TitleData() / "there");
  // Different in letter and in length, so a mixed or half-copied file equals neither.
  const std::string oldSave(20'000, 'a'), newSave(30'000, 'b');
  const int kills = KillAtEachSystemCall(
      [&] {
        WriteFile(elsewhere / "best.sav", oldSave);
        WriteFile(TitleData() / "best.tmp", newSave);
      },
      [&] { Rename("best.tmp", "there/best.sav"); },
      [&](int moment) {
        const std::string left = ReadFile(elsewhere / "best.sav");
        // If the old save is still in place, the new one has to be there under its first name, or
        // it would be lost.
        EXPECT_TRUE(left == newSave || (left == oldSave && fs::exists(TitleData() / "best.tmp")))
            << "killed at " << moment;
      });
  if (kills < 0) GTEST_SKIP() << "this system doesn't let a process watch another";
  EXPECT_GT(kills, 10);
  EXPECT_EQ(ReadFile(elsewhere / "best.sav"), newSave);
  EXPECT_FALSE(fs::exists(TitleData() / "best.tmp"));
  // Counts each entry, so a temporary copy would show as a second one beside best.sav.
  const fs::directory_iterator left(elsewhere.Path());
  EXPECT_EQ(std::distance(begin(left), end(left)), 1) << "unfinished copies of killed runs";
}

TEST_F(NandFiles, FailuresHaveTheConsolesCodes) {
  WriteFile(TitleData() / "folder/file", "x");
  WriteFile(TitleData() / "file", "x");
  // The codes fall into three groups: -106 where nothing usable has the name, -114 where the
  // operation fails, and -101 where the request itself can't be accepted.
  EXPECT_EQ(Open("missing", 1), -106);
  EXPECT_EQ(Open("missing", 2), -106);
  EXPECT_EQ(Open("folder", 1), -106);
  EXPECT_EQ(Open("/dev/usb/oh1"), -106);
  EXPECT_EQ(Delete("missing"), -106);
  EXPECT_EQ(Delete("folder"), -106);
  EXPECT_EQ(Rename("missing", "other"), -114);
  EXPECT_EQ(Create("file/below", kCreateFolder), -114);
  EXPECT_EQ(Create("file/below"), -114);
  // The folder a is missing and is made on the way to b.
  EXPECT_EQ(Create("folder/a/b", kCreateFolder), 0);
  EXPECT_TRUE(fs::is_directory(TitleData() / "folder/a/b"));
  EXPECT_EQ(Request(kIoctl, fileSystem_, {kCreate, kInput, 75, 0, 0}), -101);

  const u32 fd = Open("file", 1);
  EXPECT_EQ(Request(kRead, fd, {0x70000000, 1}), -101);
  EXPECT_EQ(Request(kSeek, fd, {static_cast<u32>(-1), 0}), -114);
  EXPECT_EQ(Request(kIoctl, fd, {kExtent, 0, 0, kOutput, 7}), -101);
  EXPECT_EQ(Request(kIoctl, fd, {12, 0, 0, kOutput, 7}), 0);
  EXPECT_EQ(Request(kRead, fileSystem_, {kOutput, 1}), -101);

  PutText(kInput, "folder");
  // A mark inside the 76 bytes of the answer. With room for 75 the request still succeeds, but has
  // to leave the mark alone.
  Memory::Write32(kOutput + 72, 0xFFFFFFFF);
  EXPECT_EQ(Request(kIoctl, fileSystem_, {kAttributes, kInput, 64, kOutput, 75}), 0);
  EXPECT_EQ(Memory::Read32(kOutput + 72), 0xFFFFFFFFu);  // too short: untouched
  EXPECT_EQ(Request(kIoctl, fileSystem_, {kAttributes, kInput, 64, kOutput, 76}), 0);
  EXPECT_EQ(Memory::Read32(kOutput + 70), 0x03030203u);

  // This descriptor was opened with mode 1, which allows no writing.
  EXPECT_EQ(Write(fd, "x"), -114);
  EXPECT_EQ(Request(kClose, fd, {}), 0);
  EXPECT_EQ(TakePlayerMessage(), std::nullopt);  // all of it was the game's own doing
}

// The game must hear of it when the disc has room for a part of its save only, or for nothing; and
// the player, once.
TEST_F(NandFiles, AFullDiscIsNoSuccess) {
  EXPECT_EQ(Create("best.tmp"), 0);
  const u32 fd = Open("best.tmp", 2);
  signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // The limit lets 6 of the bytes in: the first write of four fits, the second gets two in and the
  // third none. A part has to count as a failure, or the game would take a cut save for a whole
  // one.
  const rlimit full{6, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  // The results are kept and checked once the limit is lifted, as the test's own output could run
  // into it too.
  const s32 fits = Write(fd, "save"), fitsInPart = Write(fd, "save"), fitsNot = Write(fd, "save");
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_EQ(fits, 4);
  EXPECT_EQ(fitsInPart, -114);
  EXPECT_EQ(fitsNot, -114);
  EXPECT_EQ(TakePlayerMessage(),
            "The game can't save: File too large\n" + (TitleData() / "best.tmp").string());
  EXPECT_EQ(TakePlayerMessage(), std::nullopt);
}

// A save that didn't reach the disc never takes the old one's place. Once there is room again, the
// game may write the same file anew, or put another there.
TEST_F(NandFiles, ALateRefusalKeepsTheOldSaveAndIsForgotten) {
  WriteFile(TitleData() / "best.sav", "old");
  const auto save = [&](const char* name, const char* text) {
    const u32 fd = Open(name, 2);
    // The write is taken in full even when the disc refuses later. The refusal shows only in what
    // the close returns.
    EXPECT_EQ(Write(fd, text), 3);
    return Request(kClose, fd, {});
  };
  // Two ways to be rid of the refusal: writing the same name again, or renaming another file to
  // it. In both the name stands for new contents, which the old failure must not hold back.
  const std::function<void()> mends[] = {
      [&] { EXPECT_EQ(save("best.tmp", "new"), 0); },
      [&] {
        EXPECT_EQ(Create("other"), 0);
        EXPECT_EQ(save("other", "new"), 0);
        EXPECT_EQ(Rename("other", "best.tmp"), 0);
      },
  };
  for (const auto& mend : mends) {
    WriteFile(TitleData() / "best.sav", "old");
    EXPECT_EQ(Create("best.tmp"), 0);
    g_discFillsLate = true;
    EXPECT_EQ(save("best.tmp", "bad"), -114);
    // The disc works again before the rename, so the rename is refused for the failed close alone.
    g_discFillsLate = false;
    EXPECT_EQ(Rename("best.tmp", "best.sav"), -114);
    EXPECT_EQ(ReadFile(TitleData() / "best.sav"), "old");
    mend();
    EXPECT_EQ(Rename("best.tmp", "best.sav"), 0);
    EXPECT_EQ(ReadFile(TitleData() / "best.sav"), "new");
  }
  // Takes away the messages that these refusals caused, as other tests expect none.
  while (TakePlayerMessage()) {
  }
}

TEST_F(NandFiles, FoldersAreListedAndMeasured) {
  // A name field has 13 bytes with its closing zero. twelve_bytes just fits and thirteenbytes
  // doesn't, so three of the four names are listed.
  WriteFile(TitleData() / "b", "x");
  WriteFile(TitleData() / "A", std::string(16385, 'x'));
  WriteFile(TitleData() / "thirteenbytes/inside", "x");
  WriteFile(TitleData() / "twelve_bytes", "");
  PutText(kInput, "/title/00010000/5158374e/data");
  constexpr u32 kCount = kOutput + 0x100, kMost = kOutput + 0x110;
  const auto list = [&](u32 most, u32 length) {
    Memory::Write32(kMost, most);
    return Request(kIoctlv, fileSystem_,
                   {4, 2, 2, Vectors({{kInput, 64}, {kMost, 4}, {kOutput, length}, {kCount, 4}})});
  };
  // With one input and one output the request gives only the number of names.
  EXPECT_EQ(Request(kIoctlv, fileSystem_, {4, 1, 1, Vectors({{kInput, 64}, {kCount, 4}})}), 0);
  EXPECT_EQ(Memory::Read32(kCount), 3u);
  EXPECT_EQ(list(9, 64), 0);
  EXPECT_EQ(Memory::Read32(kCount), 3u);
  // 2 + 2 + 13 bytes, each name with its zero.
  EXPECT_EQ(Text(kOutput, 17), std::string("A\0b\0twelve_bytes\0", 17));
  EXPECT_EQ(list(2, 64), 0);
  EXPECT_EQ(Memory::Read32(kCount), 2u);
  EXPECT_EQ(list(9, 12), 0);  // no room for a whole name field
  EXPECT_EQ(Memory::Read32(kCount), 0u);

  const u32 usage = Vectors({{kInput, 64}, {kOutput, 4}, {kCount, 4}});
  EXPECT_EQ(Request(kIoctlv, fileSystem_, {12, 1, 2, usage}), 0);
  // Blocks of 16384 bytes: two for A with its 16385, one for b and none for the empty file. The
  // file inside thirteenbytes would make it 4.
  EXPECT_EQ(Memory::Read32(kOutput), 3u);
  EXPECT_EQ(Memory::Read32(kCount), 4u);
  // The counts together would wrap to two.
  EXPECT_EQ(Request(kIoctlv, fileSystem_, {12, 0xFFFFFFFF, 3, usage}), -101);
  // 64 letters fill the field and leave no room for a closing zero, so the path is refused before
  // anything is looked up.
  PutText(kInput, std::string(64, 'a'));
  EXPECT_EQ(Request(kIoctlv, fileSystem_, {12, 1, 2, usage}), -101);
  PutText(kInput, "missing");
  EXPECT_EQ(Request(kIoctlv, fileSystem_, {12, 1, 2, usage}), -106);
}

TEST_F(NandFiles, ADamagedSystemSaveIsNotRead) {
  const fs::path save = TitleData() / "drifsave.dat",
                 shadow = TitleData() / "drifsave.dat.nandsafe.tmp";
  // The only byte that isn't zero is the last, so a look at the first 0x2000 alone would take this
  // file for blank.
  const std::string blank(0x2000, '\0'), data = blank + "x";
  // -106 is also the answer for a missing file. Where the shadow still holds data it is -114
  // instead, so the game isn't told that there is no save.
  const struct {
    const char* what;
    const std::string* save;
    const std::string* shadow;
    s32 answer;  // 0: opens
  } cases[] = {
      {"blank", &blank, nullptr, -106},
      {"blank beside a blank shadow", &blank, &blank, -106},
      {"missing", nullptr, nullptr, -106},
      {"missing beside data", nullptr, &data, -114},
      {"blank beside data", &blank, &data, -114},
      {"good", &data, &data, 0},
  };
  for (const auto& c : cases) {
    fs::remove(save);
    fs::remove(shadow);
    if (c.save) WriteFile(save, *c.save);
    if (c.shadow) WriteFile(shadow, *c.shadow);
    const s32 answer = Open("drifsave.dat", 1);
    // A descriptor becomes 0 here, while the negative codes stay as they are.
    EXPECT_EQ(std::min(answer, 0), c.answer) << c.what;
    if (c.save) {
      // Opening for writing works even with a blank file, and changes nothing by itself.
      EXPECT_GE(Open("drifsave.dat", 2), 0) << c.what;
      EXPECT_EQ(ReadFile(save), *c.save) << c.what;
    }
  }
  // A folder under the name of the save is not the same as a missing one, so the answer isn't
  // -106.
  fs::remove(save);
  fs::create_directory(save);
  EXPECT_EQ(Open("drifsave.dat", 1), -114);
}

// ---- The face library

std::string Big(u32 value) {
  std::string bytes(4, '\0');
  StoreBigEndian(bytes.data(), value);
  return bytes;
}
std::string Node(u32 type, u32 name, u32 value, u32 size) {
  // 12 bytes: the type in the top byte, the offset of the name in the 24 bits below it, then two
  // numbers.
  return Big(type << 24 | name) + Big(value) + Big(size);
}
// A folder with two files, of which the second is the one.
std::string Archive(u32 dataOffset = 112, u32 count = 4, u32 name = 10) {
  // The header has 32 bytes and the four nodes 48, so the names begin at 80. Among them dir is at
  // 1, file at 5 and RFL_Res.dat at 10. The other file's single byte lies at 112 as well, so
  // picking the wrong node would give f instead of faces.
  std::string archive = Big(0x55AA382D) + Big(32) + std::string(24, '\0') + Node(1, 0, 0, count) +
                        Node(1, 1, 0, 4) + Node(0, 5, 112, 1) + Node(0, name, dataOffset, 5);
  archive += std::string("\0dir\0file\0RFL_Res.dat\0", 23);
  // 80 + 23 = 103, filled up to 112, where the nodes say that the data is.
  archive.resize(112);
  return archive + "faces";
}

TEST(FaceLibrary, ArchivesAreReadWithCare) {
  // In 32 bits, 0xFFFFFFFF + 5 wraps to 4 and 0x15555556 nodes of 12 bytes wrap to 8, which would
  // both look small enough. With the offset 113 the data ends at 118, one byte behind the 117 of
  // the archive.
  const struct {
    const char* what;
    std::string archive;
    std::string_view found;
  } cases[] = {
      {"sound", Archive(), "faces"},
      {"empty", "", ""},
      {"cut", Archive().substr(0, 100), ""},
      {"data behind the end", Archive(113), ""},
      {"data that wraps", Archive(0xFFFFFFFF), ""},
      {"more nodes than bytes", Archive(112, 0x15555556), ""},
      {"a name behind the end", Archive(112, 4, 0xFFFFFF), ""},
  };
  for (const auto& c : cases)
    EXPECT_EQ(FindInU8Archive(c.archive, "RFL_Res.dat"), c.found) << c.what;
}

TEST_F(NandFiles, TheFaceLibraryComesFromTheDiscFolder) {
  constexpr const char* kResource = "/shared2/menu/FaceLib/RFL_Res.dat";
  // There is no archive yet. This refusal must not stick, as the same name has to open once the
  // archive is there.
  EXPECT_EQ(Open(kResource), -106);
  WriteFile(DataHome().parent_path() / "disc/files/contents/RFLRes01.arc", Archive());
  const s32 fd = Open(kResource);
  EXPECT_EQ(Request(kRead, fd, {kOutput, 100}), 5);
  EXPECT_EQ(Text(kOutput, 5), "faces");
}

}  // namespace
