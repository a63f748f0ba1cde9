#include "config/config_places.h"

#include <algorithm>

#include "platform/paths.h"

namespace fs = std::filesystem;

namespace {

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
