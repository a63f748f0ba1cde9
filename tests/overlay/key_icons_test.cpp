/*
 * Checks the short labels of keys and the key pictures that replace textures. Labels are compared
 * in English and Spanish by switching LC_ALL between calls. For the pictures a player's config is
 * written to a temporary folder, the generator runs once, and its PNG files are compared pixel by
 * pixel with what the painter draws for the expected words. The data folder and the config must be
 * in place before the generator runs.
 */
#include "overlay/key_icons.h"

#include <SDL3/SDL_scancode.h>
#include <gtest/gtest.h>
#include <png.h>

#include <cstdlib>

#include "input/key_bindings.h"
#include "overlay/appearance.h"
#include "overlay/key_cap_picture.h"
#include "tests/support/temporary_folder.h"

namespace {

namespace fs = std::filesystem;
using KelvaneKeyBindings::kMouseButton;
using KelvaneKeyIcons::KeyLabel;

struct Png {
  u32 width = 0, height = 0;
  std::vector<u8> pixels;  // RGBA
};
// A file that can't be opened or isn't a PNG gives a width and height of 0, which the size checks
// of the caller then report.
Png ReadPng(const fs::path& file) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_file(&image, file.c_str())) return {};
  // Must be set before PNG_IMAGE_SIZE, which derives the bytes per pixel from it: 128x128 in RGBA
  // gives 65536.
  image.format = PNG_FORMAT_RGBA;
  Png png{image.width, image.height, std::vector<u8>(PNG_IMAGE_SIZE(image))};
  png_image_finish_read(&image, nullptr, png.pixels.data(), 0, nullptr);
  return png;
}

TEST(KeyLabel, IsShort) {
  struct Case {
    u32 code;
    const char* english;
    const char* spanish;
  };
  const Case cases[] = {{0, "-", "-"},
                        {SDL_SCANCODE_W, "W", "W"},
                        {SDL_SCANCODE_SPACE, "Space", "Space"},
                        {SDL_SCANCODE_F5, "F5", "F5"},
                        {SDL_SCANCODE_RSHIFT, "Shift", "Shift"},
                        {SDL_SCANCODE_UP, "\u2191", "\u2191"},
                        {SDL_SCANCODE_KP_7, "Num 7", "Num 7"},
                        {kMouseButton + 1, "L-Click", "Clic izq."},
                        {kMouseButton + 5, "Mouse 5", "Raton 5"},
                        {kMouseButton + 7, "Mouse", "Mouse"}};
  for (const Case& c : cases) {
    setenv("LC_ALL", "en_GB.UTF-8", 1);
    EXPECT_EQ(KeyLabel(c.code), c.english);
    setenv("LC_ALL", "es_ES.UTF-8", 1);
    EXPECT_EQ(KeyLabel(c.code), c.spanish);
  }
  setenv("LC_ALL", "C", 1);
}

TEST(KeyIcons, ShowThePlayersKeysUpsideDown) {
  const TemporaryFolder home;
  setenv("XDG_DATA_HOME", home.Path().c_str(), 1);
  WriteFile(
      home / "Oxbarrow/Config.toml",
      "[kelvane_keys]\nplus = [\"Q\"]\nstick_up = [\"Backspace\"]\nstick_left = [\"PageDown\"]");
  const fs::path folder = home / "texture_replacements/keyboard_icons";
  // Generating clears out old files that end in ".png". Other endings stay, even ".PNG".
  for (const char* name : {"old.png", "mine.PNG", "mine.txt"}) WriteFile(folder / name, "x");
  EXPECT_EQ(KelvaneKeyIcons::Generate(home.Path()), 51u);
  EXPECT_FALSE(fs::exists(folder / "old.png"));
  EXPECT_TRUE(fs::exists(folder / "mine.PNG") && fs::exists(folder / "mine.txt"));

  struct Case {
    const char* texture;
    u32 width, height;
    std::vector<std::string> lines;
  };
  // Each picture is four times the size in its texture's name: 128x115 becomes 512x460. Q,
  // Backspace and PageDown come from the config above; E, S and D aren't set there.
  const Case cases[] = {
      {"tex1_32x32_96342171475066ab_6", 128, 128, {"Q"}},
      {"tex1_128x115_2431e9dab051193f_6", 512, 460, {"E / Q"}},
      {"tex1_40x32_c919255101f089a5_6", 160, 128, {"Backspace", "PageDown"}},
      {"tex1_40x32_4c3b4cc767632866_6", 160, 128, {"Backspace", "PageDown S D"}},
  };
  KelvaneKeyIcons::KeyCapPainter painter(settings_overlay::FindBoldFont());
  for (const Case& c : cases) {
    const Png icon = ReadPng(folder / (std::string(c.texture) + ".png"));
    ASSERT_EQ(icon.width, c.width) << c.texture;
    ASSERT_EQ(icon.height, c.height) << c.texture;
    const std::vector<u8> upright = painter.Draw(c.width, c.height, c.lines);
    bool same = true;
    const size_t row = size_t{c.width} * 4;
    for (u32 y = 0; y < c.height; ++y) {
      // The file holds the rows from bottom to top: at a height of 128, row 0 of the drawing is
      // row 127 of the file.
      same = same && std::equal(&upright[y * row], &upright[y * row] + row,
                                &icon.pixels[(c.height - 1 - y) * row]);
    }
    EXPECT_TRUE(same) << c.texture;
  }
  // Text that can't be made to fit gives no picture at all.
  const std::string tooLong(200, 'W');
  EXPECT_TRUE(painter.Draw(128, 128, std::span(&tooLong, 1)).empty());
}

}  // namespace
