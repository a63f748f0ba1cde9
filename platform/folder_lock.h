// Lets one program at a time change what lies in a folder: whoever reads a file, changes it and
// writes it back would else undo what another wrote meanwhile.
#pragma once

#include <filesystem>

namespace platform {

class FolderLock {
 public:
  // Waits for other holders, but not for ever: one may be stopped in the middle. Goes on without
  // the lock then, and where the folder can't be locked.
  explicit FolderLock(const std::filesystem::path& folder);
  ~FolderLock();
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

 private:
  int folder_;
};

}  // namespace platform
