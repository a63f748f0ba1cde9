/*
 * Keeps the one settings object of the process, fills it from the file on first use and reports
 * once what came of that. The setters below change a table in memory first and then see to the
 * file, so a new value counts even if it can't be saved. Bindings and expressions go to the
 * settings writer and are formatted as file text here; a remote's offsets are written directly,
 * because the caller wants the result.
 */
#include "config/user_config.h"

#include <fmt/format.h>

#include <iostream>
#include <sstream>

#include "config/config_file.h"
#include "config/config_places.h"
#include "config/setting_writer.h"

RuntimeUserConfig::RuntimeUserConfig() = default;

// The initialiser of a local static runs once, and other threads that come meanwhile wait for it,
// so nobody sees a half-loaded object. For the same reason nothing that LoadConfigFile() calls may
// call Get().
RuntimeUserConfig& RuntimeConfigFile::Get() {
  // Never destroyed: other threads read settings until the process is gone.
  static auto& config = *[] {
    auto* loaded = new RuntimeUserConfig;
    LoadConfigFile(*loaded);
    return loaded;
  }();
  return config;
}

void RuntimeConfigFile::LogLoadedConfig() {
  static const bool s_logged = [] {
    const RuntimeUserConfig& config = Get();
    const std::filesystem::path path = ResolveConfigPath();
    std::error_code error;
    std::ostringstream line;  // written at once, or lines of other threads get into it
    line << "[runtime-config] " << PathToUtf8(path);
    if (!ErrorInConfigFile().empty()) {
      line << " not usable; using built-in defaults";
    } else if (std::filesystem::exists(path, error)) {
      line << " loaded";
      const auto width = config.window_width.Stored();
      const auto height = config.window_height.Stored();
      // Shows what is stored, not the fallbacks: with a width of 1280 and no height it prints
      // window=1280x0.
      if (width || height) line << " window=" << width.value_or(0) << 'x' << height.value_or(0);
      for (const AnySetting* setting : config.all) line << setting->LogText();
    } else {
      line << " not found; using built-in defaults";
    }
    line << '\n';
    std::cout << line.str() << std::flush;
    for (const std::string& setting : config.refused) {
      std::cerr << "[runtime-config] " << setting
                << " is set to something that can't be used; the default holds" << std::endl;
    }
    return true;
  }();
  (void)s_logged;
}

bool RuntimeConfigFile::KelvaneKeyboardMouseMode() {
  // Kept from the first call, so a later Set() changes the file but not the mode of this process.
  static const bool mode = Get().keyboard_mouse.Value();
  return mode;
}

void RuntimeConfigFile::SetKelvaneKeys(const std::string& action,
                                       const std::vector<std::string>& bindings) {
  Get().kelvane_keys[action] = bindings;
  WriteSettingSoon("kelvane_keys", action, FormatStrings(bindings));
}

bool RuntimeConfigFile::SetWiiAccelOffsetFor(const std::string& remoteKey,
                                             const std::array<f64, 3>& offset) {
  Get().wii_accel_offsets[remoteKey] = offset;
  // The file gets four decimals, so 0.123456 comes back as 0.1235 at the next start, while the
  // table keeps the full number until then.
  return WriteSetting("controller.wii_accel_offsets", remoteKey,
                      fmt::format("[{:.4f}, {:.4f}, {:.4f}]", offset[0], offset[1], offset[2]));
}

void RuntimeConfigFile::SetControllerExpression(const std::string& key, const std::string& text) {
  Get().controller_expressions[key] = text;
  WriteSettingSoon("controller", key, FormatString(text));
}
