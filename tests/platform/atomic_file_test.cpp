/*
 * Checks that files are replaced whole or not at all, and created only where none exists. One test
 * kills writers at changing moments and then looks at the file and at what was left beside it. The
 * other goes through creation twice, with and without the file system's help, by way of
 * g_simpleFileSystem. That switch steers the two system calls below, which the test program
 * defines itself in place of the C library's.
 */
#include "platform/atomic_file.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <stdio.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "tests/support/temporary_folder.h"

// The file system is one like exFAT: it knows neither hard links nor renaming without replacing.
static bool g_simpleFileSystem = false;

extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
                         unsigned flags) noexcept {
  // Without flags this is a plain rename, which even the simple file system can do.
  if (!g_simpleFileSystem || flags == 0)
    return static_cast<int>(syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
  errno = EINVAL;
  return -1;
}
extern "C" int link(const char* from, const char* to) noexcept {
  if (!g_simpleFileSystem) return static_cast<int>(syscall(SYS_link, from, to));
  errno = EPERM;
  return -1;
}

namespace {

TEST(AtomicFile, AnInterruptedWriterNeverLeavesHalfAFile) {
  const TemporaryFolder folder;
  const auto file = folder / "data";
  // The two texts differ in letter and length, so a cut or mixed file equals neither.
  const std::string old(300'000, 'a');
  const std::string young(500'000, 'b');
  WriteFile(file, old);
  for (int round = 0; round < 20; ++round) {
    const pid_t writer = fork();
    if (writer == 0) {
      for (;;) {
        platform::ReplaceFile(file, young);
        platform::ReplaceFile(file, old);
      }
    }
    // From 0.5 up to 13.8 milliseconds, to hit different moments of the writing.
    usleep(static_cast<useconds_t>(500 + round * 700));
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    const std::string text = ReadFile(file);
    EXPECT_TRUE(text == old || text == young) << "round " << round << " size " << text.size();
  }

  // Another program's files, and that of a writer which is still at work, are nobody's rubbish.
  const std::string others[] = {".data.99999999", "data.99999999-1", ".99999999-1x",
                                ".data." + std::to_string(getpid()) + "-999"};
  for (const std::string& name : others) WriteFile(folder / name, "x");
  WriteFile(folder / ".data.99999999-1", "x");  // no process has such a high number
  // A child writes, so that the file carrying this process's number belongs to another, living
  // writer and must stay.
  const pid_t writer = fork();
  if (writer == 0) _exit(platform::ReplaceFile(file, old) ? 1 : 0);
  waitpid(writer, nullptr, 0);
  const std::filesystem::directory_iterator left(folder.Path());
  // The file itself and the four others: the dead writer's leftover is gone, and so is what the
  // killed writers left.
  EXPECT_EQ(static_cast<size_t>(std::distance(begin(left), end(left))), 1 + std::size(others));
}

TEST(AtomicFile, KeepsPermissionsAndCreatesOnlyWhatIsFree) {
  const TemporaryFolder folder;
  const auto file = folder / "data";
  for (const bool simple : {true, false}) {
    g_simpleFileSystem = simple;
    std::filesystem::remove(file);
    EXPECT_FALSE(platform::CreateFileExclusively(file, "first")) << simple;
    EXPECT_EQ(platform::CreateFileExclusively(file, "second"), std::errc::file_exists) << simple;
    EXPECT_EQ(ReadFile(file), "first") << simple;
  }
  std::filesystem::permissions(file, std::filesystem::perms(0640));
  EXPECT_FALSE(platform::ReplaceFile(file, "third"));
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0640));
  EXPECT_EQ(ReadFile(file), "third");

  std::string contents = "x";
  EXPECT_EQ(platform::ReadWholeFile(folder / "none", contents),
            std::errc::no_such_file_or_directory);
  EXPECT_EQ(platform::ReadWholeFile(folder.Path(), contents), std::errc::is_a_directory);
  // A failed read empties the string instead of leaving the old "x".
  EXPECT_EQ(contents, "");
}

}  // namespace
