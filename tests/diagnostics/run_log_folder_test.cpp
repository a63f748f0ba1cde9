/*
 * Ages folders artificially to see which ones pruning removes, and looks up the setup version in
 * fingerprint texts, whole and broken. Both tests are tables of cases that don't depend on each
 * other.
 */
#include "diagnostics/run_log_folder.h"

#include <gtest/gtest.h>

#include "diagnostics/build_version.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

TEST(RunLogFolder, OldRunsGoAndThePlayersFilesStay) {
  const TemporaryFolder logs;
  const fs::file_time_type now = fs::file_time_type::clock::now();
  struct Case {
    const char* name;
    std::chrono::seconds age;
    bool stays;
  };
  // Four days are 345,600 seconds: that age still stays, one second more goes. The folders
  // captures and profiles stay at any age tried.
  const Case cases[] = {{"fresh", 0s, true},
                        {"four_days", 345'600s, true},
                        {"older", 345'601s, false},
                        {"captures", 1'000'000s, true},
                        {"profiles", 1'000'000s, true}};
  for (const Case& row : cases) {
    WriteFile(logs / row.name / "inside.txt", "x");
    // Comes after WriteFile, because creating a file inside renews the folder's own time.
    fs::last_write_time(logs / row.name, now - row.age);
  }
  PruneOldRunLogs(logs.Path(), now);
  for (const Case& row : cases) EXPECT_EQ(fs::exists(logs / row.name), row.stays) << row.name;
}

struct VersionCase {
  const char* text;
  const char* version;
};

TEST(BuildVersion, IsFoundInTheFingerprint) {
  // A value without its closing quote, or a key without a value, gives an empty version rather
  // than a part of one.
  const VersionCase cases[] = {
      {R"({"a": 1, "SetupVersion": "1.2.3", "b": ""})", "1.2.3"},
      {R"({"SetupVersion" :"2"})", "2"},
      {R"({"SetupVersion": "1.2.3)", ""},
      {R"({"SetupVersion")", ""},
      {"", ""},
  };
  for (const VersionCase& row : cases)
    EXPECT_EQ(FindSetupVersion(row.text), row.version) << row.text;
}

}  // namespace
