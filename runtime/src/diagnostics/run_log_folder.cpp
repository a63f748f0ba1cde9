/*
 * Makes a new folder for this run after clearing out old entries beside it. File system errors go
 * into error codes and not exceptions, so the path is returned even if the folder could not be
 * made.
 */
#include "diagnostics/run_log_folder.h"

#include <chrono>
#include <string>
#include <vector>

#include "platform/process.h"

namespace fs = std::filesystem;

void PruneOldRunLogs(const fs::path& logs, fs::file_time_type now) {
  constexpr std::chrono::hours kKept{4 * 24};
  std::error_code error;
  std::vector<fs::path> old;
  for (fs::directory_iterator entry(logs, error), end; !error && entry != end;
       entry.increment(error)) {
    const fs::path name = entry->path().filename();
    if (name == "captures" || name == "profiles") continue;
    // Separate from `error`, which would end the loop at the first unreadable entry.
    std::error_code unreadable;
    const fs::file_time_type written = fs::last_write_time(entry->path(), unreadable);
    if (!unreadable && now - written > kKept) old.push_back(entry->path());
  }
  // Deleted after the walk, so that the directory does not change under its iterator.
  for (const fs::path& path : old) fs::remove_all(path, error);
}

fs::path CreateRunLogFolder(const fs::path& logs, std::string_view profile) {
  std::error_code error;
  fs::create_directories(logs, error);
  PruneOldRunLogs(logs, fs::file_time_type::clock::now());
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(
      std::chrono::system_clock::now().time_since_epoch());
  // The process id separates runs started in the same second: profile "play" at 1700000000 in
  // process 42 gives play_1700000000_pid42.
  const fs::path folder = logs / (std::string(profile) + "_" + std::to_string(seconds.count()) +
                                  "_pid" + std::to_string(platform::ProcessId()));
  fs::create_directories(folder, error);
  return folder;
}
