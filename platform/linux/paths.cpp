#include "platform/paths.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

namespace platform {

std::optional<std::filesystem::path> ExecutableFolder() {
  std::error_code error;
  const std::filesystem::path file = std::filesystem::read_symlink("/proc/self/exe", error);
  if (error || file.empty()) return std::nullopt;
  return file.parent_path();
}

namespace {

// The folder that the variable names, else the one below the user's home.
std::optional<std::filesystem::path> UserFolder(const char* variable, const char* belowHome) {
  // A relative value is invalid by the convention that defines these variables.
  if (const char* folder = std::getenv(variable); folder && folder[0] == '/') return folder;
  const char* home = std::getenv("HOME");
  if (!home || home[0] != '/') {
    const passwd* user = getpwuid(getuid());
    home = user ? user->pw_dir : nullptr;
  }
  if (!home || home[0] != '/') return std::nullopt;
  return std::filesystem::path(home) / belowHome;
}

}  // namespace

std::optional<std::filesystem::path> UserDataFolder() {
  return UserFolder("XDG_DATA_HOME", ".local/share");
}
std::optional<std::filesystem::path> UserConfigurationFolder() {
  return UserFolder("XDG_CONFIG_HOME", ".config");
}

}  // namespace platform
