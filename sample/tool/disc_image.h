// The sample game's disc: a plain image whose header says that it is neither encrypted nor hashed.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

struct DiscFile {
  std::string name;  // in the root folder
  std::vector<u8> bytes;
};

std::vector<u8> BuildDiscImage(std::span<const DiscFile> files);
