/*
 * Finds the installed font that comes first in `files`, searching the system's folders and then
 * the user's. An empty path means that there is none.
 */
#include "platform/system_fonts.h"

#include <algorithm>
#include <vector>

#include "platform/paths.h"

namespace fs = std::filesystem;

namespace platform {

fs::path FindFont(std::span<const char* const> files) {
  std::vector<fs::path> folders{"/usr/local/share/fonts", "/usr/share/fonts"};
  if (const auto data = UserDataFolder()) folders.push_back(*data / "fonts");
  fs::path found;
  // The place in `files` of the best find, or files.size() for none. Once the third name is found
  // this is 2, and only the first two can still replace it.
  size_t best = files.size();
  for (const fs::path& folder : folders) {
    std::error_code error;
    constexpr auto kOptions = fs::directory_options::follow_directory_symlink |
                              fs::directory_options::skip_permission_denied;
    for (fs::recursive_directory_iterator entry(folder, kOptions, error), end;
         !error && entry != end; entry.increment(error)) {
      const auto name = std::find(files.begin(), files.end(), entry->path().filename());
      const size_t rank = static_cast<size_t>(name - files.begin());
      if (rank >= best) continue;
      best = rank;
      found = entry->path();
    }
  }
  return found;
}

}  // namespace platform
