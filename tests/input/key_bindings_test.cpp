// Bindings from Config.toml, and back.
#include "input/key_bindings.h"

#include <gtest/gtest.h>

#include "config/config_places.h"
#include "config/setting_writer.h"
#include "input/virtual_remote.h"
#include "tests/input/input_room.h"
#include "tests/support/temporary_folder.h"

namespace {

using namespace KelvaneKeyBindings;

// Mouse buttons share one number space with SDL scancodes: this base plus SDL's button number, so
// 1 is left and 3 is right. A code of 0 is an empty slot.
constexpr u32 kMouse = kMouseButton;

u32 IndexOf(std::string_view id) {
  u32 index = 0;
  while (index < ActionCount() && Action(index).id != id) ++index;
  // An unknown id gives ActionCount(), which is no valid index.
  return index;
}

void ExpectBinding(const char* id, u32 first, u32 second) {
  EXPECT_EQ(Binding(IndexOf(id), 0), first) << id;
  EXPECT_EQ(Binding(IndexOf(id), 1), second) << id;
}

std::string Config() {
  // Settings may still be waiting to be written, so this has to come before the file is read.
  RuntimeConfigFile::FinishWritingSettings();
  return ReadFile(RuntimeConfigFile::ResolveConfigPath());
}

// The file is the one of the tests' environment. Runs before anything changes a binding.
TEST(KeyBindings, ComeFromConfig) {
  ExpectBinding("a", kMouse + 1, 0);
  ExpectBinding("b", kMouse + 3, SDL_SCANCODE_SPACE);  // two errors, two defaults
  // An empty list takes both keys away, unlike a missing entry: "z" below isn't in the file and
  // keeps its defaults.
  ExpectBinding("push", 0, 0);
  ExpectBinding("pull", SDL_SCANCODE_E, SDL_SCANCODE_Q);
  // The empty name holds the first slot open, so Up stays in the second.
  ExpectBinding("dpad_up", 0, SDL_SCANCODE_UP);
  ExpectBinding("z", SDL_SCANCODE_LSHIFT, SDL_SCANCODE_RSHIFT);
  EXPECT_EQ(g_saidWhileLoading,
            "[runtime-config] [kelvane_keys] jump: there is no such action\n"
            "[runtime-config] [kelvane_keys] b: there is no key or mouse button \"Mouse right\"; "
            "using \"Mouse Right\"\n"
            "[runtime-config] [kelvane_keys] b: there is no key or mouse button \"Spcae\"; using "
            "\"Space\"\n");
}

TEST(KeyBindings, ACapturedKeyLeavesItsOtherActions) {
  SendFocus(true);
  // Capture waits for a fresh press: the overlay's key, a repeat and a release all leave it
  // running. This needs Up to be bound to dpad_up, as the file has it, so the test has to run
  // before ResetDefaults.
  BeginCapture(IndexOf("home"), 1);
  SendKey(SDL_SCANCODE_F5, true);        // the overlay's
  SendKey(SDL_SCANCODE_UP, true, true);  // a repeat
  SendKey(SDL_SCANCODE_UP, false);
  EXPECT_TRUE(Capturing());
  SendKey(SDL_SCANCODE_UP, true);
  EXPECT_FALSE(Capturing());
  SendKey(SDL_SCANCODE_UP, false);
  ExpectBinding("home", SDL_SCANCODE_H, SDL_SCANCODE_UP);
  // Up moved to "home", and the first slot was already empty, so nothing is left here and the file
  // gets an empty list.
  ExpectBinding("dpad_up", 0, 0);
  EXPECT_NE(Config().find("home = [\"H\", \"Up\"]"), std::string::npos) << Config();
  EXPECT_NE(Config().find("dpad_up = []"), std::string::npos) << Config();

  // The same key in the other slot of the same action.
  BeginCapture(IndexOf("home"), 0);
  SendKey(SDL_SCANCODE_UP, true);
  SendKey(SDL_SCANCODE_UP, false);
  // Up was in the second slot. Taking it into the first replaces H and empties the second, so that
  // one key never fills both.
  ExpectBinding("home", SDL_SCANCODE_UP, 0);

  // SDL knows more mouse buttons than the file has names for.
  BeginCapture(IndexOf("home"), 1);
  SendButton(6, true);
  SendButton(6, false);
  ExpectBinding("home", SDL_SCANCODE_UP, kMouse + 6);
  // The binding to button 6 works in memory but is left out of the file, which lists Up alone.
  EXPECT_NE(Config().find("home = [\"Up\"]"), std::string::npos) << Config();
  SendFocus(false);
}

TEST(KeyBindings, QuotesAreEscapedInTheFile) {
  SetBinding(IndexOf("home"), 0, SDL_SCANCODE_BACKSLASH);
  // Empties the slot that the test before may have filled, so the list holds one name.
  SetBinding(IndexOf("home"), 1, 0);
  // The key's name is a single backslash, which a TOML string in double quotes has to write as
  // two.
  EXPECT_NE(Config().find(R"(home = ["\\"])"), std::string::npos) << Config();
}

TEST(KeyBindings, ResetRestoresEveryDefault) {
  ResetDefaults();
  for (u32 i = 0; i < ActionCount(); ++i) {
    EXPECT_EQ(Binding(i, 0), Action(i).defaults[0]) << Action(i).id;
    EXPECT_EQ(Binding(i, 1), Action(i).defaults[1]) << Action(i).id;
  }
  // The configuration had emptied "push", so finding its default here shows that a reset reaches
  // the file as well as memory.
  EXPECT_NE(Config().find("push = [\"E\"]"), std::string::npos) << Config();
}

TEST(KeyBindings, HaveNamesForThePlayer) {
  struct Row {
    u32 code;
    const char *english, *spanish;
  };
  constexpr Row kRows[] = {{0, "-", "-"},
                           {SDL_SCANCODE_SPACE, "Space", "Space"},
                           {kMouse + 1, "Left click", "Clic izquierdo"},
                           {kMouse + 3, "Right click", "Clic derecho"},
                           {kMouse + 6, "Mouse 6", "Raton 6"}};
  for (const Row& row : kRows) {
    // The language changes between two calls in the same process, so BindingName has to follow the
    // environment each time and can't keep its first answer.
    setenv("LC_ALL", "en_GB.UTF-8", 1);
    EXPECT_EQ(BindingName(row.code), row.english);
    setenv("LC_ALL", "es_ES.UTF-8", 1);
    EXPECT_EQ(BindingName(row.code), row.spanish);
  }
  // Leaves a fixed locale for later tests; the earlier value isn't restored.
  setenv("LC_ALL", "C", 1);
}

}  // namespace
