#include "config/config_document.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <iostream>
#include <limits>
#include <span>

#include "config/accepted_values.h"

namespace {

using Config = RuntimeUserConfig;

struct BoolKey {
  const char* section;
  const char* key;
  std::optional<bool> Config::*field;
};

constexpr BoolKey kBoolKeys[] = {
    {"video", "widescreen", &Config::widescreen},
    {"video", "force_16_9", &Config::force_16_9},
    {"video", "metalfx_spatial_upscaling", &Config::metalfx_spatial_upscaling},
    {"video", "skip_unready_pipelines", &Config::skip_unready_pipelines},
    {"video", "disable_copy_filter", &Config::disable_copy_filter},
    {"video", "texture_replacements", &Config::texture_replacements},
    {"video", "texture_dumps", &Config::texture_dumps},
    {"video", "per_pixel_lighting", &Config::per_pixel_lighting},
    {"video", "show_fps", &Config::show_fps},
    {"audio", "muted", &Config::muted},
    {"audio", "mix_worker", &Config::mix_worker},
    {"audio", "attenuate_music_when_media_plays", &Config::attenuate_music_when_media_plays},
    {"kelvane", "hide_cursor", &Config::hide_cursor},
    {"kelvane", "mouse_look", &Config::mouse_look},
    {"kelvane", "mouse_look_invert_y", &Config::mouse_look_invert_y},
    {"kelvane", "raw_pointer", &Config::raw_pointer},
    {"kelvane", "keyboard_mouse", &Config::keyboard_mouse},
    {"kelvane", "present_queue_limit", &Config::present_queue_limit},
    {"kelvane", "gpu_thread", &Config::gpu_thread},
    {"kelvane", "ochre_decode_thread", &Config::ochre_decode_thread},
    {"kelvane", "overlap_encode", &Config::overlap_encode},
    {"kelvane", "lazy_end_drain", &Config::lazy_end_drain},
    {"kelvane", "present_on_copy", &Config::present_on_copy},
    {"kelvane", "host_audio_resampler", &Config::host_audio_resampler},
    {"kelvane", "parallel_texture_decode", &Config::parallel_texture_decode},
    {"kelvane", "show_performance_panel", &Config::show_performance_panel},
    {"kelvane", "check_updates", &Config::check_updates},
    {"kelvane", "skip_intro", &Config::skip_intro},
    {"kelvane", "fast_disc_reads", &Config::fast_disc_reads},
    {"kelvane", "async_disc_reads", &Config::async_disc_reads},
    {"kelvane", "gpu_texture_decode", &Config::gpu_texture_decode},
    {"kelvane", "keyboard_icons", &Config::keyboard_icons},
    {"kelvane", "wiimote_battery_full", &Config::wiimote_battery_full},
    {"controller", "wii_remotes", &Config::wii_remotes},
    {"controller", "wii_continuous_scan", &Config::wii_continuous_scan},
    {"controller", "wii_accel_trace", &Config::wii_accel_trace},
    {"controller", "rumble", &Config::rumble},
    {"network", "enabled", &Config::network_enabled},
    {"discord", "enabled", &Config::discord_enabled},
};

struct SignedKey {
  const char* section;
  const char* key;
  std::optional<s32> Config::*field;
};

constexpr SignedKey kSignedKeys[] = {
    {"video", "window_x", &Config::window_x},
    {"video", "window_y", &Config::window_y},
    {"audio", "mute_key", &Config::mute_key},
};

struct UnsignedKey {
  const char* section;
  const char* key;
  std::optional<u32> Config::*field;
  std::span<const u32> accepted;  // empty: all but 0
};

constexpr UnsignedKey kUnsignedKeys[] = {
    {"video", "window_width", &Config::window_width, {}},
    {"video", "window_height", &Config::window_height, {}},
    {"video", "frame_interpolation_fps", &Config::frame_interpolation_fps,
     AcceptedValues::kFrameInterpolationFps},
    {"video", "msaa", &Config::msaa, AcceptedValues::kMsaa},
    {"video", "anisotropic_filtering", &Config::anisotropic_filtering,
     AcceptedValues::kAnisotropicFiltering},
    {"video", "texture_upscale", &Config::texture_upscale, AcceptedValues::kTextureUpscale},
    {"video", "texture_upscale_max_size", &Config::texture_upscale_max_size,
     AcceptedValues::kTextureUpscaleMaxSize},
    {"video", "disabled_post_processing_paths", &Config::disabled_post_processing_paths,
     AcceptedValues::kDisabledPostProcessingPaths},
};

enum class FloatRange { Any, ZeroToOne, ResolutionMultiplier };

struct FloatKey {
  const char* section;
  const char* key;
  std::optional<f32> Config::*field;
  FloatRange range;
};

constexpr FloatKey kFloatKeys[] = {
    {"video", "resolution_multiplier", &Config::resolution_multiplier,
     FloatRange::ResolutionMultiplier},
    {"video", "texture_upscale_sharpen", &Config::texture_upscale_sharpen, FloatRange::ZeroToOne},
    {"audio", "volume", &Config::volume, FloatRange::ZeroToOne},
    {"audio", "music_volume", &Config::music_volume, FloatRange::ZeroToOne},
    {"audio", "sound_effects_volume", &Config::sound_effects_volume, FloatRange::ZeroToOne},
    {"audio", "ui_volume", &Config::ui_volume, FloatRange::ZeroToOne},
    {"audio", "voices_volume", &Config::voices_volume, FloatRange::ZeroToOne},
    {"kelvane", "mouse_look_sensitivity", &Config::mouse_look_sensitivity, FloatRange::Any},
    {"kelvane", "mouse_look_smoothing", &Config::mouse_look_smoothing, FloatRange::Any},
    {"kelvane", "mouse_look_hint_scale", &Config::mouse_look_hint_scale, FloatRange::Any},
    {"kelvane", "mouse_look_hint_x", &Config::mouse_look_hint_x, FloatRange::Any},
    {"kelvane", "mouse_look_hint_y", &Config::mouse_look_hint_y, FloatRange::Any},
};

struct StringKey {
  const char* section;
  const char* key;
  std::optional<std::string> Config::*field;
  std::span<const std::string_view> accepted;  // empty: any text
};

constexpr StringKey kStringKeys[] = {
    {"video", "graphics_api", &Config::graphics_api, AcceptedValues::kGraphicsApi},
    {"video", "display_mode", &Config::display_mode, AcceptedValues::kDisplayMode},
    {"kelvane", "sound_mode", &Config::sound_mode, AcceptedValues::kSoundMode},
    {"discord", "client_id", &Config::client_id, {}},
    {"paths", "nand_root", &Config::nand_root, {}},
    {"paths", "dvd_root", &Config::dvd_root, {}},
    {"paths", "iso_path", &Config::iso_path, {}},
    {"paths", "common_key", &Config::common_key, {}},
    {"paths", "tinselback_root", &Config::tinselback_root, {}},
};

// Null when the table or the key is missing, or `table` is none.
const toml::value* Find(const toml::value& table, std::string_view key) {
  if (!table.is_table()) return nullptr;
  const auto found = table.as_table().find(std::string(key));
  return found == table.as_table().end() ? nullptr : &found->second;
}

const toml::value* Find(const toml::value& document, std::string_view section,
                        std::string_view key) {
  const toml::value* table = Find(document, section);
  return table ? Find(*table, key) : nullptr;
}

std::optional<f64> Number(const toml::value& value) {
  if (value.is_floating()) return value.as_floating();
  if (value.is_integer()) return static_cast<f64>(value.as_integer());
  return std::nullopt;
}

template <typename Integer>
std::optional<Integer> IntegerWithin(const toml::value& value) {
  if (!value.is_integer()) return std::nullopt;
  const s64 number = value.as_integer();
  if (number < s64{std::numeric_limits<Integer>::min()} ||
      number > s64{std::numeric_limits<Integer>::max()}) {
    return std::nullopt;
  }
  return static_cast<Integer>(number);
}

std::optional<u32> ReadUnsigned(const UnsignedKey& key, const toml::value& value) {
  const auto number = IntegerWithin<u32>(value);
  if (!number) return std::nullopt;
  if (key.accepted.empty()) return *number != 0 ? number : std::nullopt;
  return AcceptedValues::Contains(key.accepted, *number) ? number : std::nullopt;
}

std::optional<f32> ReadFloat(const FloatKey& key, const toml::value& value) {
  const auto number = Number(value);
  if (!number || std::abs(*number) > f64{std::numeric_limits<f32>::max()}) return std::nullopt;
  const f32 result = static_cast<f32>(*number);
  switch (key.range) {
    case FloatRange::Any: return result;
    case FloatRange::ZeroToOne:
      return result >= 0 && result <= 1 ? std::optional(result) : std::nullopt;
    case FloatRange::ResolutionMultiplier:
      return AcceptedValues::Contains(AcceptedValues::kResolutionMultiplier, result)
                 ? std::optional(result)
                 : std::nullopt;
  }
  return std::nullopt;
}

std::optional<std::string> ReadString(const StringKey& key, const toml::value& value) {
  if (!value.is_string()) return std::nullopt;
  const std::string& text = value.as_string();
  if (key.accepted.empty() || AcceptedValues::Contains(key.accepted, std::string_view(text))) {
    return text;
  }
  if (key.field == &Config::graphics_api) {
    std::cerr << "[runtime] Unknown video.graphics_api=\"" << text
              << "\", using the automatic backend" << std::endl;
  }
  return std::nullopt;
}

void ReadScalars(Config& config, const toml::value& document) {
  for (const BoolKey& key : kBoolKeys) {
    const toml::value* value = Find(document, key.section, key.key);
    if (value && value->is_boolean()) config.*key.field = value->as_boolean();
  }
  for (const SignedKey& key : kSignedKeys) {
    const toml::value* value = Find(document, key.section, key.key);
    if (value) config.*key.field = IntegerWithin<s32>(*value);
  }
  for (const UnsignedKey& key : kUnsignedKeys) {
    const toml::value* value = Find(document, key.section, key.key);
    if (value) config.*key.field = ReadUnsigned(key, *value);
  }
  for (const FloatKey& key : kFloatKeys) {
    const toml::value* value = Find(document, key.section, key.key);
    if (value) config.*key.field = ReadFloat(key, *value);
  }
  for (const StringKey& key : kStringKeys) {
    const toml::value* value = Find(document, key.section, key.key);
    if (value) config.*key.field = ReadString(key, *value);
  }
  // An earlier version offered 240 images a second; its files mean the highest rate there is.
  const toml::value* rate = Find(document, "video", "frame_interpolation_fps");
  if (rate && rate->is_integer() && rate->as_integer() == 240) config.frame_interpolation_fps = 180;
}

void ReadAccelerometerOffsets(Config& config, const toml::value& controller) {
  for (const char* key : {"wii_accel_offset_x", "wii_accel_offset_y", "wii_accel_offset_z"}) {
    const toml::value* value = Find(controller, key);
    if (value && value->is_floating() && value->as_floating() != 0.0) {
      config.legacy_wii_accel_offset = true;
    }
  }
  const toml::value* offsets = Find(controller, "wii_accel_offsets");
  if (!offsets || !offsets->is_table()) return;
  for (const auto& [remote, value] : offsets->as_table()) {
    if (!value.is_array() || value.as_array().size() != 3) continue;
    std::array<f64, 3> axes{};
    bool complete = true;
    for (size_t i = 0; i < 3; ++i) {
      const auto number = Number(value.as_array()[i]);
      complete = complete && number;
      axes[i] = number.value_or(0);
    }
    if (complete) config.wii_accel_offsets[remote] = axes;
  }
}

void ReadController(Config& config, const toml::value& controller) {
  if (!controller.is_table()) return;
  for (size_t i = 0; i < config.controller_buttons.size(); ++i) {
    const toml::value* value = Find(controller, kControllerButtonKeys[i]);
    if (value && value->is_string()) config.controller_buttons[i] = value->as_string();
  }
  for (const auto& [key, value] : controller.as_table()) {
    if (key.starts_with("expr_") && value.is_string()) {
      config.controller_expressions[key] = value.as_string();
    }
  }
  ReadAccelerometerOffsets(config, controller);
}

void ReadKeyBindings(Config& config, const toml::value& actions) {
  if (!actions.is_table()) return;
  for (const auto& [action, value] : actions.as_table()) {
    if (!value.is_array()) {
      std::cerr << "[runtime-config] [kelvane_keys] " << action << ": not a list like [\"Space\"]; "
                << "using the default\n";
      continue;
    }
    std::vector<std::string>& bindings = config.kelvane_keys[action];
    for (const toml::value& binding : value.as_array()) {
      if (binding.is_string()) bindings.push_back(binding.as_string());
    }
  }
}

void AppendTrimmed(std::vector<std::string>& roots, std::string_view text) {
  const auto isSpace = [](char character) {
    return std::isspace(static_cast<unsigned char>(character)) != 0;
  };
  while (!text.empty() && isSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && isSpace(text.back())) text.remove_suffix(1);
  if (!text.empty()) roots.emplace_back(text);
}

void ReadOverlayRoots(Config& config, const toml::value& value) {
  if (value.is_string()) return AppendOverlayRoots(config, value.as_string());
  if (!value.is_array()) return;
  const auto& roots = value.as_array();
  // One wrong element spoils the list: half of a patch set is worse than none.
  if (!std::all_of(roots.begin(), roots.end(), [](const auto& root) { return root.is_string(); })) {
    return;
  }
  for (const toml::value& root : roots) AppendTrimmed(config.overlay_roots, root.as_string());
}

}  // namespace

void AppendOverlayRoots(RuntimeUserConfig& config, std::string_view text) {
  for (size_t end = 0; end != std::string_view::npos;) {
    end = text.find(';');
    AppendTrimmed(config.overlay_roots, text.substr(0, end));
    if (end != std::string_view::npos) text.remove_prefix(end + 1);
  }
}

RuntimeUserConfig ParseConfigDocument(const toml::value& document) {
  RuntimeUserConfig config;
  ReadScalars(config, document);
  if (const toml::value* controller = Find(document, "controller")) {
    ReadController(config, *controller);
  }
  if (const toml::value* actions = Find(document, "kelvane_keys")) {
    ReadKeyBindings(config, *actions);
  }
  if (const toml::value* roots = Find(document, "paths", "overlay_roots")) {
    ReadOverlayRoots(config, *roots);
  }
  return config;
}
