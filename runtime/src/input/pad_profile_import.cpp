// Takes over the buttons and triggers of a pad that the player has set up in another program.
#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <sstream>
#include <string_view>
#include <vector>

#include "config/config_places.h"
#include "input/pad_bindings.h"
#include "platform/atomic_file.h"
#include "platform/paths.h"

namespace fs = std::filesystem;

namespace {

// An entry may occur twice: both are kept, and the later one is bound last.
struct Profile {
  std::string device;
  std::vector<std::pair<std::string, std::string>> entries;  // in the file's order
};

// Text of blanks alone gives an empty string. The carriage return counts as a blank because
// getline splits at the newline only; with it left on, a header from a file with Windows line ends
// would never match.
std::string Trim(const std::string& text) {
  constexpr const char* kBlanks = " \t\n\r";
  const size_t first = text.find_first_not_of(kBlanks);
  return first == std::string::npos
             ? ""
             : text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

bool ReadDolphinConfig(const fs::path& path, int number, Profile& profile, std::string& error) {
  std::string contents;
  // A true result is the failure here, as with an error code.
  if (platform::ReadWholeFile(path, contents)) {
    error = "could not open " + RuntimeConfigFile::PathToUtf8(path);
    return false;
  }
  const std::string header = "[GCPad" + std::to_string(number) + "]";
  std::istringstream lines(contents);
  bool seen = false, inside = false;
  for (std::string raw; std::getline(lines, raw);) {
    const std::string line = Trim(raw);
    if (line.empty() || line[0] == '#' || line[0] == ';') continue;
    // Each header switches reading on or off, so the next section ends the wanted one. The whole
    // line must match, letter case included.
    if (line[0] == '[') {
      inside = line == header;
      seen |= inside;
      continue;
    }
    // Split at the first equals sign, so "a = b=c" gives the key "a" and the value "b=c".
    const size_t equals = line.find('=');
    if (!inside || equals == std::string::npos) continue;
    const std::string key = Trim(line.substr(0, equals));
    const std::string value = Trim(line.substr(equals + 1));
    if (key == "Device") {
      profile.device = value;
    } else if (!value.empty()) {
      // An empty value is dropped, so importing doesn't clear a binding that the player already
      // has.
      profile.entries.emplace_back(key, value);
    }
  }
  // A section that is there but empty is a success with nothing to import.
  if (!seen) error = header + " not found in " + RuntimeConfigFile::PathToUtf8(path);
  return seen;
}

bool IsStick(std::string_view key) {
  return key.starts_with("Main Stick/") || key.starts_with("C-Stick/");
}

}  // namespace

// The first place that exists wins. The last resort beside the program is returned without a look
// at whether it exists.
std::string InputBindings::DefaultDolphinConfigPath() {
  constexpr const char* kFile = "GCPadNew.ini";
  std::vector<fs::path> places;
  if (const char* data = std::getenv("APPDATA")) {
    places.push_back(RuntimeConfigFile::PathFromUtf8(data) / "Dolphin Emulator" / "Config" / kFile);
  }
  if (const auto configuration = platform::UserConfigurationFolder()) {
    places.push_back(*configuration / "dolphin-emu" / kFile);
  }
  // With an error code, exists reports a folder it can't look into as absent instead of throwing.
  std::error_code ignored;
  for (const fs::path& place : places) {
    if (fs::exists(place, ignored)) return RuntimeConfigFile::PathToUtf8(place);
  }
  return RuntimeConfigFile::PathToUtf8(
      RuntimeConfigFile::ExecutableDirectory().value_or(fs::path()) / kFile);
}

// Bindings are set one by one, and those already set stay when a later one is refused. With 10
// accepted, 1 refused and 2 stick entries the result is 10, and the report says that 3 were
// skipped.
int InputBindings::ImportDolphinConfig(const std::string& path, int number, u32 port,
                                       std::string& report, std::string& error) {
  Profile profile;
  if (!ReadDolphinConfig(RuntimeConfigFile::PathFromUtf8(path), number, profile, error)) return -1;
  int count = 0;
  int skipped = 0;
  for (const auto& [key, value] : profile.entries) {
    const auto control = std::find_if(kControls.begin(), kControls.end(),
                                      [&](const Control& each) { return key == each.key; });
    if (control == kControls.end()) {
      // Adds 1 for a stick entry and 0 for other unknown keys, which go unreported.
      skipped += IsStick(key);
      continue;
    }
    std::string problem;
    // The position in kControls is the target number that SetExpression expects.
    const u32 target = static_cast<u32>(control - kControls.begin());
    if (SetExpression(port, target, value, problem)) {
      ++count;
    } else {
      ++skipped;
      std::cerr << "[runtime-config] import " << key << ": " << problem << std::endl;
    }
  }
  report = "Imported " + std::to_string(count) + " controls";
  if (!profile.device.empty()) report += " from " + profile.device;
  if (skipped != 0) {
    report += "; skipped " + std::to_string(skipped) +
              " (stick axes and unsupported inputs keep their existing mapping)";
  }
  return count;
}
