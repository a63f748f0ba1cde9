#include "ios/directory_usage.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace {

constexpr u64 kClusterSize = 0x4000;
constexpr u64 kMostClusters = 31680;
constexpr u64 kMostInodes = 6143;

}  // namespace

bool FitsConsoleName(const fs::path& name) {
  constexpr size_t kLongest = 12;
  const size_t length = name.native().size();
  return length > 0 && length <= kLongest;
}

NandDirectoryUsage::Usage NandDirectoryUsage::Measure(const fs::path& folder) {
  if (folder.empty()) return {Status::Invalid};
  std::error_code error;
  const fs::file_type type = fs::symlink_status(folder, error).type();
  if (type == fs::file_type::not_found) return {Status::NotFound};
  if (error) return {Status::Failed};
  if (type != fs::file_type::directory) return {Status::Invalid};

  u64 clusters = 0;
  u64 inodes = 1;
  fs::recursive_directory_iterator entry(folder, error);
  for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
    if (!FitsConsoleName(entry->path().filename())) {
      entry.disable_recursion_pending();
      continue;
    }
    if (entry->is_regular_file(error)) {
      clusters += (entry->file_size(error) + kClusterSize - 1) / kClusterSize;
    } else if (!entry->is_directory(error)) {
      return {Status::Failed};
    }
    if (error) break;
    ++inodes;
  }
  if (error) return {Status::Failed};
  return {Status::Success, static_cast<u32>(std::min(clusters, kMostClusters)),
          static_cast<u32>(std::min(inodes, kMostInodes))};
}
