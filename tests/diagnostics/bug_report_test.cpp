// Reports as a tester sends them, opened with the usual unzip.
#include "diagnostics/bug_report.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include <cstdlib>
#include <thread>

#include "config/config_places.h"
#include "config/user_config.h"
#include "diagnostics/fatal_report.h"
#include "tests/support/program_run.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr const char* kCommonKey = "SIXTEEN KEYBYTES";
constexpr const char* kConsoleKeys = "the console's private key";

// A player's folders, as one run leaves them.
class BugReports : public testing::Test {
 protected:
  // The environment has to be set before the first question for a directory, so that all folders
  // below land in the temporary home. The tests share that home, and reports from one are still
  // there for the next.
  static void SetUpTestSuite() {
    home_ = new TemporaryFolder;
    setenv("XDG_DATA_HOME", home_->Path().c_str(), 1);
    unsetenv("DBUS_SESSION_BUS_ADDRESS");
    setenv("PATH", "/usr/bin:/bin", 1);
    const fs::path data = RuntimeConfigFile::ApplicationDataDirectory();
    // The worst places for keys: among what a report takes.
    WriteFile(data / "Config.toml", "[paths]\ncommon_key = \"save/key.bin\"\n");
    // The configuration names this file as the common key, and it lies in the save folder that the
    // report copies. So it must be left out although it sits among the saves.
    WriteFile(data / "save/key.bin", kCommonKey);
    WriteFile(data / "save/save.bin", "where the player was");
    // An empty save is left out as well, which is why system.txt counts one save file.
    WriteFile(data / "save/empty.bin", "");
    WriteFile(data / "console_keys.bin", kConsoleKeys);
    const fs::path logs = RuntimeCrash::RunLogDirectory();
    // 20,014 bytes, a size that the limits in SayWhenTheyAreNotWhole are chosen around.
    WriteFile(logs / "console.log", std::string(20'000, 'x') + "the last words");
    WriteFile(logs / "crash_1.txt", "a crash");
    WriteFile(logs / "crash_1.bin", "no text");
    // A link with the name of a crash report leads to the keys. Following it would carry them into
    // the archive under a harmless name.
    fs::create_symlink(data / "console_keys.bin", logs / "crash_2.txt");
  }
  static void TearDownTestSuite() { delete home_; }

  static std::string Report(void (*captureFrame)(const char*)) {
    BugReport::Create("F12", {.version = "0.1.2",
                              .author = "us",
                              .display = "1280x1024",
                              .saveFolder = RuntimeConfigFile::ApplicationDataDirectory() / "save",
                              .captureFrame = captureFrame});
    // A second request right after the first must not replace it: system.txt is later expected to
    // name F12 as the trigger.
    BugReport::Create("ignored", {});
    while (BugReport::Status() == "Writing report...") std::this_thread::sleep_for(10ms);
    std::this_thread::sleep_for(1100ms);  // the next one has another name
    return BugReport::Status();
  }

  static TemporaryFolder* home_;
};
TemporaryFolder* BugReports::home_ = nullptr;

// Two pixels, red over green, as the renderer writes them.
void WriteSmallPicture(const char* path) {
  // A BMP header takes 54 bytes. One 24-bit pixel is 3 bytes, padded to 4 in each row, so two rows
  // need 8 more.
  std::string file(54 + 8, '\0');
  file[0] = 'B', file[1] = 'M', file[10] = 54, file[14] = 40, file[18] = 1, file[22] = 2;
  file[26] = 1, file[28] = 24;
  // Rows run from the bottom up and colours in the order blue, green, red. The first row is thus
  // the green pixel at the bottom and the second the red one above it.
  file[54 + 1] = '\xFF', file[58 + 2] = '\xFF';
  WriteFile(path, file);
}

std::string Unzip(std::vector<std::string> arguments) {
  const ProgramRun run = RunToEnd({.program = "/usr/bin/unzip", .arguments = std::move(arguments)});
  EXPECT_EQ(run.exitCode, 0) << run.output;
  return run.output;
}

TEST_F(BugReports, HoldAllThatHelpsAndNoKeys) {
  const std::string status = Report(WriteSmallPicture);
  constexpr std::string_view kSaved = "Report saved: ";
  ASSERT_TRUE(status.starts_with(kSaved)) << status;
  const std::string archive = status.substr(kSaved.size());
  Unzip({"-t", archive});
  const TemporaryFolder opened;
  Unzip({"-q", archive, "-d", opened.Path()});
  const std::string name = fs::path(archive).stem();
  std::string found;
  for (const char* file : {"screenshot.png", "console.log", "crash_1.txt", "Config.toml",
                           "save/save.bin", "system.txt", "HOW_TO_REPORT.txt"}) {
    // Collects the names in a fixed order, so a single comparison shows which file is absent or
    // empty.
    if (!ReadFile(opened / name / file).empty()) found += std::string(file) + " ";
  }
  EXPECT_EQ(found,
            "screenshot.png console.log crash_1.txt Config.toml save/save.bin system.txt "
            "HOW_TO_REPORT.txt ");
  size_t files = 0;
  for (const auto& entry : fs::recursive_directory_iterator(opened.Path())) {
    if (!entry.is_regular_file()) continue;
    ++files;
    const std::string contents = ReadFile(entry.path());
    EXPECT_EQ(contents.find(kCommonKey), std::string::npos) << entry.path();
    EXPECT_EQ(contents.find(kConsoleKeys), std::string::npos) << entry.path();
  }
  // The exact count proves that nothing else came along, such as the binary crash file, the link
  // or the empty save.
  EXPECT_EQ(files, 7u);
  const std::string system = ReadFile(opened / name / "system.txt");
  EXPECT_NE(system.find("report trigger: F12\r\n"), std::string::npos) << system;
  EXPECT_NE(
      system.find("screenshot: yes, transcript: yes, crash files: 1, config: yes, save files: "
                  "1\r\n"),
      std::string::npos)
      << system;
}

TEST_F(BugReports, SayWhenTheyAreNotWhole) {
  // A size that no file may exceed stands for a full disc.
  signal(SIGXFSZ, SIG_IGN);
  const auto reportWith = [](rlim_t largestFile) {
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit before = limit;
    // Only the soft limit is lowered, so the process may raise it again afterwards.
    limit.rlim_cur = largestFile;
    setrlimit(RLIMIT_FSIZE, &limit);
    const std::string status = Report(WriteSmallPicture);
    setrlimit(RLIMIT_FSIZE, &before);
    return status;
  };
  // 10,000 bytes are too few for the transcript alone, so not even the folder gets finished.
  EXPECT_TRUE(reportWith(10'000).starts_with("Could not create ")) << BugReport::Status();
  // 20,500 bytes let each file through, but the archive that holds them all grows past the limit.
  EXPECT_TRUE(reportWith(20'500).starts_with("Report folder written, zip failed: "))
      << BugReport::Status();
  size_t archives = 0;
  // Depends on the test before this one, which left the one complete archive in the shared home. A
  // partial archive from a failed attempt would raise the count.
  for (const auto& entry : fs::directory_iterator(BugReport::Directory())) {
    archives += !entry.is_directory();
  }
  EXPECT_EQ(archives, 1u) << "only that of the whole report";
}

TEST_F(BugReports, DoWithoutAPicture) {
  // The callback returns without writing a picture, and the report must still be saved as an
  // archive.
  const std::string status = Report([](const char*) {});
  const std::string archive = status.substr(status.find(": ") + 2);
  const std::string files = Unzip({"-l", archive});
  EXPECT_EQ(files.find("screenshot"), std::string::npos) << files;
}

}  // namespace
