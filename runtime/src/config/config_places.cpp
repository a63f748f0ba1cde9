// Where settings and user data lie.
#include <algorithm>
#include <cctype>
#include <vector>

#include "platform/paths.h"
#include "runtime_config.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kDiscImageExtensions[] = {".iso", ".rvz",  ".gcz",
                                                     ".wia", ".wbfs", ".ciso"};

std::optional<fs::path> FindPortableRoot() {
  constexpr int kExaminedFolders = 5;  // the program's own and four above it
  std::optional<fs::path> folder = RuntimeConfigFile::ExecutableDirectory();
  for (int i = 0; folder && i < kExaminedFolders; ++i) {
    std::error_code error;
    if (fs::is_regular_file(*folder / "portable.txt", error)) return folder;
    const fs::path parent = folder->parent_path();
    if (parent.empty() || parent == *folder) break;
    folder = parent;
  }
  return std::nullopt;
}

fs::path FindDiscImage() {
  std::vector<fs::path> images;
  std::error_code error;
  for (fs::directory_iterator entry(RuntimeConfigFile::KelvaneGameImageDirectory(), error), end;
       !error && entry != end; entry.increment(error)) {
    std::error_code unreadable;
    if (entry->is_regular_file(unreadable) &&
        RuntimeConfigFile::IsSupportedDiscImageExtension(entry->path().extension())) {
      images.push_back(entry->path());
    }
  }
  const auto first = std::min_element(images.begin(), images.end());
  return first == images.end() ? fs::path() : *first;
}

}  // namespace

std::optional<fs::path> RuntimeConfigFile::ExecutableDirectory() {
  return platform::ExecutableFolder();
}

std::optional<fs::path> RuntimeConfigFile::PortableRootDirectory() {
  // Never destroyed: reports ask for the folders until the very end of the process.
  static const auto& root = *new std::optional<fs::path>(FindPortableRoot());
  return root;
}

fs::path RuntimeConfigFile::ApplicationDataDirectory() {
  if (const auto root = PortableRootDirectory()) return *root / "UserData";
  std::error_code error;
  return platform::UserDataFolder().value_or(fs::current_path(error)) / "Oxbarrow";
}

fs::path RuntimeConfigFile::ResolveConfigPath() {
  return ApplicationDataDirectory() / "Config.toml";
}

fs::path RuntimeConfigFile::KelvaneGameImageDirectory() {
  if (const auto root = PortableRootDirectory()) return *root / "game";
  if (const auto folder = ExecutableDirectory()) return *folder / "game";
  return "game";
}

std::string RuntimeConfigFile::PathToUtf8(const fs::path& path) { return path.string(); }

fs::path RuntimeConfigFile::PathFromUtf8(std::string_view text) { return fs::path(text); }

fs::path RuntimeConfigFile::ResolveRelativeTo(const fs::path& base, std::string_view text) {
  std::string value(text);
  // An absolute path may have a backslash in a name; elsewhere it comes from another system.
  if (!value.starts_with('/')) std::replace(value.begin(), value.end(), '\\', '/');
  return (base / PathFromUtf8(value)).lexically_normal();
}

fs::path RuntimeConfigFile::ResolveRelativeToConfig(std::string_view text) {
  return text.empty() ? fs::path() : ResolveRelativeTo(ResolveConfigPath().parent_path(), text);
}

fs::path RuntimeConfigFile::ResolvedDvdRoot() {
  return ResolveRelativeToConfig(Get().dvd_root.value_or(""));
}

fs::path RuntimeConfigFile::ResolvedKelvaneIsoPath() {
  const std::string configured = Get().iso_path.value_or("");
  if (!configured.empty()) return ResolveRelativeToConfig(configured);
  static const fs::path detected = FindDiscImage();
  return detected;
}

bool RuntimeConfigFile::IsSupportedDiscImageExtension(const fs::path& extension) {
  std::string text = extension.string();
  std::transform(text.begin(), text.end(), text.begin(), [](unsigned char character) {
    return static_cast<char>(std::tolower(character));
  });
  return std::find(std::begin(kDiscImageExtensions), std::end(kDiscImageExtensions), text) !=
         std::end(kDiscImageExtensions);
}
