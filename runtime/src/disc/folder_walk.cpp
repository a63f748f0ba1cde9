/*
 * Lists one folder at a time, sorted, and hands each entry to the caller, who may call List again
 * for a folder inside. The resolved paths of the folders now open are kept as a stack, which shows
 * links that lead back up.
 */
#include "disc/folder_walk.h"

#include <algorithm>
#include <iostream>
#include <stdexcept>

#include "config/config_places.h"

namespace fs = std::filesystem;

namespace {

// More than the disc's table of files can name. Links that lead to each other's neighbours double
// with every folder.
constexpr u32 kMostEntries = 200'000;

}  // namespace

FolderWalk::FolderWalk(const fs::path& root) : root_(fs::canonical(root)) {}

void FolderWalk::List(const fs::path& folder, const Visit& visit) {
  std::vector<fs::path> paths;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
    // Counts over the whole walk, not for each folder.
    if (++seen_ > kMostEntries) {
      throw std::runtime_error("There is no end to the folder \"" +
                               RuntimeConfigFile::PathToUtf8(folder) + "\"");
    }
    paths.push_back(entry.path());
  }
  // The iterator's order is unspecified; sorting makes every run visit alike.
  std::ranges::sort(paths);

  entered_.push_back(fs::canonical(folder));
  for (const fs::path& path : paths) {
    std::error_code error;
    const fs::path real = fs::canonical(path, error);
    const bool above = std::ranges::find(entered_, real) != entered_.end();
    if (error || above || !IsInside(root_, real)) {
      std::cerr << "[dvd] left out \"" << RuntimeConfigFile::PathToUtf8(path) << "\": "
                << (error   ? error.message()
                    : above ? "it leads back to a folder above it"
                            : "it leads out of its folder")
                << std::endl;
      continue;
    }
    // The caller gets the link's own path, but the kind of its target.
    visit(path, fs::is_directory(real, error));
  }
  entered_.pop_back();
}

bool IsInside(const fs::path& folder, const fs::path& path) {
  // Compares whole names: "/a/bc" is not inside "/a/b". A folder counts as inside itself.
  return std::ranges::mismatch(folder, path).in1 == folder.end();
}
