#include "platform/atomic_file.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/support/temporary_folder.h"

namespace {

TEST(AtomicFile, AnInterruptedWriterNeverLeavesHalfAFile) {
  const TemporaryFolder folder;
  const auto file = folder / "data";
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
  const pid_t writer = fork();
  if (writer == 0) _exit(platform::ReplaceFile(file, old) ? 1 : 0);
  waitpid(writer, nullptr, 0);
  const std::filesystem::directory_iterator left(folder.Path());
  EXPECT_EQ(static_cast<size_t>(std::distance(begin(left), end(left))), 1 + std::size(others));
}

TEST(AtomicFile, KeepsPermissionsAndCreatesOnlyWhatIsFree) {
  const TemporaryFolder folder;
  const auto file = folder / "data";
  EXPECT_FALSE(platform::CreateFileExclusively(file, "first"));
  EXPECT_EQ(platform::CreateFileExclusively(file, "second"), std::errc::file_exists);
  std::filesystem::permissions(file, std::filesystem::perms(0640));
  EXPECT_FALSE(platform::ReplaceFile(file, "third"));
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0640));
  EXPECT_EQ(ReadFile(file), "third");

  std::string contents = "x";
  EXPECT_EQ(platform::ReadWholeFile(folder / "none", contents),
            std::errc::no_such_file_or_directory);
  EXPECT_EQ(platform::ReadWholeFile(folder.Path(), contents), std::errc::is_a_directory);
  EXPECT_EQ(contents, "");
}

}  // namespace
