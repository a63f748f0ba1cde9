// What the first run of an installation left in its data folder.
#pragma once

#include <filesystem>
#include <string>

inline std::filesystem::path LogFolder(const std::filesystem::path& data) {
  const std::filesystem::directory_iterator first(data / "Logs");
  return first->path();
}

// Their names, with a space behind each.
inline std::string CrashFiles(const std::filesystem::path& data) {
  std::string names;
  for (const auto& entry : std::filesystem::directory_iterator(LogFolder(data))) {
    const std::string name = entry.path().filename();
    if (name.starts_with("crash_")) names += name + " ";
  }
  return names;
}
