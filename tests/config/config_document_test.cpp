/*
 * Feeds small TOML texts to the configuration parser and checks what ends up in the settings. A
 * value that is accepted is stored. One of the wrong type or outside its limits leaves its setting
 * unset, so that the rest of the document still counts, whereas a syntax error discards the
 * document as a whole. Two more ways of telling the user are covered: a line on stderr and the
 * list of refused keys.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <sstream>

#include "config/config_file.h"
#include "config/user_config.h"

namespace {

using Config = RuntimeUserConfig;

// The name "test" stands for the path of the file and turns up in the messages about syntax
// errors.
std::unique_ptr<Config> Parse(const std::string& text) {
  auto config = std::make_unique<Config>();
  std::istringstream stream(text);
  RuntimeConfigFile::ParseConfig(stream, "test", *config);
  return config;
}

// One text and a condition on the outcome. A function is used because many rows look at several
// settings, or at one that must stay unset.
struct Case {
  const char* text;
  std::function<bool(const Config&)> holds;
};

// Limits are tried on both sides: 4294967295 is the largest width that fits 32 bits, and one more
// is refused. Types are strict where it matters, so 800.0 is no width and 1 is no truth value. A
// frame rate of 240 is stored as 180, while 144 is dropped.
TEST(ConfigDocument, TakesAcceptedValuesAndLeavesTheRestUnset) {
  const Case cases[] = {
      {"[video]\nresolution_multiplier = 2",
       [](auto& c) { return c.resolution_multiplier.Stored() == 2.0f; }},
      {"[video]\nresolution_multiplier = 2.5",
       [](auto& c) { return !c.resolution_multiplier.Stored(); }},
      {"[video]\nresolution_multiplier = 5",
       [](auto& c) { return !c.resolution_multiplier.Stored(); }},
      {"[video]\nwindow_width = 0", [](auto& c) { return !c.window_width.Stored(); }},
      {"[video]\nwindow_width = -5", [](auto& c) { return !c.window_width.Stored(); }},
      {"[video]\nwindow_width = 4294967295",
       [](auto& c) { return c.window_width.Stored() == 4294967295u; }},
      {"[video]\nwindow_width = 4294967296", [](auto& c) { return !c.window_width.Stored(); }},
      {"[video]\nwindow_width = 800.0", [](auto& c) { return !c.window_width.Stored(); }},
      {"[video]\nwindow_x = -1200", [](auto& c) { return c.window_x.Stored() == -1200; }},
      {"[video]\nframe_interpolation_fps = 240",
       [](auto& c) { return c.frame_interpolation_fps.Stored() == 180u; }},
      {"[video]\nframe_interpolation_fps = 144",
       [](auto& c) { return !c.frame_interpolation_fps.Stored(); }},
      {"[video]\nmsaa = 3\nanisotropic_filtering = 1\ntexture_upscale_max_size = 2048",
       [](auto& c) {
         // All three are proper integers, so it is their value that is refused; the next row shows
         // that 8 samples are taken.
         return !c.msaa.Stored() && !c.anisotropic_filtering.Stored() &&
                !c.texture_upscale_max_size.Stored();
       }},
      {"[video]\nmsaa = 8", [](auto& c) { return c.msaa.Stored() == 8u; }},
      {"[video]\ndisabled_post_processing_paths = 0x10",
       [](auto& c) { return c.disabled_post_processing_paths.Stored() == 16u; }},
      {"[video]\ndisabled_post_processing_paths = 0x11",
       [](auto& c) { return !c.disabled_post_processing_paths.Stored(); }},
      {"[video]\nwidescreen = 1", [](auto& c) { return !c.widescreen.Stored(); }},
      {"[video]\nwidescreen = false", [](auto& c) { return c.widescreen.Stored() == false; }},
      {"video = 'no table'\n[audio]\nmuted = true",
       [](auto& c) { return !c.widescreen.Stored() && c.muted.Stored() == true; }},
      {"[audio]\nvolume = 1.5\nui_volume = -0.1\nmusic_volume = 1\nvoices_volume = nan",
       [](auto& c) {
         // Volumes run from 0 to 1 with both ends allowed, and the integer 1 is read as 1.0. A
         // value that is not a number is refused as well.
         return !c.volume.Stored() && !c.ui_volume.Stored() && c.music_volume.Stored() == 1.0f &&
                !c.voices_volume.Stored();
       }},
      {"[kelvane]\nsound_mode = 'Stereo'", [](auto& c) { return !c.sound_mode.Stored(); }},
      {"[kelvane]\nsound_mode = 'mono'", [](auto& c) { return c.sound_mode.Stored() == "mono"; }},
      {"[kelvane]\nmouse_look_smoothing = inf\nmouse_look_sensitivity = nan",
       [](auto& c) {
         // The two settings differ: infinity is dropped for smoothing, while sensitivity keeps
         // even a value that is not a number. The latter equals nothing, itself included, hence
         // isnan.
         return !c.mouse_look_smoothing.Stored() && std::isnan(*c.mouse_look_sensitivity.Stored());
       }},
      {"[network]\nenabled = false\n[discord]\nenabled = true",
       [](auto& c) {
         return c.network_enabled.Stored() == false && c.discord_enabled.Stored() == true;
       }},
      {"[kelvane_keys]\njump = ['Space', 'F']\nbad = 'Space'\nworse = [1]\nnone = []",
       [](auto& c) {
         // Only lists of strings are taken. An empty list is kept, as an action without keys is
         // not the same as one that is not mentioned.
         return c.kelvane_keys.size() == 2 && c.kelvane_keys.at("none").empty() &&
                c.kelvane_keys.at("jump") == std::vector<std::string>{"Space", "F"};
       }},
      {"[controller]\nstart = 'Enter'\nright = 7\nexpr_1_a = '`A`'\nexpr_2 = 4",
       [](auto& c) {
         // The buttons are found by position, start at 4 and right at 11. Keys that begin with
         // expr_ go to a map of their own, and there too a number is dropped.
         return c.controller_buttons[4].Value() == "Enter" && !c.controller_buttons[11].Stored() &&
                c.controller_expressions.size() == 1 &&
                c.controller_expressions.at("expr_1_a") == "`A`";
       }},
      {"[controller.wii_accel_offsets]\nfirst = [0, 0.5, -1]\nsecond = [1, 2]\nthird = [1, 2, 'x']",
       [](auto& c) {
         // An offset needs exactly three numbers, whole ones included. A short list or one with a
         // string in it is left out without harm to its neighbours.
         return c.wii_accel_offsets.size() == 1 &&
                c.wii_accel_offsets.at("first") == std::array<f64, 3>{0, 0.5, -1};
       }},
      {"[controller]\nwii_accel_offset_x = 0.0\nwii_accel_offset_y = 2",
       [](auto& c) { return !c.legacy_wii_accel_offset; }},
      {"[controller]\nwii_accel_offset_z = 0.1", [](auto& c) { return c.legacy_wii_accel_offset; }},
      {"[paths]\noverlay_roots = ' /one ;  ; /two;'",
       [](auto& c) {
         // A single string is split at the semicolons, its parts are trimmed and empty ones
         // dropped. The row after it gets the same result from a list.
         return c.overlay_roots.Value() == std::vector<std::string>{"/one", "/two"};
       }},
      {"[paths]\noverlay_roots = [' /one ', '', '/two']",
       [](auto& c) {
         return c.overlay_roots.Value() == std::vector<std::string>{"/one", "/two"};
       }},
      {"[paths]\noverlay_roots = ['/one', 2]",
       [](auto& c) { return c.overlay_roots.Value().empty(); }},
  };
  // Every row gets a configuration of its own, so nothing carries over; a failure prints the text.
  for (const Case& row : cases) EXPECT_TRUE(row.holds(*Parse(row.text))) << row.text;
}

// An unknown name is worth a message because the program goes on with another choice. A value of
// the wrong type and an unknown display mode pass in silence.
TEST(ConfigDocument, ReportsOnlyAnUnknownGraphicsInterface) {
  testing::internal::CaptureStderr();
  EXPECT_FALSE(Parse("[video]\ngraphics_api = \"metal\"")->graphics_api.Stored());
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[runtime] Unknown video.graphics_api=\"metal\", using the automatic backend\n");

  testing::internal::CaptureStderr();
  EXPECT_FALSE(Parse("[video]\ngraphics_api = 3\ndisplay_mode = 'tiny'")->graphics_api.Stored());
  // Inside the same capture, so that an accepted name is shown to be silent too.
  EXPECT_EQ(Parse("[video]\ngraphics_api = 'vulkan'")->graphics_api.Stored(), "vulkan");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(ConfigDocument, ListsWhatItRefuses) {
  const auto config = Parse(R"([video]
msaa = "4"
widescreen = false
frame_interpolation_fps = 240
[controller]
a = 7
expr_1_buttons_a = 4
[controller.wii_accel_offsets]
port_1 = [1, 2]
)");
  // The frame rate of 240 is missing from the list because it was adjusted and not refused. The
  // comparison covers the order, and keys come with the full path of their table.
  EXPECT_EQ(config->refused,
            (std::vector<std::string>{"video.msaa", "controller.a", "controller.expr_1_buttons_a",
                                      "controller.wii_accel_offsets.port_1"}));
}

// In each text msaa = 4 is correct by itself, before or after the error, and must be dropped all
// the same. For a repeated key both lines are named. An unclosed string is reported at the line
// where it opens.
TEST(ConfigDocument, ASyntaxErrorMeansDefaults) {
  const std::pair<const char*, const char*> cases[] = {
      {"[video]\nmsaa = 4\nwidescreen = maybe\n", "line 3 can't be read: widescreen = maybe"},
      {"[video]\nmsaa = 4\n\nmsaa = 2\n", "lines 2 and 4 don't go together: msaa = 2"},
      {"[video\nmsaa = 4\n", "line 1 can't be read: [video"},
      {"[video]\ngraphics_api = \"auto\nmsaa = 4\n", "line 2 can't be read: graphics_api = \"auto"},
  };
  for (const auto& [text, said] : cases) {
    testing::internal::CaptureStderr();
    EXPECT_FALSE(Parse(text)->msaa.Stored());
    // The whole output is compared, so a second message would fail the test as well.
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              std::string("[runtime-config] Invalid TOML; using built-in defaults: test: ") + said +
                  "\n");
  }
}

}  // namespace
