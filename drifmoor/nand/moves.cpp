// Moving a file or folder into another folder. When that one lies on another file system of the
// host, a copy is finished in a folder of its own there before it gets its name: whenever the move
// is interrupted, the old or the new one is there, whole.
#include <cstdlib>
#include <utility>

#include "drifmoor/nand/functions.h"
#include "drifmoor/nand/library_types.h"
#include "ios/nand_files.h"
#include "ios/nand_log.h"
#include "ios/nand_paths.h"
#include "ios/unsaved.h"
#include "platform/atomic_file.h"
#include "platform/process.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kTag = "NANDMove";

// Then the process that made the folder, and numbers.
const std::string kPrefix = ".nandmove-";

// A run that was killed in the middle could not clean up.
void RemoveAbandoned(const fs::path& parent) {
  std::error_code ignored;
  for (const fs::directory_entry& entry : fs::directory_iterator(parent, ignored)) {
    const std::string name = entry.path().filename();
    if (!name.starts_with(kPrefix)) continue;
    if (platform::ProcessLives(std::atoi(&name[kPrefix.size()]))) continue;
    fs::remove_all(entry.path(), ignored);
  }
}

// A folder for the unfinished copy, deleted with what is left in it.
class StagingFolder {
 public:
  // False, after a line in the log, when none can be made.
  bool Claim(const fs::path& parent) {
    static u64 sequence = 0;
    constexpr int kAttempts = 128;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
      path_ = parent / (kPrefix + std::to_string(platform::ProcessId()) + "-" +
                        std::to_string(sequence++) + "-" + std::to_string(attempt));
      std::error_code error;
      if (fs::create_directory(path_, error)) return true;
      if (error && error != std::errc::file_exists) {
        LogNandError(kTag, "failed to claim temporary directory '%s': %s",
                     HostPathText(std::exchange(path_, {})).c_str(), error.message().c_str());
        ReportUnsaved(parent, error);
        return false;
      }
    }
    path_.clear();
    LogNandError(kTag, "could not claim a unique temporary directory");
    return false;
  }
  ~StagingFolder() { Remove(); }

  void Remove() {
    if (path_.empty()) return;
    std::error_code error;
    fs::remove_all(path_, error);
    if (error) {
      LogNandError(kTag, "failed to clean up temporary directory '%s': %s",
                   HostPathText(path_).c_str(), error.message().c_str());
    }
    path_.clear();
  }
  const fs::path& Path() const { return path_; }

 private:
  fs::path path_;
};

// The copy is in place. Without the source gone, there must not be two of a file.
s32 RemoveSource(const fs::path& source, const fs::path& target) {
  const bool isFolder = IsDirectory(source);
  std::error_code error;
  fs::remove_all(source, error);
  if (!error) {
    LogNandWarning(kTag, "used copy/remove fallback across mounts");
    return kNandOk;
  }
  LogNandError(kTag, "copy succeeded but source removal failed: %s", error.message().c_str());
  if (isFolder) {
    LogNandWarning(kTag, "preserving published directory copy after partial source removal");
  } else if (fs::remove(target, error); error) {
    LogNandError(kTag, "failed to roll back destination '%s': %s", HostPathText(target).c_str(),
                 error.message().c_str());
  }
  return kNandFailed;
}

s32 MoveAcrossMounts(const fs::path& source, const fs::path& target) {
  RemoveAbandoned(target.parent_path());
  StagingFolder temporary;
  if (!temporary.Claim(target.parent_path())) return kNandFailed;
  const fs::path stage = temporary.Path() / target.filename();
  if (const std::error_code error = CopyWhole(source, stage)) {
    LogNandError(kTag, "cross-mount copy failed: %s", error.message().c_str());
    ReportUnsaved(target, error);
    return kNandFailed;
  }
  if (const std::error_code error = platform::MoveWithoutReplacing(stage, target)) {
    LogNandError(kTag, "failed to publish cross-mount copy: %s", error.message().c_str());
    ReportUnsaved(target, error);
    return kNandFailed;
  }
  temporary.Remove();
  return RemoveSource(source, target);
}

}  // namespace

s32 NANDMove_HLE(u32 pathAddress, u32 folderAddress) {
  const std::optional<fs::path> source = ReadNandPath(pathAddress);
  const std::optional<fs::path> folder = ReadNandPath(folderAddress);
  if (!source || !folder || *source == BuildHostNandPath("/")) return kNandInvalid;
  if (!PathExists(*source) || !IsDirectory(*folder)) return kNandNotFound;
  const fs::path target = *folder / source->filename();
  if (PathExists(target)) return kNandExists;

  const std::error_code error = platform::MoveWithoutReplacing(*source, target);
  if (!error) return kNandOk;
  if (error == std::errc::cross_device_link) return MoveAcrossMounts(*source, target);
  LogNandError(kTag, "FAILED error=%d message='%s'", error.value(), error.message().c_str());
  ReportUnsaved(target, error);
  return kNandFailed;
}
