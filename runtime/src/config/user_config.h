// The player's settings, as Config.toml has them.
//
//   RuntimeConfigFile::Get().msaa.Value()   what counts now
//   RuntimeConfigFile::Get().msaa.Set(4)    changes it, in the running system and in the file
//
// A new setting is one new line here, and its reader.
#pragma once

#include <array>
#include <limits>
#include <map>
#include <string>
#include <vector>

#include "config/setting.h"

// Members are built from top to bottom, and that order carries weight: the list comes first
// because each section takes a reference to it, and a section stands above the settings that name
// it. The list holds pointers to settings inside this object, so a copy of the object would still
// list those of the original; work with the reference from Get().
struct RuntimeUserConfig {
  // Defined in the source file, so that the long construction of all members is compiled there and
  // not in every file that includes this one.
  RuntimeUserConfig();

  // Begins at 1 because a window side of 0 is no size that a window could open with. The upper end
  // is the largest u32, so in effect only 0 is kept out.
  static constexpr std::pair<u32, u32> kPositive{1, std::numeric_limits<u32>::max()};
  // 0 is silence and 1 is full volume.
  static constexpr std::pair<f32, f32> kVolume{0, 1};

  // In the order below, which is that of a new file.
  std::vector<AnySetting*> all;

  // A section ties its settings to the table of that name in the file: the key msaa below is
  // video.msaa there.
  SettingSection video{all, "video"};
  Setting<bool> widescreen{video,
                           {.key = "widescreen", .fallback = true, .logged = true, .listed = true}};
  Setting<bool> force_16_9{video, {.key = "force_16_9", .listed = true}};
  // 0: as large as the window
  Setting<f32> resolution_multiplier{video,
                                     {.key = "resolution_multiplier",
                                      .fallback = 1,
                                      .choices = {0, 1, 1.5f, 2, 3, 4, 6, 8},
                                      .logged = true,
                                      .listed = true}};
  // Only these three values are accepted. A file that says 144 doesn't get the nearest one; the
  // default holds.
  Setting<u32> frame_interpolation_fps{video,
                                       {.key = "frame_interpolation_fps",
                                        .choices = {0, 120, 180},
                                        .logged = true,
                                        .listed = true}};
  // The place and size of the window are noted only while it is neither borderless nor exclusive,
  // so the numbers under window_x and its neighbours are those of the windowed mode.
  Setting<std::string> display_mode{video,
                                    {.key = "display_mode",
                                     .fallback = "windowed",
                                     .choices = {"windowed", "borderless", "exclusive"},
                                     .listed = true}};
  // The words must be among the choices. Anything else in the file, such as opengl, leaves auto in
  // force.
  Setting<std::string> graphics_api{video,
                                    {.key = "graphics_api",
                                     .fallback = "auto",
                                     .choices = {"auto", "d3d12", "vulkan"},
                                     .logged = true,
                                     .listed = true}};
  Setting<bool> skip_unready_pipelines{
      video, {.key = "skip_unready_pipelines", .logged = true, .listed = true}};
  Setting<bool> disable_copy_filter{
      video, {.key = "disable_copy_filter", .fallback = true, .logged = true, .listed = true}};
  // AtOnce marks a setting whose change counts while the game runs, without a restart.
  Setting<bool> show_fps{video,
                         {.key = "show_fps",
                          .fallback = true,
                          .effect = TakesEffect::AtOnce,
                          .logged = true,
                          .listed = true}};
  Setting<bool> texture_replacements{
      video,
      {.key = "texture_replacements",
       .logged = true,
       .listed = true,
       .comment = "Dolphin-style custom textures. When enabled, the renderer indexes\n"
                  "texture_replacements/ next to this file at startup and substitutes\n"
                  "any tex1_<W>x<H>_<hash>[_<tlut hash>]_<format>.dds or .png it finds\n"
                  "there for the matching game texture. texture_dumps writes every\n"
                  "unmatched texture to Cache/texture_dumps under the name a\n"
                  "replacement would need. Both are read once, at startup."}};
  // Explained by the text of texture_replacements, so the two have to stay next to each other.
  Setting<bool> texture_dumps{video, {.key = "texture_dumps", .logged = true, .listed = true}};
  // One sample per pixel is plain rendering, which is why the default is 1 and 0 is no choice.
  // With msaa = 3 in the file, video.msaa is put among the refused ones and 1 holds. The text
  // covers the next setting too.
  Setting<u32> msaa{
      video,
      {.key = "msaa",
       .fallback = 1,
       .choices = {1, 2, 4, 8},
       .listed = true,
       .comment = "Antialiasing samples (1, 2, 4, 8; read at startup) and anisotropic\n"
                  "filtering (0 = as the game requests, 2, 4, 8, 16)."}};
  // Here 0 is a choice of its own, which leaves filtering to the game, and 1 is none. Its
  // explanation stands in the text of msaa, so keep it directly below.
  Setting<u32> anisotropic_filtering{
      video, {.key = "anisotropic_filtering", .choices = {0, 2, 4, 8, 16}, .listed = true}};
  Setting<bool> per_pixel_lighting{
      video,
      {.key = "per_pixel_lighting",
       .listed = true,
       .comment = "GX lighting evaluated per pixel instead of per vertex (smooth\n"
                  "dynamic lights and specular; same formula). Applies at once."}};
  // The factor applies to each side, so 4 makes sixteen times as many texels. That cost in memory
  // and load time is what texture_upscale_max_size limits.
  Setting<u32> texture_upscale{
      video,
      {.key = "texture_upscale",
       .choices = {0, 2, 4},
       .effect = TakesEffect::AtOnce,
       .listed = true,
       .comment = "Load-time texture upscaling (Super-xBR, CPU, no files involved):\n"
                  "0 = off, 2 or 4. Only textures up to texture_upscale_max_size\n"
                  "(128, 256, 512, 1024) on each side are processed."}};
  // Measured before scaling and on both sides. With 256 and a factor of 4, a texture of 256 by 128
  // becomes 1024 by 512, while one of 512 by 64 stays as it is because one side is too long.
  Setting<u32> texture_upscale_max_size{video,
                                        {.key = "texture_upscale_max_size",
                                         .fallback = 256,
                                         .choices = {128, 256, 512, 1024},
                                         .effect = TakesEffect::AtOnce,
                                         .listed = true}};
  // Two decimals go into the file, so 0.333 is written as 0.33. The range has no clamps beside it,
  // unlike those of the volumes.
  Setting<f32> texture_upscale_sharpen{
      video,
      {.key = "texture_upscale_sharpen",
       .range = {{0, 1}},
       .effect = TakesEffect::AtOnce,
       .format = "{:.2f}",
       .listed = true,
       .comment = "Sharpening (0.0 none .. 1.0 strong) applied to upscaled textures."}};
  // One can be switched off: the game's bloom.
  Setting<u32> disabled_post_processing_paths{video,
                                              {.key = "disabled_post_processing_paths",
                                               .choices = {0, 0x10},
                                               .service = GameService::PostProcessing,
                                               .format = "0x{:X}"}};
  // While either is unset the system chooses the place.
  Setting<s32> window_x{video, {.key = "window_x"}};
  // Signed and without a range, because a screen to the left of the main one or above it has
  // negative coordinates. 0 is a real place too, so only a missing value can mean that none was
  // chosen. Window placement sets this together with window_x.
  Setting<s32> window_y{video, {.key = "window_y"}};
  // While unset: 854 for a wide picture, else 640.
  Setting<u32> window_width{video, {.key = "window_width", .range = kPositive}};
  // Unlike the width it has a fixed default, since 480 suits both: 854 by 480 is about 16:9 and
  // 640 by 480 is 4:3.
  Setting<u32> window_height{video, {.key = "window_height", .fallback = 480, .range = kPositive}};
  // Marked as never taking effect: the key stays known, but its value changes nothing here.
  Setting<bool> metalfx_spatial_upscaling{
      video, {.key = "metalfx_spatial_upscaling", .effect = TakesEffect::Never}};

  SettingSection audio{all, "audio"};
  // With clamps a number outside the range is moved to the nearer end: 1.5 counts as 1 and -0.2 as
  // 0. It names no service, so it isn't tied to games that ask for separate volumes.
  Setting<f32> volume{audio,
                      {.key = "volume",
                       .fallback = 1,
                       .range = kVolume,
                       .clamps = true,
                       .logged = true,
                       .listed = true}};
  // A game that mixes its own sound doesn't ask for the next five.
  Setting<f32> music_volume{audio,
                            {.key = "music_volume",
                             .fallback = 1,
                             .range = kVolume,
                             .clamps = true,
                             .service = GameService::SoundVolumes,
                             .listed = true}};
  // Has the same range, clamping and service as the music volume, and so have the two volumes
  // after it. A change to one of these rules belongs in all four.
  Setting<f32> sound_effects_volume{audio,
                                    {.key = "sound_effects_volume",
                                     .fallback = 1,
                                     .range = kVolume,
                                     .clamps = true,
                                     .service = GameService::SoundVolumes,
                                     .listed = true}};
  Setting<f32> ui_volume{audio,
                         {.key = "ui_volume",
                          .fallback = 1,
                          .range = kVolume,
                          .clamps = true,
                          .service = GameService::SoundVolumes,
                          .listed = true}};
  Setting<f32> voices_volume{audio,
                             {.key = "voices_volume",
                              .fallback = 1,
                              .range = kVolume,
                              .clamps = true,
                              .service = GameService::SoundVolumes,
                              .listed = true}};
  // Stands among the settings for SoundVolumes but names no service itself. A flag of its own
  // leaves the volume untouched, so the old loudness is back when muting ends.
  Setting<bool> muted{audio, {.key = "muted", .logged = true, .listed = true}};
  // Tied to SoundVolumes because it acts on the music alone, which needs a game whose music has a
  // volume of its own.
  Setting<bool> attenuate_music_when_media_plays{audio,
                                                 {.key = "attenuate_music_when_media_plays",
                                                  .service = GameService::SoundVolumes,
                                                  .listed = true}};
  // The join is what makes the extra thread invisible: without it the guest could read a buffer
  // that is still being mixed. With false there is nothing to wait for, which helps to tell a
  // threading fault from a mixing fault.
  Setting<bool> mix_worker{
      audio,
      {.key = "mix_worker",
       .fallback = true,
       .listed = true,
       .comment = "Runs the AX/DSP voice mix on its own thread, joined before the\n"
                  "guest can observe it. Set to false to mix inline on the guest\n"
                  "thread exactly as the runtime did before."}};
  // The key's scancode; -1: none
  Setting<s32> mute_key{audio, {.key = "mute_key", .fallback = 49, .effect = TakesEffect::AtOnce}};

  // Many settings here name a variable besides the key. Its name can't be derived from the key:
  // some begin with OXBARROW_KELVANE_, others with OXBARROW_OCHRE_, and the rest may differ as
  // well. None in this section is marked as logged or listed, so a new one that should appear in
  // the start-up line needs .logged.
  SettingSection kelvane{all, "kelvane"};
  Setting<std::string> sound_mode{
      kelvane,
      {.key = "sound_mode", .fallback = "stereo", .choices = {"mono", "stereo", "surround"}}};
  Setting<bool> hide_cursor{
      kelvane, {.key = "hide_cursor", .fallback = true, .effect = TakesEffect::AtOnce}};
  Setting<bool> mouse_look{kelvane,
                           {.key = "mouse_look",
                            .fallback = true,
                            .effect = TakesEffect::AtOnce,
                            .variable = "OXBARROW_KELVANE_MOUSE_LOOK"}};
  // Degrees per pixel
  Setting<f32> mouse_look_sensitivity{
      kelvane, {.key = "mouse_look_sensitivity", .fallback = 0.2f, .effect = TakesEffect::AtOnce}};
  Setting<bool> mouse_look_invert_y{kelvane,
                                    {.key = "mouse_look_invert_y", .effect = TakesEffect::AtOnce}};
  // Like the other mouse_look numbers it has neither range nor choices, so nothing here holds back
  // a negative or a huge value. The code that reads it has to cope with both.
  Setting<f32> mouse_look_smoothing{kelvane,
                                    {.key = "mouse_look_smoothing", .effect = TakesEffect::AtOnce}};
  Setting<f32> mouse_look_hint_scale{
      kelvane, {.key = "mouse_look_hint_scale", .fallback = 0.8f, .effect = TakesEffect::AtOnce}};
  Setting<f32> mouse_look_hint_x{
      kelvane, {.key = "mouse_look_hint_x", .fallback = 0.5f, .effect = TakesEffect::AtOnce}};
  Setting<f32> mouse_look_hint_y{
      kelvane, {.key = "mouse_look_hint_y", .fallback = 0.012f, .effect = TakesEffect::AtOnce}};
  Setting<bool> raw_pointer{
      kelvane,
      {.key = "raw_pointer", .fallback = true, .variable = "OXBARROW_KELVANE_RAW_POINTER"}};
  // KelvaneKeyboardMouseMode() asks for this once and keeps the answer. Code that reads the
  // setting directly could disagree with it after a change, so ask that function.
  Setting<bool> keyboard_mouse{
      kelvane,
      {.key = "keyboard_mouse", .fallback = true, .variable = "OXBARROW_KELVANE_KEYBOARD_MOUSE"}};
  Setting<bool> present_queue_limit{kelvane,
                                    {.key = "present_queue_limit",
                                     .fallback = true,
                                     .variable = "OXBARROW_KELVANE_PRESENT_QUEUE_LIMIT"}};
  Setting<bool> gpu_thread{
      kelvane, {.key = "gpu_thread", .fallback = true, .variable = "OXBARROW_KELVANE_GPU_THREAD"}};
  // Off unless it is switched on, unlike gpu_thread above.
  Setting<bool> ochre_decode_thread{
      kelvane, {.key = "ochre_decode_thread", .variable = "OXBARROW_OCHRE_DECODE_THREAD"}};
  Setting<bool> overlap_encode{
      kelvane,
      {.key = "overlap_encode", .fallback = true, .variable = "OXBARROW_OCHRE_OVERLAP_ENCODE"}};
  Setting<bool> lazy_end_drain{
      kelvane,
      {.key = "lazy_end_drain", .fallback = true, .variable = "OXBARROW_OCHRE_LAZY_END_DRAIN"}};
  Setting<bool> present_on_copy{
      kelvane,
      {.key = "present_on_copy", .fallback = true, .variable = "OXBARROW_KELVANE_PRESENT_ON_COPY"}};
  Setting<bool> host_audio_resampler{kelvane, {.key = "host_audio_resampler", .fallback = true}};
  // AtOnce binds the readers: they must ask for Value() again each time. A copy kept in a static,
  // as KelvaneKeyboardMouseMode() keeps one, would miss the change.
  Setting<bool> parallel_texture_decode{kelvane,
                                        {.key = "parallel_texture_decode",
                                         .fallback = true,
                                         .effect = TakesEffect::AtOnce,
                                         .variable = "OXBARROW_OCHRE_PARALLEL_TEXTURE_DECODE"}};
  Setting<bool> show_performance_panel{
      kelvane, {.key = "show_performance_panel", .variable = "OXBARROW_KELVANE_SHOW_PERFORMANCE"}};
  Setting<bool> check_updates{
      kelvane,
      {.key = "check_updates", .fallback = true, .variable = "OXBARROW_KELVANE_CHECK_UPDATES"}};
  Setting<bool> skip_intro{kelvane,
                           {.key = "skip_intro", .variable = "OXBARROW_KELVANE_SKIP_INTRO"}};
  // May change between two reads of the same run, as async_disc_reads may, so no reader can count
  // on one mode from start to end. The two are separate switches, and all four combinations can
  // occur.
  Setting<bool> fast_disc_reads{kelvane,
                                {.key = "fast_disc_reads",
                                 .fallback = true,
                                 .effect = TakesEffect::AtOnce,
                                 .variable = "OXBARROW_KELVANE_FAST_DISC_READS"}};
  Setting<bool> async_disc_reads{kelvane,
                                 {.key = "async_disc_reads",
                                  .fallback = true,
                                  .effect = TakesEffect::AtOnce,
                                  .variable = "OXBARROW_KELVANE_ASYNC_DISC_READS"}};
  // The variable speaks of CMPR, the console's block-compressed texture format, while the key
  // speaks of textures in general. Search for both names when looking for its uses.
  Setting<bool> gpu_texture_decode{kelvane,
                                   {.key = "gpu_texture_decode",
                                    .fallback = true,
                                    .effect = TakesEffect::AtOnce,
                                    .variable = "OXBARROW_OCHRE_GPU_CMPR_DECODE"}};
  Setting<bool> keyboard_icons{
      kelvane, {.key = "keyboard_icons", .variable = "OXBARROW_KELVANE_KEYBOARD_ICONS"}};
  Setting<bool> wiimote_battery_full{kelvane,
                                     {.key = "wiimote_battery_full",
                                      .fallback = true,
                                      .effect = TakesEffect::AtOnce,
                                      .variable = "OXBARROW_KELVANE_WIIMOTE_BATTERY_FULL"}};

  // The table is shared. Besides the fixed keys below it holds the expr_ keys of
  // controller_expressions, and wii_accel_offsets is a table inside it. A new setting here must
  // therefore have neither that prefix nor that name.
  SettingSection controller{all, "controller"};
  Setting<bool> rumble{controller,
                       {.key = "rumble", .fallback = true, .service = GameService::Controllers}};
  Setting<bool> wii_remotes{controller, {.key = "wii_remotes", .fallback = true}};
  // Can be switched while the game runs, whereas wii_remotes above isn't marked so.
  Setting<bool> wii_continuous_scan{controller,
                                    {.key = "wii_continuous_scan", .effect = TakesEffect::AtOnce}};
  Setting<bool> wii_accel_trace{controller, {.key = "wii_accel_trace"}};
  // A console controller's buttons as the player assigned them; empty: the usual way
  std::array<Setting<std::string>, 12> controller_buttons{{
      {controller, {.key = "a", .service = GameService::Controllers}},
      {controller, {.key = "b", .service = GameService::Controllers}},
      {controller, {.key = "x", .service = GameService::Controllers}},
      {controller, {.key = "y", .service = GameService::Controllers}},
      {controller, {.key = "start", .service = GameService::Controllers}},
      {controller, {.key = "z", .service = GameService::Controllers}},
      {controller, {.key = "l", .service = GameService::Controllers}},
      {controller, {.key = "r", .service = GameService::Controllers}},
      {controller, {.key = "up", .service = GameService::Controllers}},
      {controller, {.key = "down", .service = GameService::Controllers}},
      {controller, {.key = "left", .service = GameService::Controllers}},
      {controller, {.key = "right", .service = GameService::Controllers}},
  }};

  SettingSection network{all, "network"};
  // Discord has a key of the same name. Section and key together identify a setting, as
  // network.enabled and discord.enabled, and the member names carry the section to keep the two
  // apart in code.
  Setting<bool> network_enabled{
      network, {.key = "enabled", .fallback = true, .logged = true, .listed = true}};

  SettingSection discord{all, "discord"};
  // The text is one string for the file, so its line breaks have to be written out as \n; adjacent
  // literals are joined without any.
  Setting<bool> discord_enabled{
      discord,
      {.key = "enabled",
       .fallback = true,
       .logged = true,
       .listed = true,
       .comment = "Rich Presence talks only to a locally-running Discord client.\n"
                  "Tinselback supplies its official app ID automatically. Set this\n"
                  "to Oxbarrow's Discord application ID for basic base-game presence."}};
  // None is registered for this program: without one nothing is announced but what the game says.
  Setting<std::string> client_id{discord,
                                 {.key = "client_id", .example = "\"123456789012345678\""}};

  SettingSection paths{all, "paths"};
  // As written; config_places.h and disc_places.h tell what they mean.
  Setting<std::string> dvd_root{
      paths, {.key = "dvd_root", .logged = true, .example = R"("D:\\Drifmoor\\DATA")"}};
  // The example is a raw string that holds TOML text, quotes included. Its two backslashes reach
  // the file as two, and TOML reads them as one: D:\WiiNand. With an ordinary literal one of them
  // would be lost and the path would contain an escape.
  Setting<std::string> nand_root{
      paths, {.key = "nand_root", .logged = true, .example = R"("D:\\WiiNand")"}};
  Setting<std::string> tinselback_root{
      paths,
      {.key = "tinselback_root", .logged = true, .example = R"("D:\\Tinselback\\Tinselback6")"}};
  // The only list among the settings, so its example is a TOML array even for a single folder.
  Setting<std::vector<std::string>> overlay_roots{
      paths, {.key = "overlay_roots", .example = R"(["D:\\Tinselback"])"}};
  Setting<std::string> iso_path{paths, {.key = "iso_path"}};
  // A file with the console's key, for encrypted images
  Setting<std::string> common_key{paths, {.key = "common_key"}};

  // ---- Tables whose keys nobody knows beforehand. Main thread.

  // [kelvane_keys]: the bindings of each action
  std::map<std::string, std::vector<std::string>> kelvane_keys;
  // [controller.wii_accel_offsets], by remote
  std::map<std::string, std::array<f64, 3>> wii_accel_offsets;
  // [controller] keys that begin with "expr_"
  std::map<std::string, std::string> controller_expressions;
  // What the file sets to something that isn't accepted, as "video.msaa": the defaults hold.
  std::vector<std::string> refused;
  // [controller] still has a calibration that all remotes shared, of an earlier version.
  bool legacy_wii_accel_offset = false;
};

namespace RuntimeConfigFile {

// The settings of this process. The first call reads the file.
RuntimeUserConfig& Get();
// Prints once what was loaded from where.
void LogLoadedConfig();
// Whether keyboard and mouse play the remote; decided once per process.
bool KelvaneKeyboardMouseMode();

// As Setting::Set(), for the tables.
void SetKelvaneKeys(const std::string& action, const std::vector<std::string>& bindings);
// The key is used as it stands, in the table and under [controller], so it must bring its expr_
// prefix. Without that it wouldn't be taken for an expression at the next start, and a key such as
// rumble would overwrite the setting of that name in the file.
void SetControllerExpression(const std::string& key, const std::string& text);
// This one waits for the file: a player who calibrates a remote is told when that was in vain.
bool SetWiiAccelOffsetFor(const std::string& remoteKey, const std::array<f64, 3>& offset);

}  // namespace RuntimeConfigFile
