// The real program with the sample game, in an installation of its own. Needs a display.
#pragma once

#include "tests/support/installation.h"

class SampleInstallation : public Installation {
 public:
  SampleInstallation() : Installation(GAME) {}

  std::filesystem::path Save() const {
    return Data() / "NAND/title/00010000/5158374e/data/garden.sav";
  }

  // The game plays by itself, the same in every run, and ends after so many pictures.
  ProgramRun Play(int frames, ProgramSetup setup = {}) const {
    setup.environment.push_back("OXBARROW_SAMPLE_AUTO=1");
    setup.environment.push_back("OXBARROW_SAMPLE_FRAMES=" + std::to_string(frames));
    return Run(setup);
  }
};
