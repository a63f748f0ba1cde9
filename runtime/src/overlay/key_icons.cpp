/*
 * Makes replacement textures that show the player's own keys where the game shows buttons. Each
 * row of a fixed table names a texture and the actions it stands for. The actions are turned into
 * key labels, the labels into lines, and KeyCapPainter draws those, after which the picture is
 * flipped and saved as PNG. The font and the folder must be usable before the old pictures are
 * deleted. Failures are logged, and one failed picture doesn't stop the rest.
 */
#include "overlay/key_icons.h"

#include <SDL3/SDL_init.h>
#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <iostream>
#include <vector>

#include "config/config_places.h"
#include "diagnostics/png_file.h"
#include "input/key_bindings.h"
#include "overlay/appearance.h"
#include "overlay/key_cap_picture.h"
#include "platform/window_system.h"

namespace fs = std::filesystem;

namespace KelvaneKeyIcons {
namespace {

// One of the game's pictures of a button, and the actions whose keys belong in its place: those of
// a line with a blank between them, "/" for two that share a line when they are short, "\n" for the
// next line.
struct Prompt {
  // The size of the game's own texture. It goes into the file name as it is, while the picture is
  // drawn larger.
  u32 width, height;
  const char* texture;  // the end of its name
  const char* actions;
};
// Gives two lines laid out like the keys: up alone on the first, then left, down and right on the
// second.
constexpr const char* kStick = "stick_up\nstick_left stick_down stick_right";
constexpr const char* kDpad = "dpad_up dpad_down\ndpad_left dpad_right";
constexpr Prompt kTable[] = {
    {32, 32, "b0c321687c7a410b_5", "a"},
    {32, 32, "bb21e8755f36b2f0_5", "a"},
    {32, 32, "47002754133e4ff5_6", "a"},
    {32, 32, "173f3a24d9dd4a66_6", "a"},
    {32, 32, "380a4ed102753a91_6", "a"},
    {32, 32, "f00e0e837140250a_6", "a"},
    {32, 32, "4eb90bb511d2b10e_4", "a"},
    {32, 32, "00901119431a3e6a_14", "a"},
    {32, 32, "fd38631c4cfd1732_14", "a"},
    {32, 32, "e6dbfd18d4666ee7_5", "b"},
    {32, 32, "43be3d9c0c2e2dbd_6", "b"},
    {32, 32, "ce9f9d8116478553_6", "b"},
    {32, 32, "10ca6dca25531ce9_4", "b"},
    {32, 32, "8a3e8ec9d97c84f7_6", "z"},
    {128, 115, "05ace719b52918bb_6", "z"},
    {128, 115, "40ea01bf6f2aceae_6", "z"},
    {64, 32, "7f6a3b8dbc4a2cde_6", "z"},
    {32, 32, "52bc65cd8d4b0905_6", "c"},
    {128, 115, "7e4beb5a915f6b06_6", "c"},
    {128, 115, "223f7fb39403d23e_6", "c"},
    {64, 32, "645dc2a0c6e63da4_6", "c"},
    {32, 32, "9af2d52683113ecc_6", "minus"},
    {32, 32, "889e80824c922249_6", "minus"},
    {32, 32, "96342171475066ab_6", "plus"},
    {32, 32, "c3af34349deab463_6", "plus"},
    {32, 32, "877ac67dc3c23f97_6", "one"},
    {32, 32, "b7bcef92f3f7378d_6", "one"},
    {32, 32, "2d9b5d2d0a406a63_6", "two"},
    {32, 32, "b73270565c4c808d_5", "home"},
    {32, 32, "e81f99c205eb24d0_6", kDpad},
    {32, 32, "975e1a31b02a2a68_6", "dpad_down"},
    {64, 32, "c52fa5e1704a2b4c_5", kDpad},
    {64, 32, "4d6e8ff9d2d981de_5", "dpad_up"},
    {64, 32, "443f9c67227a5b2b_5", "dpad_down"},
    {64, 32, "70185cb70118dc7e_5", "dpad_left"},
    {64, 32, "ca3b3e2e642b4171_5", "dpad_right"},
    {40, 32, "4c3b4cc767632866_6", kStick},
    {40, 32, "e65a03d74465035d_6", "stick_down"},
    {40, 32, "bf0e66339a12f23a_6", "stick_right"},
    {40, 32, "a60e7e0eac9a75e7_6", "stick_left"},
    {40, 32, "970859e57fe24761_6", "stick_up"},
    {64, 32, "54e47b41b25b4651_5", "stick_up"},
    {40, 32, "c919255101f089a5_6", "stick_up/stick_left"},
    {40, 32, "fae180a397790a33_6", "stick_up/stick_right"},
    {40, 32, "ad10120cce78bfe8_6", "stick_down/stick_left"},
    {40, 32, "8824feb269d64f77_6", "stick_down/stick_right"},
    {128, 128, "62ae16454d4083a4_6", "shake"},
    {128, 128, "f181b6e30ad22338_6", "shake"},
    {128, 115, "2431e9dab051193f_6", "push/pull"},
    {128, 115, "9f7fc8df609fe538_6", "push/pull"},
    {128, 115, "8f8f7f42a0fd97ec_6", "push/pull"},
};

std::string ActionLabel(std::string_view id) {
  for (u32 i = 0; i < KelvaneKeyBindings::ActionCount(); ++i) {
    if (id != KelvaneKeyBindings::Action(i).id) continue;
    const u32 primary = KelvaneKeyBindings::Binding(i, 0);
    // The second binding is shown only if the first is empty. With neither, or with an id that no
    // action has, the label is "-".
    return KeyLabel(primary != 0 ? primary : KelvaneKeyBindings::Binding(i, 1));
  }
  return KeyLabel(0);
}

size_t CountLetters(std::string_view text) {
  // Counts the bytes that begin a letter, so an arrow is one letter and not three.
  return static_cast<size_t>(
      std::ranges::count_if(text, [](char byte) { return (byte & 0xC0) != 0x80; }));
}

// Reads the action ids one after another. A blank continues the current line, while "/" and a line
// break both start a new one. "stick_up/stick_left" on W and A first gives two lines, then "W /
// A", whose 5 letters are below the limit. Space and Shift would make 13, so they stay on two
// lines.
std::vector<std::string> Lines(std::string_view actions) {
  constexpr size_t kShort = 10;
  std::vector<std::string> lines(1);
  bool isPair = false;
  while (true) {
    const size_t end = actions.find_first_of(" /\n");
    lines.back() += ActionLabel(actions.substr(0, end));
    // No separator follows, so that was the last id; substr has taken all the rest.
    if (end == actions.npos) break;
    if (actions[end] == ' ') {
      lines.back() += ' ';
    } else {
      lines.emplace_back();
    }
    isPair = isPair || actions[end] == '/';
    actions.remove_prefix(end + 1);
  }
  if (!isPair) return lines;
  // A "/" has always added a second line, so lines[1] exists here. Only the first two lines are
  // joined, so a table entry with "/" must not have further separators.
  const std::string both = lines[0] + " / " + lines[1];
  return CountLetters(both) < kShort ? std::vector{both} : lines;
}

// The game's textures have their last row first.
void TurnUpsideDown(std::vector<u8>& pixels, u32 width) {
  const size_t row = size_t{width} * 4;
  // Swaps rows from the outside in; a middle row stays where it is. The pixels must not be empty,
  // or the subtraction would wrap around; WriteIcon returns before that.
  for (size_t top = 0, bottom = pixels.size() - row; top < bottom; top += row, bottom -= row) {
    std::swap_ranges(&pixels[top], &pixels[top] + row, &pixels[bottom]);
  }
}

bool WriteIcon(KeyCapPainter& painter, const Prompt& prompt, const fs::path& file) {
  constexpr u32 kScale = 4;  // larger than the game's, so that it looks sharp in a large window
  const u32 width = kScale * prompt.width, height = kScale * prompt.height;
  std::vector<u8> pixels = painter.Draw(width, height, Lines(prompt.actions));
  if (pixels.empty()) return false;
  TurnUpsideDown(pixels, width);
  const std::string png = EncodePng(pixels, width, height, 4);
  std::ofstream out(file, std::ios::binary);
  out << png;
  // Closing writes out what is still buffered. Only after that does good() tell whether everything
  // reached the file.
  out.close();
  return out.good() && !png.empty();
}

// Removes every PNG in the folder, so that a picture which can't be drawn this time doesn't remain
// with an outdated key. The paths are collected first, because deleting while the iterator runs
// could disturb it.
void DeleteOldIcons(const fs::path& folder) {
  std::error_code error;
  std::vector<fs::path> old;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    // Has its own error code, so that one entry whose kind can't be found out doesn't end the loop
    // over the others.
    std::error_code unknown;
    if (entry->path().extension() == ".png" && entry->is_regular_file(unknown)) {
      old.push_back(entry->path());
    }
  }
  for (const fs::path& file : old) fs::remove(file, error);
}

void Log(const std::string& text) {
  std::cerr << "[runtime] [kelvane-key-icons] " << text << std::endl;
}

// Until the window system is asked, keys have the names of an American keyboard.
class PlayersKeyboard {
 public:
  PlayersKeyboard() : asked_(platform::StartVideo()) {}
  ~PlayersKeyboard() {
    // SDL counts the starts of a subsystem, so this takes back only the one made here, and only if
    // it succeeded.
    if (asked_) SDL_QuitSubSystem(SDL_INIT_VIDEO);
  }
  PlayersKeyboard(const PlayersKeyboard&) = delete;
  PlayersKeyboard& operator=(const PlayersKeyboard&) = delete;

 private:
  const bool asked_;
};

}  // namespace

// The try block spans the whole function, so a font that FreeType refuses ends in a logged line
// and 0 instead of an exception for the caller.
u64 Generate(const fs::path& applicationData) try {
  const fs::path font = settings_overlay::FindBoldFont();
  if (font.empty()) {
    Log("no bold font is installed; icons not generated");
    return 0;
  }
  KeyCapPainter painter(font);
  // Looks unused but has to live until the loop is done: the key labels are looked up in the
  // window system while the pictures are drawn.
  const PlayersKeyboard keyboard;
  const fs::path folder = applicationData / "texture_replacements" / "keyboard_icons";
  const std::string place = RuntimeConfigFile::PathToUtf8(folder);
  std::error_code error;
  fs::create_directories(folder, error);
  if (error) {
    Log(fmt::format("cannot create {}: {}", place, error.message()));
    return 0;
  }
  DeleteOldIcons(folder);
  u64 written = 0;
  for (const Prompt& prompt : kTable) {
    // The first row becomes tex1_32x32_b0c321687c7a410b_5.png, though the picture in it measures
    // 128 by 128.
    const std::string name =
        fmt::format("tex1_{}x{}_{}", prompt.width, prompt.height, prompt.texture);
    if (WriteIcon(painter, prompt, folder / (name + ".png"))) {
      ++written;
    } else {
      Log("failed to render " + name);
    }
  }
  Log(fmt::format("{}/{} icons written to {}", written, std::size(kTable), place));
  return written;
} catch (const std::exception& error) {
  Log(fmt::format("{}; icons not generated", error.what()));
  return 0;
}

}  // namespace KelvaneKeyIcons
