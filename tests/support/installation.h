// A built program in an installation of its own: with the sample game's disc, without any settings
// or saves, and deleted at the end. Running it needs a display.
#pragma once

#include "tests/support/program_run.h"
#include "tests/support/run_logs.h"
#include "tests/support/temporary_folder.h"

class Installation {
 public:
  explicit Installation(const std::filesystem::path& built)
      : home_(built.parent_path()), program_(home_ / built.filename()) {
    std::filesystem::create_hard_link(built, program_);
    for (const char* shared : {"game", "wii_bootstrap", "dsp_coef.bin"}) {
      std::filesystem::create_symlink(built.parent_path() / shared, home_ / shared);
    }
    WriteFile(home_ / "portable.txt", "");
  }

  std::filesystem::path operator/(const std::filesystem::path& name) const { return home_ / name; }
  const std::filesystem::path& Program() const { return program_; }
  std::filesystem::path Data() const { return home_ / "UserData"; }
  void Configure(const std::string& settings) const { WriteFile(Data() / "Config.toml", settings); }

  ProgramRun Run(ProgramSetup setup = {}) const {
    if (setup.program.empty()) setup.program = program_;
    return RunToEnd(setup);
  }

  // ---- What the first run left
  std::filesystem::path LogFolder() const { return ::LogFolder(Data()); }
  std::string Transcript() const { return ReadFile(LogFolder() / "console.log"); }
  std::string CrashFiles() const { return ::CrashFiles(Data()); }

 private:
  TemporaryFolder home_;
  std::filesystem::path program_;
};
