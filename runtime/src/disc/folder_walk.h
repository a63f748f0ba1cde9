// Folders of the player's, listed as they are asked for: in the order of names, links counting as
// what they lead to.
//
// Links can lead anywhere. A walk never leaves its root and never enters a folder that it is
// already in, so that it always ends.
#pragma once

#include <filesystem>
#include <functional>
#include <vector>

#include "platform/types.h"

class FolderWalk {
 public:
  explicit FolderWalk(const std::filesystem::path& root);

  // Calls `visit` for everything in the folder. It may list folders inside in turn. What is left
  // out gets a log line; throws std::runtime_error when the folder can't be read, or when there is
  // no end to it.
  using Visit = std::function<void(const std::filesystem::path& path, bool isFolder)>;
  void List(const std::filesystem::path& folder, const Visit& visit);

 private:
  const std::filesystem::path root_;
  std::vector<std::filesystem::path>
      entered_;  // from the first folder to the one that is listed now
  u32 seen_ = 0;
};

// Both without links in them.
bool IsInside(const std::filesystem::path& folder, const std::filesystem::path& path);
