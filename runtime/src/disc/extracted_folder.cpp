#include "disc/extracted_folder.h"

#include <algorithm>
#include <stdexcept>

#include "config/config_places.h"
#include "disc/host_file_places.h"

namespace fs = std::filesystem;

namespace {

constexpr u64 kFirstPlace = 0x100000;  // in front of it a disc has its header and the table
constexpr int kMaxDepth = 32;          // links can make folders endless

void AddFolder(const fs::path& path, DiscEntry& folder, HostFilePlaces& places, int depth) {
  if (depth > kMaxDepth) throw std::runtime_error("The disc folder is nested too deeply");
  std::vector<fs::path> paths;
  for (const fs::directory_entry& entry : fs::directory_iterator(path))
    paths.push_back(entry.path());
  std::ranges::sort(paths);
  for (const fs::path& child : paths) {
    DiscEntry entry{.name = RuntimeConfigFile::PathToUtf8(child.filename()),
                    .folder = fs::is_directory(child)};
    if (entry.folder) {
      AddFolder(child, entry, places, depth + 1);
    } else if (!places.Place(child, entry)) {
      continue;
    }
    folder.children.push_back(std::move(entry));
  }
}

}  // namespace

ExtractedDisc ReadExtractedFolder(const fs::path& folder) {
  std::error_code error;
  const fs::path files = folder / "files";
  if (!fs::is_directory(files, error)) {
    throw std::runtime_error("\"" + RuntimeConfigFile::PathToUtf8(folder) +
                             "\" is no extracted disc: it has no folder \"files\"");
  }
  DiscEntry root{.folder = true};
  HostFilePlaces places(kFirstPlace);
  AddFolder(files, root, places, 0);
  return {std::move(root), places.Take()};
}
