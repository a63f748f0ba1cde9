/*
 * Points entries of the disc's tree at host files. Each replacement ends in HostFilePlaces::Place,
 * which gives the host file a new offset and writes that and the size into the entry. Replacements
 * run in the order of the list, so where two name the same file, the later one holds.
 */
#include "disc/file_replacement.h"

#include <iostream>

#include "config/config_places.h"
#include "disc/folder_walk.h"

namespace fs = std::filesystem;

namespace {

class Replacer {
 public:
  Replacer(DiscEntry& root, HostFilePlaces& places) : root_(root), places_(places) {}

  // A path that starts with "/" names one entry; anything else is a bare name, looked up in the
  // whole tree. `create` counts only for paths. When Place refuses the host file, an existing
  // entry keeps its old offset and size.
  void File(const std::string& disc, const fs::path& host, bool create) {
    if (!disc.starts_with('/')) {
      if (!ByName(root_, disc, host)) LogUnused(disc);
      return;
    }
    DiscEntry* const entry = FindEntry(root_, disc);
    if (!entry && create) {
      Create(disc, host);
    } else if (!entry || entry->folder) {
      LogUnused(disc);
    } else {
      places_.Place(host, *entry);
    }
  }

  void Folder(const std::string& disc, const fs::path& host, const FileReplacement& how,
              FolderWalk& walk) {
    walk.List(host, [&](const fs::path& path, bool isFolder) {
      const std::string name = RuntimeConfigFile::PathToUtf8(path.filename());
      // With "/Stage" as `disc`, the host's "a/b.bin" becomes "/Stage/a/b.bin". An empty `disc`
      // stays empty at every depth, so File gets bare names.
      const std::string place = disc.empty() ? name : disc + "/" + name;
      if (!isFolder) {
        File(place, path, how.create);
      } else if (how.recursive) {
        Folder(disc.empty() ? "" : place, path, how, walk);
      }
    });
  }

 private:
  // Only what has a file behind it: the game would find an empty one.
  void Create(const std::string& disc, const fs::path& host) {
    DiscEntry placed;
    // Placed before the tree is touched, so that a refused host file leaves no new entry or
    // folders behind.
    if (!places_.Place(host, placed)) return;
    DiscEntry* const entry = MakeFile(root_, disc);
    if (!entry) return LogUnused(disc);
    entry->offset = placed.offset;
    entry->size = placed.size;
  }

  // Every file of this name, wherever it lies.
  bool ByName(DiscEntry& folder, const std::string& name, const fs::path& host) {
    bool found = false;
    for (DiscEntry& entry : folder.children) {
      if (entry.folder) {
        found |= ByName(entry, name, host);
      } else if (SameDiscName(entry.name, name)) {
        found |= places_.Place(host, entry);
      }
    }
    return found;
  }

  static void LogUnused(const std::string& disc) {
    std::cerr << "[dvd] patch set replaces \"" << disc << "\", which is no file of the disc"
              << std::endl;
  }

  DiscEntry& root_;
  HostFilePlaces& places_;
};

}  // namespace

void ReplaceFiles(DiscEntry& root, const std::vector<FileReplacement>& replacements,
                  HostFilePlaces& places) {
  Replacer replacer(root, places);
  for (const FileReplacement& replacement : replacements) {
    if (replacement.folder) {
      const bool named = !replacement.disc.empty();
      try {
        // A new walk for each replacement starts its count of entries afresh. When it throws, the
        // files placed so far stay replaced and the next replacement still runs.
        FolderWalk walk(replacement.root);
        replacer.Folder(named ? "/" + replacement.disc : "", replacement.host, replacement, walk);
      } catch (const std::exception& error) {
        std::cerr << "[dvd] patch set: " << error.what() << std::endl;
      }
    } else {
      replacer.File(replacement.disc, replacement.host, replacement.create);
    }
  }
}
