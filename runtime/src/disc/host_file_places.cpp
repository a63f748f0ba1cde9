#include "disc/host_file_places.h"

#include <algorithm>
#include <iostream>
#include <limits>

#include "config/config_places.h"

bool HostFilePlaces::Place(const std::filesystem::path& file, DiscEntry& entry) {
  constexpr u64 kAlignment = 0x8000;  // reads of neighbours never share a unit of the drive
  std::error_code error;
  const bool regular = std::filesystem::is_regular_file(file, error);
  const u64 size = regular ? std::filesystem::file_size(file, error) : 0;
  if (!regular || error || size > std::numeric_limits<u32>::max()) {
    std::cerr << "[dvd] not a file that fits a disc: \"" << RuntimeConfigFile::PathToUtf8(file)
              << "\"" << std::endl;
    return false;
  }
  next_ = (next_ + kAlignment - 1) / kAlignment * kAlignment;
  entry.offset = next_;
  entry.size = static_cast<u32>(size);
  if (size != 0) extents_.push_back({next_, size, file});
  next_ += std::max<u64>(size, 1);  // an empty file has a place of its own, too
  return true;
}
