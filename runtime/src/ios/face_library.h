// The resource file of the console's face library, which a real console has and the host has not:
// taken from the game's own disc folder when the game first asks for it.
#pragma once

#include <filesystem>
#include <string_view>

#include "platform/types.h"

bool IsFaceLibResourcePath(std::string_view consolePath);

// Writes the resource there. False, after a line in the log, when it can't be had.
bool SeedFaceLibResource(const std::filesystem::path& path);

// The contents of the first file of this name in a U8 archive, in any of its folders. Empty when
// there is none, or the archive is damaged before it.
std::string_view FindInU8Archive(std::string_view archive, std::string_view name);
