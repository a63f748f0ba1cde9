// Creating and loading Config.toml, and the values in it.
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <sstream>

#include "config/config_document.h"
#include "config/default_config.h"
#include "platform/atomic_file.h"
#include "runtime_config.h"

namespace fs = std::filesystem;

namespace {

void LogBool(std::ostream& line, const char* name, const std::optional<bool>& value) {
  if (value) line << ' ' << name << '=' << (*value ? "true" : "false");
}

template <typename Value>
void LogValue(std::ostream& line, const char* name, const std::optional<Value>& value) {
  if (value) line << ' ' << name << '=' << *value;
}

void LogSettings(std::ostream& line, const RuntimeUserConfig& config) {
  LogBool(line, "widescreen", config.widescreen);
  if (config.window_width || config.window_height) {
    line << " window=" << config.window_width.value_or(0) << 'x'
         << config.window_height.value_or(0);
  }
  LogValue(line, "resolution_multiplier", config.resolution_multiplier);
  LogValue(line, "dvd_root", config.dvd_root);
  LogValue(line, "graphics_api", config.graphics_api);
  LogValue(line, "frame_interpolation_fps", config.frame_interpolation_fps);
  LogBool(line, "skip_unready_pipelines", config.skip_unready_pipelines);
  LogBool(line, "disable_copy_filter", config.disable_copy_filter);
  LogBool(line, "show_fps", config.show_fps);
  LogBool(line, "texture_replacements", config.texture_replacements);
  LogBool(line, "texture_dumps", config.texture_dumps);
  LogValue(line, "audio_volume", config.volume);
  LogBool(line, "audio_muted", config.muted);
  LogBool(line, "network_enabled", config.network_enabled);
  LogBool(line, "discord_enabled", config.discord_enabled);
  LogValue(line, "nand_root", config.nand_root);
  LogValue(line, "tinselback_root", config.tinselback_root);
}

// The defaults that a portable installation brings along; the built-in text without them.
std::string InitialText() {
  if (const auto root = RuntimeConfigFile::PortableRootDirectory()) {
    const fs::path seed = *root / "Config.default.toml";
    std::string text;
    if (!platform::ReadWholeFile(seed, text)) return text;
  }
  return kDefaultConfigText;
}

// "Config.toml:3: what is wrong there": the parser's own text is a drawing of several lines.
std::string DescribeError(const toml::syntax_error& error, const std::string& sourceName) {
  if (error.errors().empty()) return error.what();
  const toml::error_info& first = error.errors().front();
  std::string place = sourceName;
  if (!first.locations().empty()) {
    place += ":" + std::to_string(first.locations().front().first.first_line_number());
  }
  return place + ": " + first.title();
}

}  // namespace

RuntimeUserConfig& RuntimeConfigFile::Get() {
  // Never destroyed: other threads read settings until the process is gone.
  static auto& config = *new RuntimeUserConfig(LoadConfigFile());
  return config;
}

void RuntimeConfigFile::EnsureConfigFile() {
  const fs::path path = ResolveConfigPath();
  std::error_code error;
  fs::create_directories(path.parent_path(), error);
  // Only a file that surely isn't there is created; one that can't be inspected is the player's.
  if (error || fs::symlink_status(path, error).type() != fs::file_type::not_found) return;
  platform::CreateFileExclusively(path, InitialText());
}

RuntimeUserConfig RuntimeConfigFile::LoadConfigFile() {
  EnsureConfigFile();
  const fs::path path = ResolveConfigPath();
  std::ifstream file(path, std::ios::binary);
  return file ? ParseConfig(file, PathToUtf8(path)) : RuntimeUserConfig{};
}

RuntimeUserConfig RuntimeConfigFile::ParseConfig(std::istream& stream,
                                                 const std::string& sourceName) {
  std::string error;
  try {
    return ParseConfigDocument(toml::parse(stream, sourceName));
  } catch (const toml::syntax_error& syntax) {
    error = DescribeError(syntax, sourceName);
  } catch (const std::exception& other) {
    error = other.what();
  }
  std::cerr << "[runtime-config] Invalid TOML; using built-in defaults: " << error << std::endl;
  return {};
}

void RuntimeConfigFile::LogLoadedConfig() {
  static const bool s_logged = [] {
    const RuntimeUserConfig& config = Get();
    const fs::path path = ResolveConfigPath();
    std::error_code error;
    std::ostringstream line;  // written at once, or lines of other threads get into it
    line << "[runtime-config] " << PathToUtf8(path);
    if (fs::exists(path, error)) {
      line << " loaded";
      LogSettings(line, config);
    } else {
      line << " not found; using built-in defaults";
    }
    line << '\n';
    std::cout << line.str() << std::flush;
    return true;
  }();
  (void)s_logged;
}

bool RuntimeConfigFile::DiscordPresenceEnabled(bool fallback) {
  return Get().discord_enabled.value_or(fallback);
}

bool RuntimeConfigFile::WindowPosition(s32& x, s32& y) {
  const RuntimeUserConfig& config = Get();
  if (!config.window_x || !config.window_y) return false;
  x = *config.window_x;
  y = *config.window_y;
  return true;
}

f32 RuntimeConfigFile::TextureUpscaleSharpen(f32 fallback) {
  return Get().texture_upscale_sharpen.value_or(fallback);
}

std::optional<std::array<f64, 3>> RuntimeConfigFile::WiiAccelOffsetFor(
    const std::string& remoteKey) {
  const auto& offsets = Get().wii_accel_offsets;
  const auto found = offsets.find(remoteKey);
  return found == offsets.end() ? std::nullopt : std::optional(found->second);
}

std::string RuntimeConfigFile::ControllerExpression(const std::string& key) {
  const auto& expressions = Get().controller_expressions;
  const auto found = expressions.find(key);
  return found == expressions.end() ? "" : found->second;
}

bool RuntimeConfigFile::KelvaneOption(std::optional<bool> RuntimeUserConfig::*option,
                                      const char* variable, bool fallback) {
  if (const char* value = std::getenv(variable)) {
    if (std::string_view(value) == "0") return false;
    if (std::string_view(value) == "1") return true;
  }
  return (Get().*option).value_or(fallback);
}

bool RuntimeConfigFile::KelvaneKeyboardMouseMode() {
  static const bool mode =
      KelvaneOption(&RuntimeUserConfig::keyboard_mouse, "OXBARROW_KELVANE_KEYBOARD_MOUSE", true);
  return mode;
}
