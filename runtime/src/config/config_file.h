// Config.toml itself: creating it, reading it, and changing single keys in it. Whoever reads or
// changes a setting wants user_config.h instead.
#pragma once

#include <istream>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct RuntimeUserConfig;

namespace RuntimeConfigFile {

// Creates the folder and a Config.toml with the defaults when there is none.
void EnsureConfigFile();
// Fills the settings from the file, or from text like it. A syntax error gives one line on standard
// error and leaves them as they are.
void LoadConfigFile(RuntimeUserConfig& config);
// The same without the file; returns the error.
std::string ParseConfig(std::istream& stream, const std::string& sourceName,
                        RuntimeUserConfig& config);
// Why the file could not be understood at the start; empty: it could. Until the player has mended
// it, changed settings are not kept. Any thread, once the settings are loaded.
const std::string& ErrorInConfigFile();
// Why changed settings are not saved, as the end of a sentence: the last try to write the file
// failed, or it had an error at the start. Empty: they are. Any thread.
std::string ObstacleToSaving();

struct SettingChange {
  std::string section;  // may name a sub-table: "controller.wii_accel_offsets"
  std::string key;
  std::string value;  // TOML text
};
// Sets these keys in the file; comments, order and number formats survive. False, with a line on
// standard error, when the file is not valid TOML or can't be written. Any thread, but it may have
// to wait for the disc: the game's thread uses setting_writer.h.
bool WriteSettings(const std::vector<SettingChange>& changes);
bool WriteSetting(std::string_view section, std::string_view key, std::string_view value);
// The same on text in memory; no value when the key can't be set.
std::optional<std::string> UpdateSettingText(const std::string& text, std::string_view section,
                                             std::string_view key, std::string_view value);
// TOML's form of a text, in double quotes, and of a list of them.
std::string FormatString(std::string_view text);
std::string FormatStrings(const std::vector<std::string>& texts);

}  // namespace RuntimeConfigFile
