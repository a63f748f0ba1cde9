#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <sstream>

#include "runtime_config.h"

namespace {

using Config = RuntimeUserConfig;

Config Parse(const std::string& text) {
  std::istringstream stream(text);
  return RuntimeConfigFile::ParseConfig(stream, "test");
}

struct Case {
  const char* text;
  std::function<bool(const Config&)> holds;
};

TEST(ConfigDocument, TakesAcceptedValuesAndLeavesTheRestUnset) {
  const Case cases[] = {
      {"[video]\nresolution_multiplier = 2",
       [](auto& c) { return c.resolution_multiplier == 2.0f; }},
      {"[video]\nresolution_multiplier = 2.5", [](auto& c) { return !c.resolution_multiplier; }},
      {"[video]\nresolution_multiplier = 5", [](auto& c) { return !c.resolution_multiplier; }},
      {"[video]\nwindow_width = 0", [](auto& c) { return !c.window_width; }},
      {"[video]\nwindow_width = -5", [](auto& c) { return !c.window_width; }},
      {"[video]\nwindow_width = 4294967295", [](auto& c) { return c.window_width == 4294967295u; }},
      {"[video]\nwindow_width = 4294967296", [](auto& c) { return !c.window_width; }},
      {"[video]\nwindow_width = 800.0", [](auto& c) { return !c.window_width; }},
      {"[video]\nwindow_x = -1200", [](auto& c) { return c.window_x == -1200; }},
      {"[video]\nframe_interpolation_fps = 240",
       [](auto& c) { return c.frame_interpolation_fps == 180u; }},
      {"[video]\nframe_interpolation_fps = 144",
       [](auto& c) { return !c.frame_interpolation_fps; }},
      {"[video]\nmsaa = 3\nanisotropic_filtering = 1\ntexture_upscale_max_size = 2048",
       [](auto& c) { return !c.msaa && !c.anisotropic_filtering && !c.texture_upscale_max_size; }},
      {"[video]\nmsaa = 8", [](auto& c) { return c.msaa == 8u; }},
      {"[video]\ndisabled_post_processing_paths = 0x10",
       [](auto& c) { return c.disabled_post_processing_paths == 16u; }},
      {"[video]\ndisabled_post_processing_paths = 0x11",
       [](auto& c) { return !c.disabled_post_processing_paths; }},
      {"[video]\nwidescreen = 1", [](auto& c) { return !c.widescreen; }},
      {"[video]\nwidescreen = false", [](auto& c) { return c.widescreen == false; }},
      {"video = 'no table'\n[audio]\nmuted = true",
       [](auto& c) { return !c.widescreen && c.muted == true; }},
      {"[audio]\nvolume = 1.5\nui_volume = -0.1\nmusic_volume = 1\nvoices_volume = nan",
       [](auto& c) {
         return !c.volume && !c.ui_volume && c.music_volume == 1.0f && !c.voices_volume;
       }},
      {"[kelvane]\nsound_mode = 'Stereo'", [](auto& c) { return !c.sound_mode; }},
      {"[kelvane]\nsound_mode = 'mono'", [](auto& c) { return c.sound_mode == "mono"; }},
      {"[kelvane]\nmouse_look_smoothing = inf\nmouse_look_sensitivity = nan",
       [](auto& c) { return !c.mouse_look_smoothing && std::isnan(*c.mouse_look_sensitivity); }},
      {"[network]\nenabled = false\n[discord]\nenabled = true",
       [](auto& c) { return c.network_enabled == false && c.discord_enabled == true; }},
      {"[kelvane_keys]\njump = ['Space', 3, 'F']\nbad = 'Space'\nnone = []",
       [](auto& c) {
         return c.kelvane_keys.size() == 2 && c.kelvane_keys.at("none").empty() &&
                c.kelvane_keys.at("jump") == std::vector<std::string>{"Space", "F"};
       }},
      {"[controller]\nstart = 'Enter'\nright = 7\nexpr_1_a = '`A`'\nexpr_2 = 4",
       [](auto& c) {
         return c.controller_buttons[4] == "Enter" && !c.controller_buttons[11] &&
                c.controller_expressions.size() == 1 &&
                c.controller_expressions.at("expr_1_a") == "`A`";
       }},
      {"[controller.wii_accel_offsets]\nfirst = [0, 0.5, -1]\nsecond = [1, 2]\nthird = [1, 2, 'x']",
       [](auto& c) {
         return c.wii_accel_offsets.size() == 1 &&
                c.wii_accel_offsets.at("first") == std::array<f64, 3>{0, 0.5, -1};
       }},
      {"[controller]\nwii_accel_offset_x = 0.0\nwii_accel_offset_y = 2",
       [](auto& c) { return !c.legacy_wii_accel_offset; }},
      {"[controller]\nwii_accel_offset_z = 0.1", [](auto& c) { return c.legacy_wii_accel_offset; }},
      {"[paths]\noverlay_roots = ' /one ;  ; /two;'",
       [](auto& c) {
         return c.overlay_roots == std::vector<std::string>{"/one", "/two"};
       }},
      {"[paths]\noverlay_roots = [' /one ', '', '/two']",
       [](auto& c) {
         return c.overlay_roots == std::vector<std::string>{"/one", "/two"};
       }},
      {"[paths]\noverlay_roots = ['/one', 2]", [](auto& c) { return c.overlay_roots.empty(); }},
  };
  for (const Case& row : cases) EXPECT_TRUE(row.holds(Parse(row.text))) << row.text;
}

TEST(ConfigDocument, ReportsOnlyAnUnknownGraphicsInterface) {
  testing::internal::CaptureStderr();
  EXPECT_FALSE(Parse("[video]\ngraphics_api = \"metal\"").graphics_api);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[runtime] Unknown video.graphics_api=\"metal\", using the automatic backend\n");

  testing::internal::CaptureStderr();
  EXPECT_FALSE(Parse("[video]\ngraphics_api = 3\ndisplay_mode = 'tiny'").graphics_api);
  EXPECT_EQ(Parse("[video]\ngraphics_api = 'vulkan'").graphics_api, "vulkan");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(ConfigDocument, ASyntaxErrorMeansDefaults) {
  testing::internal::CaptureStderr();
  EXPECT_FALSE(Parse("[video]\nmsaa = 4\nwidescreen = maybe\n").msaa);
  EXPECT_EQ(
      testing::internal::GetCapturedStderr(),
      "[runtime-config] Invalid TOML; using built-in defaults: test:3: bad format: unknown value "
      "appeared\n");
}

}  // namespace
