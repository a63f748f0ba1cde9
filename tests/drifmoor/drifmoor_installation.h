// The test game with a disc that bears Drifmoor's letters.
#pragma once

#include "tests/support/installation.h"

class DrifmoorInstallation : public Installation {
 public:
  DrifmoorInstallation() : Installation(DRIFMOOR_GAME) {
    const std::filesystem::path folder = *this / "game";
    std::string disc = ReadFile(folder / "lantern_garden.iso");
    const std::string letters = "QX7N";
    for (size_t at = disc.find(letters); at != std::string::npos; at = disc.find(letters, at)) {
      disc.replace(at, letters.size(), "QV8K");
    }
    std::filesystem::remove(folder);  // a link to the other game's
    WriteFile(folder / "drifmoor.iso", disc);
  }
};
