// A disc that the player extracted: its files lie in the folder `files`.
#pragma once

#include <array>
#include <filesystem>
#include <vector>

#include "disc/file_table.h"
#include "disc/partition_view.h"

// Six letters, disc and revision: the first bytes of every disc.
using DiscId = std::array<u8, 8>;

struct ExtractedDisc {
  DiscEntry root;
  std::vector<HostExtent> files;
  DiscId id{};  // zeros: nothing tells whose files these are
};

// Gives every file a place, as a disc would. Throws std::runtime_error when the folder is none.
ExtractedDisc ReadExtractedFolder(const std::filesystem::path& folder);
