// What one patch file asks for, after the player's choices.
//
// The file is XML from anywhere. Every host path in the result lies inside the patch file's root.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "disc/riivolution.h"
#include "memory/mod_registration.h"
#include "platform/types.h"

struct FileReplacement {
  std::string disc;            // a path, or without a leading "/" the name of files anywhere
  std::filesystem::path host;  // a file, or a folder whose files are meant one by one
  std::filesystem::path root;  // nothing outside of it counts
  bool folder;
  bool recursive;  // of a folder
  bool create;     // also what the disc does not have
};

struct PatchSet {
  std::vector<FileReplacement> files;  // later ones win
  std::optional<RuntimeRiivolution::SaveRedirect> save;
};

struct PatchSource {
  std::filesystem::path root;
  std::string gameId;  // six letters
  u8 disc = 0;
  u8 version = 0;
  std::string chosen;  // the XML that holds the player's choices; may be empty
  std::vector<RecompMod::RiivolutionOptionSelection> selections;  // they win over it
};

// Empty when the file is for another game. Throws std::runtime_error when it is no patch file.
PatchSet ReadPatchSet(std::string_view xml, const PatchSource& source);

// Where a path of a patch file leads. Nothing when it leaves the root, through links too.
std::optional<std::filesystem::path> PathInRoot(const std::filesystem::path& root,
                                                std::string_view base, std::string_view path);
