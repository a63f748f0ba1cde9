/*
 * Prepares the process for the input tests and gives them ways to act as the window and the game.
 * Before the first test, an environment writes a Config.toml into a temporary home, installs the
 * fake cursor and guest memory, and only then asks for a binding, so that the settings are read
 * from that file. The Send functions build SDL events and pass them to the input code's event
 * handler, while Call runs a hook on a fresh CPU context.
 */
#include "tests/input/input_room.h"

#include <gtest/gtest.h>

#include "config/setting_writer.h"
#include "guest_memory.h"
#include "input/input_blocked.h"
#include "input/key_bindings.h"
#include "input/keyboard_mouse.h"
#include "input/virtual_remote.h"
#include "tests/support/temporary_folder.h"

TestCursor g_testCursor;
std::string g_saidWhileLoading;

namespace {

// The misspelt names, the third key of "pull", the empty name and the unknown "jump" are intended;
// ComeFromConfig in key_bindings_test.cpp checks what becomes of them.
constexpr const char* kConfig = R"([kelvane_keys]
a = ["Mouse Left"]
b = ["Mouse right", "Spcae"]
push = []
pull = ["E", "Q", "R"]
dpad_up = ["", "Up"]
jump = ["J"]
)";

class InputRoom : public testing::Environment {
 public:
  void SetUp() override {
    WriteFile(home_ / "Oxbarrow/Config.toml", kConfig);
    setenv("XDG_DATA_HOME", home_.Path().c_str(), 1);
    ReplaceCursor(&g_testCursor);
    Memory::Init(Memory::Config::WiiDefaults());
    testing::internal::CaptureStderr();
    // The answer is dropped: the call is there to have the settings read while stderr is captured.
    KelvaneKeyBindings::Binding(0, 0);
    g_saidWhileLoading = testing::internal::GetCapturedStderr();
  }
  // Runs while home_ still exists, so pending writes have a folder to go to.
  void TearDown() override { RuntimeConfigFile::FinishWritingSettings(); }

 private:
  TemporaryFolder home_;
};
// Registers during static initialisation, before the tests run. GoogleTest owns the environment
// and deletes it.
[[maybe_unused]] const auto* const kRoom = testing::AddGlobalTestEnvironment(new InputRoom);

void Send(SDL_Event event) { KelvaneKeyboardMouseHandleEvent(event); }

}  // namespace

void SendFocus(bool focused) {
  SDL_Event event{};
  event.window.type = focused ? SDL_EVENT_WINDOW_FOCUS_GAINED : SDL_EVENT_WINDOW_FOCUS_LOST;
  event.window.windowID = kWindow;
  Send(event);
}

void SendKey(SDL_Scancode key, bool down, bool repeat) {
  SDL_Event event{};
  event.key.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP;
  event.key.scancode = key;
  event.key.down = down;
  event.key.repeat = repeat;
  Send(event);
}

void SendButton(u8 button, bool down) {
  SDL_Event event{};
  event.button.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP;
  event.button.button = button;
  event.button.down = down;
  Send(event);
}

void SendMotion(f32 x, f32 y, f32 dx, f32 dy) {
  SDL_Event event{};
  event.motion.type = SDL_EVENT_MOUSE_MOTION;
  event.motion.windowID = kWindow;
  event.motion.x = x;
  event.motion.y = y;
  event.motion.xrel = dx;
  event.motion.yrel = dy;
  Send(event);
}

void NextRetrace() { Memory::Write32(kRetraceWord, Memory::Read32(kRetraceWord) + 1); }

HookAnswer Call(bool (*hook)(CpuContext*), u32 r3, u32 r4, u32 r5) {
  CpuContext context{};
  context.gpr[3] = r3;
  context.gpr[4] = r4;
  context.gpr[5] = r5;
  const bool answered = hook(&context);
  // A hook that leaves r3 alone gives back the argument as its result, so look at answered first.
  return {answered, static_cast<s32>(context.gpr[3])};
}
