// A disc that the player extracted: its files lie in the folder `files`.
#pragma once

#include <filesystem>
#include <vector>

#include "disc/file_table.h"
#include "disc/partition_view.h"

struct ExtractedDisc {
  DiscEntry root;
  std::vector<HostExtent> files;
};

// Gives every file a place, as a disc would. Throws std::runtime_error when the folder is none.
ExtractedDisc ReadExtractedFolder(const std::filesystem::path& folder);
