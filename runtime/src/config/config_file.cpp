/*
 * Creates, loads and rewrites the player's Config.toml. Loading first makes sure that a file
 * exists, then has it parsed into the record and keeps the error text. Later changes go through
 * WriteSettings, which edits the file's current text and replaces the file as a whole. What
 * prevents saving is kept in a shared text under a mutex: a failed load or write sets it, a
 * successful write clears it.
 */
#include "config/config_file.h"

#include <filesystem>
#include <fstream>
#include <iostream>
#include <mutex>
#include <utility>

#include "config/config_places.h"
#include "config/user_config.h"
#include "platform/atomic_file.h"
#include "platform/folder_lock.h"

namespace fs = std::filesystem;

namespace {

// Settings that give no text for a new file are left out, and so is the header of a section that
// has only such settings.
std::string DefaultText() {
  std::string text =
      "# Oxbarrow user configuration\n"
      "# Set paths.dvd_root to an extracted Drifmoor DATA directory.\n";
  std::string_view section;
  for (const AnySetting* setting : RuntimeUserConfig().all) {
    const std::string lines = setting->NewFileText();
    if (lines.empty()) continue;
    // A header is written when the section changes, so settings of one section must be neighbours
    // in the list: a second [video] would make the file invalid TOML.
    if (setting->section != section) text.append("\n[").append(setting->section) += "]\n";
    section = setting->section;
    text += lines;
  }
  return text;
}

// The defaults that a portable installation brings along; ours without them.
std::string InitialText() {
  if (const auto root = RuntimeConfigFile::PortableRootDirectory()) {
    const fs::path seed = *root / "Config.default.toml";
    std::string text;
    // No error means success. A seed that is missing or can't be read leads to the built-in text.
    if (!platform::ReadWholeFile(seed, text)) return text;
  }
  return DefaultText();
}

// Has no lock: LoadConfigFile writes it, so loading must be over before other threads read it.
std::string& FileError() {
  static std::string& error = *new std::string;  // read by threads that may outlive main
  return error;
}

struct Obstacle {
  std::mutex mutex;
  std::string text;  // under mutex

  void Set(std::string reason) {
    const std::lock_guard lock(mutex);
    text = std::move(reason);
  }
};
Obstacle& ObstacleNow() {
  static auto& obstacle = *new Obstacle;  // threads may outlive main
  return obstacle;
}

}  // namespace

// symlink_status doesn't follow links, so a link whose target is missing counts as an existing
// file and is left alone.
void RuntimeConfigFile::EnsureConfigFile() {
  const fs::path path = ResolveConfigPath();
  std::error_code error;
  fs::create_directories(path.parent_path(), error);
  // Only a file that surely isn't there is created; one that can't be inspected is the player's.
  if (error || fs::symlink_status(path, error).type() != fs::file_type::not_found) return;
  platform::CreateFileExclusively(path, InitialText());
}

void RuntimeConfigFile::LoadConfigFile(RuntimeUserConfig& config) {
  EnsureConfigFile();
  const fs::path path = ResolveConfigPath();
  std::ifstream file(path, std::ios::binary);
  // A file that can't be opened leaves both the settings and the error text unchanged.
  if (file) FileError() = ParseConfig(file, PathToUtf8(path), config);
  if (!FileError().empty()) ObstacleNow().Set("it had an error at the start");
}

const std::string& RuntimeConfigFile::ErrorInConfigFile() { return FileError(); }

// Returns a copy made under the lock, since another thread may change the text right afterwards.
std::string RuntimeConfigFile::ObstacleToSaving() {
  const std::lock_guard lock(ObstacleNow().mutex);
  return ObstacleNow().text;
}

bool RuntimeConfigFile::WriteSetting(std::string_view section, std::string_view key,
                                     std::string_view value) {
  return WriteSettings({{std::string(section), std::string(key), std::string(value)}});
}

bool RuntimeConfigFile::WriteSettings(const std::vector<SettingChange>& changes) {
  const fs::path path = ResolveConfigPath();
  const auto refuse = [&path](const char* what, std::error_code reason = {}) {
    std::cerr << "[runtime-config] " << what << PathToUtf8(path)
              << (reason ? ": " + reason.message() : "") << std::endl;
    ObstacleNow().Set(reason ? reason.message() : "it has an error");
    return false;
  };
  std::error_code ignored;
  fs::create_directories(path.parent_path(), ignored);
  // Held from reading to replacing. Otherwise two writers could start from the same text, and the
  // later one would undo the other's change.
  const platform::FolderLock lock(path.parent_path());
  std::string text;
  std::error_code error = platform::ReadWholeFile(path, text);
  // Only a file that surely isn't there counts as empty: another one would be lost.
  if (error && error != std::errc::no_such_file_or_directory) {
    return refuse("Unable to write ", error);
  }
  size_t made = 0;
  // Each change builds on the text left by the one before; a refused one is skipped. With one of
  // three refused, the other two are still written and the result is false.
  for (const auto& [section, key, value] : changes) {
    auto updated = UpdateSettingText(text, section, key, value);
    if (!updated) continue;
    text = std::move(*updated);
    ++made;
  }
  if (made != 0) error = platform::ReplaceFile(path, text);
  // With nothing made, the error may still be the harmless "no such file" from reading, so it
  // counts only after a write.
  if (made != 0 && error) return refuse("Unable to write ", error);
  const bool complete = made == changes.size() || refuse("Not updating invalid ");
  // Must come after the line above, where refuse has just set an obstacle.
  if (made != 0) ObstacleNow().Set("");  // one refused key says nothing about the others
  return complete;
}
