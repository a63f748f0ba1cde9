// The picture of the game's window.
#pragma once

#include <filesystem>
#include <vector>

#include "platform/types.h"

struct WindowIcon {
  std::vector<u8> rgba;
  u32 size = 0;  // edge length; 0: no icon
};

// From a PNG file. No icon when the file is missing, broken or not square.
WindowIcon LoadWindowIcon(const std::filesystem::path& file);
