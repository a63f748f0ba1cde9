// Hands out places in the game's partition to files of the player, one behind the other.
#pragma once

#include <utility>

#include "disc/file_table.h"
#include "disc/partition_view.h"

class HostFilePlaces {
 public:
  explicit HostFilePlaces(u64 first) : next_(first) {}

  // Lets the entry show this file. False, with a log line, when it can't be on a disc.
  bool Place(const std::filesystem::path& file, DiscEntry& entry);

  std::vector<HostExtent> Take() { return std::move(extents_); }

 private:
  std::vector<HostExtent> extents_;
  u64 next_;
};
