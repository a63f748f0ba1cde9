// How much of the console's flash memory a folder would take up.
#pragma once

#include <filesystem>

#include "platform/types.h"

// A name as the console's file system can hold it, 1 to 12 bytes. Other files on the host are
// invisible to the game.
bool FitsConsoleName(const std::filesystem::path& name);

namespace NandDirectoryUsage {

enum class Status { Success, NotFound, Invalid, Failed };

struct Usage {
  Status status;
  u32 clusters = 0;  // of 16 KiB, at most what the console has
  u32 inodes = 0;    // files and folders, this one included
};

Usage Measure(const std::filesystem::path& folder);

}  // namespace NandDirectoryUsage
