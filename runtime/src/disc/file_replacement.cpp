#include "disc/file_replacement.h"

#include <algorithm>
#include <iostream>

#include "config/config_places.h"

namespace fs = std::filesystem;

namespace {

constexpr int kMaxDepth = 32;  // links can make folders endless

class Replacer {
 public:
  Replacer(DiscEntry& root, HostFilePlaces& places) : root_(root), places_(places) {}

  void File(const std::string& disc, const fs::path& host, bool create) {
    if (!disc.starts_with('/')) {
      if (!ByName(root_, disc, host)) LogUnused(disc);
      return;
    }
    DiscEntry* entry = FindEntry(root_, disc);
    if (!entry && create) entry = MakeFile(root_, disc);
    if (!entry || entry->folder) {
      LogUnused(disc);
    } else {
      places_.Place(host, *entry);
    }
  }

  void Folder(const std::string& disc, const fs::path& host, const FileReplacement& how,
              int depth) {
    std::error_code error;
    std::vector<fs::path> paths;
    for (auto i = fs::directory_iterator(host, error); !error && i != fs::directory_iterator();
         i.increment(error)) {
      paths.push_back(i->path());
    }
    if (error) {
      std::cerr << "[dvd] patch set: \"" << RuntimeConfigFile::PathToUtf8(host) << "\" "
                << error.message() << std::endl;
      return;
    }
    std::ranges::sort(paths);
    for (const fs::path& path : paths) {
      const std::string name = RuntimeConfigFile::PathToUtf8(path.filename());
      const std::string place = disc.empty() ? name : disc + "/" + name;
      if (!fs::is_directory(path, error)) {
        File(place, path, how.create);
      } else if (how.recursive && depth < kMaxDepth) {
        Folder(disc.empty() ? "" : place, path, how, depth + 1);
      }
    }
  }

 private:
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
      replacer.Folder(named ? "/" + replacement.disc : "", replacement.host, replacement, 0);
    } else {
      replacer.File(replacement.disc, replacement.host, replacement.create);
    }
  }
}
