// The setters: first the record, then the file.
#include <fmt/format.h>

#include <iostream>
#include <sstream>

#include "config/accepted_values.h"
#include "config/config_document.h"
#include "platform/atomic_file.h"
#include "runtime_config.h"

namespace fs = std::filesystem;

namespace {

// Six significant digits, without a point where none is needed.
std::string NumberText(f32 value) {
  // The stream's default format gives "0.1" for 0.1f, not the longer digits of the nearest binary
  // number. A whole value such as 2 becomes "2", which is an integer in TOML.
  std::ostringstream text;
  text << value;
  return text.str();
}

// The form of the second test matters: a NaN fails both comparisons and ends as 1, while "value >
// 1 ? 1 : value" would let it through. -0.5 gives 0 and 1.7 gives 1.
f32 ClampVolume(f32 value) {
  if (value < 0) return 0;
  return value < 1 ? value : 1;  // also for what is no number
}

// The record changes first and keeps the new value even when the file can't be written; the result
// speaks only of the file. Field and value must have the same type, as both decide the template's.
// The caller supplies the TOML text because its form differs from setting to setting.
template <typename Value>
bool Store(std::optional<Value>& field, Value value, std::string_view section, std::string_view key,
           const std::string& text) {
  field = std::move(value);
  return RuntimeConfigFile::WriteSetting(section, key, text);
}

// The check comes before Store, so a value outside the list changes neither record nor file and
// gives false without a message. For msaa, 4 is stored and 3 is refused.
template <typename List>
bool StoreChoice(const List& accepted, std::optional<u32>& field, u32 value, std::string_view key) {
  return AcceptedValues::Contains(accepted, value) &&
         Store(field, value, "video", key, std::to_string(value));
}

// The same for texts, which need TOML's quotes where a number is written bare. The comparison is
// exact: "Windowed" is not "windowed".
template <typename List>
bool StoreChoice(const List& accepted, std::optional<std::string>& field, const std::string& value,
                 std::string_view key) {
  return AcceptedValues::Contains(accepted, std::string_view(value)) &&
         Store(field, value, "video", key, RuntimeConfigFile::FormatString(value));
}

bool StoreVolume(std::optional<f32>& field, f32 value, std::string_view key) {
  const f32 volume = ClampVolume(value);
  return Store(field, volume, "audio", key, NumberText(volume));
}

}  // namespace

bool RuntimeConfigFile::WriteSetting(std::string_view section, std::string_view key,
                                     std::string_view value) {
  const fs::path path = ResolveConfigPath();
  // Returns false so that a caller can report and leave in one expression.
  const auto refuse = [&path](const char* what) {
    std::cerr << "[runtime-config] " << what << PathToUtf8(path) << std::endl;
    return false;
  };
  std::string text;
  const std::error_code unread = platform::ReadWholeFile(path, text);
  // Only a file that surely isn't there counts as empty: another one would be lost.
  if (unread && unread != std::errc::no_such_file_or_directory) return refuse("Unable to write ");
  // The new text is made in memory before anything on the disc is touched, so a file that can't be
  // updated stays as it is. A missing file starts from an empty text.
  const auto updated = UpdateSettingText(text, section, key, value);
  if (!updated) return refuse("Not updating invalid ");
  std::error_code ignored;
  fs::create_directories(path.parent_path(), ignored);
  // ReplaceFile returns an error code, so "not" means success here and refuse runs only after a
  // failure.
  return !platform::ReplaceFile(path, *updated) || refuse("Unable to write ");
}

// A window without area is refused before either value changes. The two results are kept in
// variables instead of being joined at once, so the height is stored even when writing the width
// failed.
bool RuntimeConfigFile::SetWindowSize(u32 width, u32 height) {
  if (width == 0 || height == 0) return false;
  const bool first =
      Store(Get().window_width, width, "video", "window_width", std::to_string(width));
  const bool second =
      Store(Get().window_height, height, "video", "window_height", std::to_string(height));
  return first && second;
}

// Negative coordinates are valid, for example on a screen to the left of the main one, so there is
// no check. As with the size, the second value is stored whatever became of the first.
bool RuntimeConfigFile::SetWindowPosition(s32 x, s32 y) {
  const bool first = Store(Get().window_x, x, "video", "window_x", std::to_string(x));
  const bool second = Store(Get().window_y, y, "video", "window_y", std::to_string(y));
  return first && second;
}

bool RuntimeConfigFile::SetResolutionMultiplier(f32 value) {
  return Store(Get().resolution_multiplier, value, "video", "resolution_multiplier",
               NumberText(value));
}

bool RuntimeConfigFile::SetDisplayMode(const std::string& value) {
  return StoreChoice(AcceptedValues::kDisplayMode, Get().display_mode, value, "display_mode");
}

bool RuntimeConfigFile::SetGraphicsApi(const std::string& value) {
  return StoreChoice(AcceptedValues::kGraphicsApi, Get().graphics_api, value, "graphics_api");
}

// 240 is refused here, although ReadSettings turns it into 180 when it stands in a file.
bool RuntimeConfigFile::SetFrameInterpolationFps(u32 value) {
  return StoreChoice(AcceptedValues::kFrameInterpolationFps, Get().frame_interpolation_fps, value,
                     "frame_interpolation_fps");
}

bool RuntimeConfigFile::SetMsaa(u32 value) {
  return StoreChoice(AcceptedValues::kMsaa, Get().msaa, value, "msaa");
}

bool RuntimeConfigFile::SetAnisotropicFiltering(u32 value) {
  return StoreChoice(AcceptedValues::kAnisotropicFiltering, Get().anisotropic_filtering, value,
                     "anisotropic_filtering");
}

bool RuntimeConfigFile::SetTextureUpscale(u32 value) {
  return StoreChoice(AcceptedValues::kTextureUpscale, Get().texture_upscale, value,
                     "texture_upscale");
}

bool RuntimeConfigFile::SetTextureUpscaleMaxSize(u32 value) {
  return StoreChoice(AcceptedValues::kTextureUpscaleMaxSize, Get().texture_upscale_max_size, value,
                     "texture_upscale_max_size");
}

bool RuntimeConfigFile::SetTextureUpscaleSharpen(f32 value) {
  // Written as a negation so that NaN, which fails both comparisons, is refused too. Unlike a
  // volume, a value out of range is not clamped.
  if (!(value >= 0 && value <= 1)) return false;
  // The file gets two decimals while the record keeps the full value: 0.333 is read back as 0.33
  // at the next start.
  return Store(Get().texture_upscale_sharpen, value, "video", "texture_upscale_sharpen",
               fmt::format("{:.2f}", value));
}

bool RuntimeConfigFile::SetDisabledPostProcessingPaths(u32 mask) {
  // TOML wants a small x in the prefix, so it is spelled out: 16 becomes 0x10, where the format's
  // own "#X" would give 0X10.
  return Store(Get().disabled_post_processing_paths, mask, "video",
               "disabled_post_processing_paths", fmt::format("0x{:X}", mask));
}

// This setter and the four below differ only in field and key. StoreVolume clamps, so false means
// that the file was not written.
bool RuntimeConfigFile::SetAudioVolume(f32 value) {
  return StoreVolume(Get().volume, value, "volume");
}
bool RuntimeConfigFile::SetMusicVolume(f32 value) {
  return StoreVolume(Get().music_volume, value, "music_volume");
}
bool RuntimeConfigFile::SetSoundEffectsVolume(f32 value) {
  return StoreVolume(Get().sound_effects_volume, value, "sound_effects_volume");
}
bool RuntimeConfigFile::SetUiVolume(f32 value) {
  return StoreVolume(Get().ui_volume, value, "ui_volume");
}
bool RuntimeConfigFile::SetVoicesVolume(f32 value) {
  return StoreVolume(Get().voices_volume, value, "voices_volume");
}

bool RuntimeConfigFile::SetMuteHotkey(s32 key) {
  return Store(Get().mute_key, key, "audio", "mute_key", std::to_string(key));
}

bool RuntimeConfigFile::SetControllerButton(u32 index, const std::string& text) {
  // The index selects both the field and the key, so the two arrays must keep the same order: 4 is
  // "start" in the list of keys. The check comes before either is used.
  if (index >= std::size(kControllerButtonKeys)) return false;
  return Store(Get().controller_buttons[index], text, "controller", kControllerButtonKeys[index],
               FormatString(text));
}

// Adds the expression or replaces the one there. The key is written as given, and
// ReadControllerTables picks up only keys that start with "expr_", so the caller must include that
// prefix.
bool RuntimeConfigFile::SetControllerExpression(const std::string& key, const std::string& text) {
  Get().controller_expressions[key] = text;
  return WriteSetting("controller", key, FormatString(text));
}

// Writes the list of three numbers that ReadAccelerometerOffsets asks for, under the remote's key
// in the sub-table. The file gets four decimals, 0.123456 as 0.1235, while the record keeps the
// full values until the next start.
bool RuntimeConfigFile::SetWiiAccelOffsetFor(const std::string& remoteKey, f64 x, f64 y, f64 z) {
  Get().wii_accel_offsets[remoteKey] = {x, y, z};
  return WriteSetting("controller.wii_accel_offsets", remoteKey,
                      fmt::format("[{:.4f}, {:.4f}, {:.4f}]", x, y, z));
}

// The record holds the same text that goes to the file. FormatString is needed because a backslash
// in a path would start an escape inside TOML's double quotes.
bool RuntimeConfigFile::SetKelvaneIsoPath(const fs::path& path) {
  const std::string text = PathToUtf8(path);
  return Store(Get().iso_path, text, "paths", "iso_path", FormatString(text));
}

bool RuntimeConfigFile::SetKelvaneSoundMode(const std::string& value) {
  return Store(Get().sound_mode, value, "kelvane", "sound_mode", FormatString(value));
}

// The member pointer lets one setter serve the float options of [kelvane]. Nothing here ties it to
// the key, so the caller must pass two that belong together; otherwise the record and the file
// would change different settings.
bool RuntimeConfigFile::SetKelvaneFloatOption(std::optional<f32> RuntimeUserConfig::*option,
                                              std::string_view key, f32 value) {
  return Store(Get().*option, value, "kelvane", key, NumberText(value));
}
