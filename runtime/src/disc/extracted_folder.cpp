/*
 * Turns a folder of loose files into the tree of entries and the extents that say which host file
 * answers for which offsets. One walk over `files` feeds both through a single HostFilePlaces, so
 * the extents are taken only after the walk has ended.
 */
#include "disc/extracted_folder.h"

#include <algorithm>
#include <stdexcept>

#include "config/config_places.h"
#include "disc/folder_walk.h"
#include "disc/host_file_places.h"
#include "platform/atomic_file.h"

namespace fs = std::filesystem;

namespace {

constexpr u64 kFirstPlace = 0x100000;  // in front of it a disc has its header and the table

void AddFolder(const fs::path& path, DiscEntry& folder, HostFilePlaces& places, FolderWalk& walk) {
  walk.List(path, [&](const fs::path& child, bool isFolder) {
    DiscEntry entry{.name = RuntimeConfigFile::PathToUtf8(child.filename()), .folder = isFolder};
    if (entry.folder) {
      AddFolder(child, entry, places, walk);
    } else if (!places.Place(child, entry)) {
      // Place has written nothing into the entry then; kept in the tree, it would look like an
      // empty file at offset 0.
      return;
    }
    folder.children.push_back(std::move(entry));
  });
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
  FolderWalk walk(fs::absolute(files).root_path());  // the player's own links may lead anywhere
  AddFolder(files, root, places, walk);
  ExtractedDisc disc{.root = std::move(root), .files = places.Take()};
  // Tools lay the disc's own header beside the files.
  std::string header;
  // A header of fewer than eight bytes is not used in part: the id keeps its zeros.
  if (!platform::ReadWholeFile(folder / "sys/boot.bin", header) && header.size() >= disc.id.size())
    std::copy_n(header.begin(), disc.id.size(), disc.id.begin());
  return disc;
}
