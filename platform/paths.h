// Where the system keeps things: the program's own file, the user's data.
#pragma once

#include <filesystem>
#include <optional>

namespace platform {

// The folder of the running program's own file, links resolved. Empty when it can't be found.
std::optional<std::filesystem::path> ExecutableFolder();

// The folder in which programs keep this user's data. Empty when the system names none.
std::optional<std::filesystem::path> UserDataFolder();
// The same for their settings.
std::optional<std::filesystem::path> UserConfigurationFolder();

}  // namespace platform
