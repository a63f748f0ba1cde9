// Where the player keeps the game's disc. Any thread.
#pragma once

#include <filesystem>

namespace RuntimeConfigFile {

// The extracted disc folder; empty when not configured.
std::filesystem::path ResolvedDvdRoot();
// The disc image to open: the configured one, else the first in the image folder, else empty.
std::filesystem::path ResolvedKelvaneIsoPath();
std::filesystem::path KelvaneGameImageDirectory();
// With the dot, in any case.
bool IsSupportedDiscImageExtension(const std::filesystem::path& extension);

}  // namespace RuntimeConfigFile
