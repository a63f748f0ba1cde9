// Fonts that come with the system.
#pragma once

#include <filesystem>
#include <span>

namespace platform {

// The first of these files that is installed, wherever the system or the user keeps fonts. Empty:
// none is.
std::filesystem::path FindFont(std::span<const char* const> files);

}  // namespace platform
