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

std::optional<std::filesystem::path> UserDataFolder() {
  // A relative value is invalid by the convention that defines this variable.
  if (const char* data = std::getenv("XDG_DATA_HOME"); data && data[0] == '/') return data;
  const char* home = std::getenv("HOME");
  if (!home || home[0] != '/') {
    const passwd* user = getpwuid(getuid());
    home = user ? user->pw_dir : nullptr;
  }
  if (!home || home[0] != '/') return std::nullopt;
  return std::filesystem::path(home) / ".local" / "share";
}

}  // namespace platform
