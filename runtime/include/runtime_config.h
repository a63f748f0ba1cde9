// The player's settings: where Config.toml lies, what it says, and how single keys are written
// back.
//
// A field is set only when the file holds an acceptable value for it; every reader decides what
// an unset field means to it. RuntimeConfigFile::Get() loads the file on first use, from any
// thread. The record has no lock: readers on all threads read it, the setters run on the main
// thread only.
#pragma once

#include <array>
#include <filesystem>
#include <istream>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

// One field for each key, named after it. Where two sections have a key of the same name, the
// section's name stands in front.
struct RuntimeUserConfig {
  // [video]
  std::optional<bool> widescreen;
  std::optional<bool> force_16_9;
  std::optional<s32> window_x;
  std::optional<s32> window_y;
  std::optional<u32> window_width;
  std::optional<u32> window_height;
  std::optional<f32> resolution_multiplier;
  std::optional<std::string> graphics_api;
  std::optional<std::string> display_mode;
  std::optional<u32> frame_interpolation_fps;
  std::optional<bool> metalfx_spatial_upscaling;
  std::optional<bool> skip_unready_pipelines;
  std::optional<bool> disable_copy_filter;
  std::optional<bool> texture_replacements;
  std::optional<bool> texture_dumps;
  std::optional<u32> msaa;
  std::optional<u32> anisotropic_filtering;
  std::optional<bool> per_pixel_lighting;
  std::optional<u32> texture_upscale;
  std::optional<u32> texture_upscale_max_size;
  std::optional<f32> texture_upscale_sharpen;
  std::optional<bool> show_fps;
  std::optional<u32> disabled_post_processing_paths;

  // [audio]
  std::optional<f32> volume;
  std::optional<f32> music_volume;
  std::optional<f32> sound_effects_volume;
  std::optional<f32> ui_volume;
  std::optional<f32> voices_volume;
  std::optional<bool> muted;
  std::optional<bool> mix_worker;
  std::optional<bool> attenuate_music_when_media_plays;

  // [kelvane]
  std::optional<std::string> sound_mode;
  std::optional<bool> hide_cursor;
  std::optional<bool> mouse_look;
  std::optional<f32> mouse_look_sensitivity;
  std::optional<bool> mouse_look_invert_y;
  std::optional<f32> mouse_look_smoothing;
  std::optional<f32> mouse_look_hint_scale;
  std::optional<f32> mouse_look_hint_x;
  std::optional<f32> mouse_look_hint_y;
  std::optional<bool> raw_pointer;
  std::optional<bool> keyboard_mouse;
  std::optional<bool> present_queue_limit;
  std::optional<bool> gpu_thread;
  std::optional<bool> ochre_decode_thread;
  std::optional<bool> overlap_encode;
  std::optional<bool> lazy_end_drain;
  std::optional<bool> present_on_copy;
  std::optional<bool> host_audio_resampler;
  std::optional<bool> parallel_texture_decode;
  std::optional<bool> show_performance_panel;
  std::optional<bool> check_updates;
  std::optional<bool> skip_intro;
  std::optional<bool> fast_disc_reads;
  std::optional<bool> async_disc_reads;
  std::optional<bool> gpu_texture_decode;
  std::optional<bool> keyboard_icons;
  std::optional<bool> wiimote_battery_full;

  // [kelvane_keys]: the bindings of each action
  std::map<std::string, std::vector<std::string>> kelvane_keys;

  // [controller]
  std::optional<bool> wii_remotes;
  std::optional<bool> wii_continuous_scan;
  std::map<std::string, std::array<f64, 3>> wii_accel_offsets;  // by remote
  bool legacy_wii_accel_offset = false;  // an old calibration, shared by all remotes, is present
  std::optional<bool> wii_accel_trace;

  // [network], [discord]
  std::optional<bool> network_enabled;
  std::optional<bool> discord_enabled;
  std::optional<std::string> client_id;

  // [paths], as written; see the Resolve functions
  std::optional<std::string> nand_root;
  std::optional<std::string> dvd_root;
  std::optional<std::string> iso_path;
  std::optional<std::string> common_key;  // file with the console's key for encrypted images
  std::optional<std::string> tinselback_root;
  std::vector<std::string> overlay_roots;

  // [controller] a, b, x, y, start, z, l, r, up, down, left, right
  std::array<std::optional<std::string>, 12> controller_buttons;
  std::optional<bool> rumble;
  std::optional<s32> mute_key;                                // [audio]
  std::map<std::string, std::string> controller_expressions;  // by whole key, "expr_" included
};

class RuntimeConfigFile {
 public:
  RuntimeConfigFile() = delete;

  // --- The record ---

  static RuntimeUserConfig& Get();
  // Prints once what was loaded from where.
  static void LogLoadedConfig();
  // Reads without keeping. A syntax error gives one line on standard error and an empty record.
  static RuntimeUserConfig LoadConfigFile();
  static RuntimeUserConfig ParseConfig(std::istream& stream, const std::string& sourceName);

  // --- Places ---

  static std::optional<std::filesystem::path> ExecutableDirectory();
  // The folder with portable.txt: the program's own or one of the four above it.
  static std::optional<std::filesystem::path> PortableRootDirectory();
  // Where all data of this user lives. Not created here.
  static std::filesystem::path ApplicationDataDirectory();
  static std::filesystem::path ResolveConfigPath();
  // Creates the folder and a default Config.toml when there is none.
  static void EnsureConfigFile();

  static std::string PathToUtf8(const std::filesystem::path& path);
  static std::filesystem::path PathFromUtf8(std::string_view text);
  // Absolute texts stay, others are meant relative to the base. "\" separates like "/".
  static std::filesystem::path ResolveRelativeTo(const std::filesystem::path& base,
                                                 std::string_view text);
  // The base is the folder of Config.toml. An empty text gives an empty path.
  static std::filesystem::path ResolveRelativeToConfig(std::string_view text);
  // The extracted disc folder; empty when not configured.
  static std::filesystem::path ResolvedDvdRoot();
  // The disc image to open: the configured one, else the first in the image folder, else empty.
  static std::filesystem::path ResolvedKelvaneIsoPath();
  static std::filesystem::path KelvaneGameImageDirectory();
  // With the dot, in any case.
  static bool IsSupportedDiscImageExtension(const std::filesystem::path& extension);

  // --- Single values ---

  static bool DiscordPresenceEnabled(bool fallback);
  // True, with both written, only when both coordinates are configured.
  static bool WindowPosition(s32& x, s32& y);
  static f32 TextureUpscaleSharpen(f32 fallback);
  static std::optional<std::array<f64, 3>> WiiAccelOffsetFor(const std::string& remoteKey);
  // `key` is the whole key, "expr_" included. Empty when there is none.
  static std::string ControllerExpression(const std::string& key);
  // A switch that an environment variable of exactly "0" or "1" overrides.
  static bool KelvaneOption(std::optional<bool> RuntimeUserConfig::*option, const char* variable,
                            bool fallback);
  // Whether keyboard and mouse play the remote; decided once per process.
  static bool KelvaneKeyboardMouseMode();

  // --- Writing back (main thread) ---

  // Sets one key in Config.toml; comments, order and number formats of the file survive.
  // `section` may name a sub-table ("controller.wii_accel_offsets"); `value` is TOML text.
  // False, with a line on standard error, when the file is not valid TOML or can't be written.
  static bool WriteSetting(std::string_view section, std::string_view key, std::string_view value);
  // The same on text in memory; no value when the key can't be set.
  static std::optional<std::string> UpdateSettingText(const std::string& text,
                                                      std::string_view section,
                                                      std::string_view key, std::string_view value);
  // As a TOML string in double quotes.
  static std::string FormatString(std::string_view text);

  // The setters update the record, then the file. False when the value is refused (nothing
  // changes then) or the file could not be written (the record keeps the new value).
  static bool SetWindowSize(u32 width, u32 height);
  static bool SetWindowPosition(s32 x, s32 y);
  static bool SetResolutionMultiplier(f32 value);
  static bool SetDisplayMode(const std::string& value);
  static bool SetGraphicsApi(const std::string& value);
  static bool SetFrameInterpolationFps(u32 value);
  static bool SetMsaa(u32 value);
  static bool SetAnisotropicFiltering(u32 value);
  static bool SetTextureUpscale(u32 value);
  static bool SetTextureUpscaleMaxSize(u32 value);
  static bool SetTextureUpscaleSharpen(f32 value);
  static bool SetDisabledPostProcessingPaths(u32 mask);
  static bool SetAudioVolume(f32 value);
  static bool SetMusicVolume(f32 value);
  static bool SetSoundEffectsVolume(f32 value);
  static bool SetUiVolume(f32 value);
  static bool SetVoicesVolume(f32 value);
  static bool SetMuteHotkey(s32 key);
  static bool SetControllerButton(u32 index, const std::string& text);
  static bool SetControllerExpression(const std::string& key, const std::string& text);
  static bool SetWiiAccelOffsetFor(const std::string& remoteKey, f64 x, f64 y, f64 z);
  static bool SetKelvaneIsoPath(const std::filesystem::path& path);
  static bool SetKelvaneSoundMode(const std::string& value);
  static bool SetKelvaneFloatOption(std::optional<f32> RuntimeUserConfig::*option,
                                    std::string_view key, f32 value);
};
