/*
 * Finds the folder or the image file that holds the game's disc. A configured image path wins;
 * without one, the game folder is searched, which lies in the portable root if there is one, else
 * next to the executable, else under the working directory. The extension test decides which files
 * there count as images.
 */
#include "config/disc_places.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>
#include <vector>

#include "config/config_places.h"
#include "config/user_config.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kDiscImageExtensions[] = {".iso", ".rvz",  ".gcz",
                                                     ".wia", ".wbfs", ".ciso"};

fs::path FindDiscImage() {
  std::vector<fs::path> images;
  std::error_code error;
  // With error codes, a folder that is missing or can't be read ends the loop instead of throwing.
  for (fs::directory_iterator entry(RuntimeConfigFile::KelvaneGameImageDirectory(), error), end;
       !error && entry != end; entry.increment(error)) {
    std::error_code unreadable;
    if (entry->is_regular_file(unreadable) &&
        RuntimeConfigFile::IsSupportedDiscImageExtension(entry->path().extension())) {
      images.push_back(entry->path());
    }
  }
  // The order of a directory listing is unspecified; taking the smallest path keeps the choice the
  // same from run to run.
  const auto first = std::min_element(images.begin(), images.end());
  return first == images.end() ? fs::path() : *first;
}

}  // namespace

fs::path RuntimeConfigFile::ResolvedDvdRoot() {
  return ResolveRelativeToConfig(Get().dvd_root.Value());
}

fs::path RuntimeConfigFile::ResolvedKelvaneIsoPath() {
  const std::string configured = Get().iso_path.Value();
  if (!configured.empty()) return ResolveRelativeToConfig(configured);
  // Scanned once, at the first call without a configured path; an image added later isn't noticed
  // until the next start.
  static const fs::path detected = FindDiscImage();
  return detected;
}

fs::path RuntimeConfigFile::KelvaneGameImageDirectory() {
  if (const auto root = PortableRootDirectory()) return *root / "game";
  if (const auto folder = ExecutableDirectory()) return *folder / "game";
  return "game";
}

bool RuntimeConfigFile::IsSupportedDiscImageExtension(const fs::path& extension) {
  std::string text = extension.string();
  std::transform(text.begin(), text.end(), text.begin(), [](unsigned char character) {
    return static_cast<char>(std::tolower(character));
  });
  return std::find(std::begin(kDiscImageExtensions), std::end(kDiscImageExtensions), text) !=
         std::end(kDiscImageExtensions);
}
