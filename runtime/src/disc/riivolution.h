// Patch sets: folders of the player whose XML files replace files of the disc and move the saves.
//
// An overlay root is a folder with a `riivolution` folder in it. That one holds the XML files, and
// in `config` what the player chose. Nothing a patch file names may lie outside its own root.
#pragma once

#include <filesystem>
#include <optional>

// Finds the overlay roots and loads their patch sets. Later calls do nothing. Any thread, but guest
// memory must be laid out: the disc's name there tells which game a set is for.
void RiivoInitialize();

namespace RuntimeRiivolution {

struct SaveRedirect {
  std::filesystem::path folder;  // holds the current game's title data
  bool clone;                    // existing saves are copied there on first use
};

// Loads the patch sets when needed. The first set that moves the saves counts.
const std::optional<SaveRedirect>& GetSaveRedirect();

}  // namespace RuntimeRiivolution
