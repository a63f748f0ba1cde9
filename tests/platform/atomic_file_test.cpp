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
  ASSERT_FALSE(platform::ReplaceFile(file, old));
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
