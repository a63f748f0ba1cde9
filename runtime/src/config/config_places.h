// Where this program and its user's data lie. Any thread.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace RuntimeConfigFile {

std::optional<std::filesystem::path> ExecutableDirectory();
// The folder with portable.txt: the program's own or one of the four above it.
std::optional<std::filesystem::path> PortableRootDirectory();
// Where all data of this user lives. Not created here.
std::filesystem::path ApplicationDataDirectory();
std::filesystem::path ResolveConfigPath();

std::string PathToUtf8(const std::filesystem::path& path);
std::filesystem::path PathFromUtf8(std::string_view text);
// Absolute texts stay, others are meant relative to the base. "\" separates like "/".
std::filesystem::path ResolveRelativeTo(const std::filesystem::path& base, std::string_view text);
// The base is the folder of Config.toml. An empty text gives an empty path.
std::filesystem::path ResolveRelativeToConfig(std::string_view text);

}  // namespace RuntimeConfigFile
