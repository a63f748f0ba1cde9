// The real program with the sample game, in an installation of its own: without any settings or
// saves, and deleted at the end. Needs a display.
#pragma once

#include "tests/support/program_run.h"
#include "tests/support/temporary_folder.h"

class SampleInstallation {
 public:
  SampleInstallation() : home_(Built().parent_path()) {
    std::filesystem::create_hard_link(Built(), Program());
    for (const char* shared : {"game", "wii_bootstrap", "dsp_coef.bin"}) {
      std::filesystem::create_symlink(Built().parent_path() / shared, home_ / shared);
    }
    WriteFile(home_ / "portable.txt", "");
  }

  std::filesystem::path operator/(const std::filesystem::path& name) const { return home_ / name; }
  std::filesystem::path Program() const { return home_ / "oxbarrow"; }
  std::filesystem::path Data() const { return home_ / "UserData"; }
  std::filesystem::path Save() const {
    return Data() / "NAND/title/00010000/5158374e/data/garden.sav";
  }
  void Configure(const std::string& settings) const { WriteFile(Data() / "Config.toml", settings); }

  // The game plays by itself, the same in every run, and ends after so many pictures.
  ProgramRun Play(int frames, ProgramSetup setup = {}) const {
    if (setup.program.empty()) setup.program = Program();
    setup.environment.push_back("OXBARROW_SAMPLE_AUTO=1");
    setup.environment.push_back("OXBARROW_SAMPLE_FRAMES=" + std::to_string(frames));
    return RunToEnd(setup);
  }

 private:
  static std::filesystem::path Built() { return GAME; }
  TemporaryFolder home_;
};
