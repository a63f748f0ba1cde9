// The folder of one run's transcript and crash files, and how long old ones stay.
#pragma once

#include <filesystem>
#include <string_view>

// Deletes what lies in `logs` unchanged for more than four days, then creates and returns
// <logs>/<profile>_<unix seconds>_pid<process id>. Errors of the file system are ignored.
std::filesystem::path CreateRunLogFolder(const std::filesystem::path& logs,
                                         std::string_view profile);

// The deletion alone. Captures and profiles are the player's own files and stay for ever.
void PruneOldRunLogs(const std::filesystem::path& logs, std::filesystem::file_time_type now);
