/*
 * Walks a relative path name by name, keeps each that exists as written, and otherwise searches
 * the folder reached so far for one that SameDiscName accepts.
 */
#include "disc/any_case.h"

#include "config/config_places.h"
#include "disc/file_table.h"

namespace fs = std::filesystem;

namespace {

// With several to choose from, the first in the order of names.
fs::path MatchingName(const fs::path& folder, const fs::path& wanted) {
  const std::string name = RuntimeConfigFile::PathToUtf8(wanted);
  fs::path found;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const fs::path other = entry->path().filename();
    const bool matches = SameDiscName(RuntimeConfigFile::PathToUtf8(other), name);
    // Folders are listed in no fixed order; the comparison makes the choice repeatable: "A.txt"
    // before "a.txt".
    if (matches && (found.empty() || other < found)) found = other;
  }
  // Without a match the wanted name stays, so the result may not exist.
  return found.empty() ? wanted : found;
}

}  // namespace

fs::path FindInAnyCase(const fs::path& folder, const fs::path& relative) {
  fs::path path = folder;
  for (const fs::path& name : relative) {
    std::error_code error;
    path /= fs::exists(path / name, error) ? name : MatchingName(path, name);
  }
  return path;
}
