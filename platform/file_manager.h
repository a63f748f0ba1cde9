// The desktop's window onto files.
#pragma once

#include <filesystem>

namespace platform {

// Opens the file's folder with the file selected; where the desktop can't do that, the folder
// alone. Without a desktop nothing happens. May take seconds. Any thread.
void ShowInFileManager(const std::filesystem::path& file);

}  // namespace platform
