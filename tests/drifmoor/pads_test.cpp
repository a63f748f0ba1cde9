// Gamepads and remotes as the game reads them.
#include <SDL3/SDL_gamepad.h>
#include <gtest/gtest.h>

#include <optional>

#include "drifmoor/pads/entries.h"
#include "input/input_blocked.h"
#include "input/pad_rumble.h"
#include "input/wii_remote_input.h"
#include "ios/guest_completions.h"
#include "pad.h"
#include "tests/drifmoor/guest/program.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_gamepad.h"

namespace {

// Plugs in virtual gamepads, calls the game's numbered entries for pads and remotes, and checks
// the records they leave in guest memory. The tests share one guest memory, one home folder and
// one renderer without a picture, made before the first test and dropped after the last. A
// device's state travels as events through ochre_update into the input code, and from there an
// entry writes it to kRecords, so Read has to follow a change before the result is examined. Input
// blocking, rumble and the library's start state are global, so the order of steps matters.
constexpr u32 kRecords = 0x80600000, kType = 0x80601000;
constexpr f32 kGravity = 9.80665f;

// Pairs of r3 and r4, in the order of the calls. It outlives a test, so a test clears it before it
// counts on its contents.
std::vector<std::pair<u32, s32>> g_heard;
const GuestFunction kCallback(0x80408000, "remote_callback", [](CpuContext* context) {
  g_heard.emplace_back(context->gpr[3], static_cast<s32>(context->gpr[4]));
});

class DrifmoorPads : public testing::Test {
 protected:
  // The home folder is redirected before memory, input and renderer start, so that settings are
  // looked for and written in the temporary folder.
  static void SetUpTestSuite() {
    home_.emplace();
    setenv("XDG_DATA_HOME", home_->Path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", home_->Path().c_str(), 1);
    Memory::Init(Memory::Config::WiiDefaults());
    WiiRemoteInput::ConfigureSdlHints(true);
    renderer_.emplace(test::TestRenderer::Options{.backend = OCHRE_BACKEND_NULL});
    EXPECT_EQ(func_801AF2F0(), 1u);
  }
  static void TearDownTestSuite() {
    // The renderer goes while its home folder still exists.
    renderer_.reset();
    home_.reset();
  }
  static u32 Read() {
    ochre_update();
    ochre_update();
    return func_801AF44C(kRecords);
  }
  static inline std::optional<TemporaryFolder> home_;
  static inline std::optional<test::TestRenderer> renderer_;
};

TEST_F(DrifmoorPads, FillFourRecords) {
  EXPECT_EQ(func_801AF44C(0), 0u);
  EXPECT_EQ(func_801AF0DC(0xF0000000), 1u);
  EXPECT_EQ(func_801AF1E4(0xF0000000), 1u);
  // Its triggers have a click at the end beside their way.
  VirtualGamepad pad({"GameCube Controller Adapter", 0x057E, 0x0337, {}});
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  pad.Press(SDL_GAMEPAD_BUTTON_LEFT_SHOULDER);
  pad.Move(SDL_GAMEPAD_AXIS_LEFTX, 32767);
  Read();
  // The Read before this lets the new pad come in and take port 0, whose mapping is changed here.
  // The shoulder button then counts as the left trigger's click.
  PADSetButtonMapping(0, {SDL_GAMEPAD_BUTTON_LEFT_SHOULDER, PAD_TRIGGER_L});
  EXPECT_EQ(Read(), 0x80000000u);
  // A record has 12 bytes: buttons at 0, the stick's x at 2, the triggers at 6 and 7, the error at
  // 10. Port 1 thus has its error at 1 * 12 + 10 = 22, and 0xFF there is -1, no controller.
  EXPECT_EQ(Memory::Read16(kRecords), PAD_BUTTON_A | PAD_TRIGGER_L);
  EXPECT_GT(static_cast<s8>(Memory::Read8(kRecords + 2)), 50);
  EXPECT_EQ(Memory::Read8(kRecords + 6), 255);  // all the way when it clicks
  EXPECT_EQ(Memory::Read8(kRecords + 7), 0);
  EXPECT_EQ(Memory::Read16(kRecords + 10), 0);
  for (u32 port = 1; port < 4; ++port) EXPECT_EQ(Memory::Read8(kRecords + port * 12 + 10), 0xFF);

  InputBindings::SetInputBlocked(true);
  Read();
  EXPECT_EQ(Memory::Read8(kRecords + 6), 0);
  InputBindings::SetInputBlocked(false);

  func_801AF908(0, 1);
  EXPECT_NE(pad.rumble, VirtualGamepad::Rumble());
  // The same call as before now leaves the motor at rest. The switch is global and is set back at
  // the end.
  PAD_HLE_SetRumbleEnabled(false);
  func_801AF908(0, 1);
  EXPECT_EQ(pad.rumble, VirtualGamepad::Rumble());
  PAD_HLE_SetRumbleEnabled(true);
}

TEST_F(DrifmoorPads, RemotesComeWithTheirExtension) {
  Read();
  EXPECT_EQ(func_80197380(0, kRecords, 16), 0u);
  EXPECT_EQ(Memory::Read8(kRecords + 0x5D), 0xFF);
  EXPECT_EQ(func_8019812C(0, kRecords, 2), 0u);
  EXPECT_EQ(Memory::Read8(kRecords + 56 + 41), 0xFF);
  // The state is 0 until func_801BF5C4 has run and 3 afterwards. Before it the format of an empty
  // channel is -2, later it is 2, so no earlier test may make that call.
  EXPECT_EQ(func_801BF64C(), 0);
  EXPECT_EQ(func_801C0B54(0), -2);
  EXPECT_EQ(func_801BF5C4(), 0);
  EXPECT_EQ(func_801BF64C(), 3);

  VirtualGamepad remote(
      {"Wii Remote with Nunchuk", 0x057E, 0x0306, {SDL_SENSOR_ACCEL, SDL_SENSOR_ACCEL_L}});
  Read();
  func_80197380(0, kRecords, 1);  // switches the sensors on
  remote.Press(15);               // A
  remote.Feel(SDL_SENSOR_ACCEL, 0.5f * kGravity, kGravity, 0);
  Read();
  EXPECT_EQ(Memory::Read8(kRecords + 10), 0xFF) << "no pad";
  Memory::Write32(kType, 99);
  // Initialisers in braces are evaluated in order, so a row that reads kType sees what the probe
  // in the row above it wrote. The 99 put there first shows that the probe did write.
  const struct {
    const char* what;
    s32 is, expected;
  } cases[] = {
      {"probe", func_801C0990(0, kType), 0},
      {"type", static_cast<s32>(Memory::Read32(kType)), 1},
      {"format", func_801C0B54(0), 5},
      {"set format", func_801C0B9C(0, 5), -1},
      {"probe an empty channel", func_801C0990(1, kType), -1},
      {"its type", static_cast<s32>(Memory::Read32(kType)), 0},
      {"its format", func_801C0B54(1), 2},
      {"probe no channel", func_801C0990(4, kType), -6},
      {"format of no channel", func_801C0B54(4), -6},
      {"set format of no channel", func_801C0B9C(4, 5), -6},
  };
  for (const auto& row : cases) EXPECT_EQ(row.is, row.expected) << row.what;

  EXPECT_EQ(func_80197380(0, kRecords, 16), 1u);
  EXPECT_EQ(Memory::Read32(kRecords) & 0x0FFF, u32{WiiRemoteInput::kA});
  // 4.903325 divided by 9.80665 is 0.5, whose bits as a float are 0x3F000000.
  EXPECT_EQ(Memory::Read32(kRecords + 0x0C), 0x3F000000u) << "half a g to the side";
  EXPECT_EQ(func_8019812C(0, kRecords, 100), 1u);
  // 16 * 56 is the first byte behind the sixteenth record. The mark is set after one call and must
  // outlive a second that asks for 100.
  Memory::Write32(kRecords + 16 * 56, 0x12345678);
  func_8019812C(0, kRecords, 100);
  EXPECT_EQ(Memory::Read32(kRecords + 16 * 56), 0x12345678u) << "16 entries at most";

  InputBindings::SetInputBlocked(true);
  EXPECT_EQ(func_80197380(0, kRecords, 1), 1u);
  EXPECT_EQ(Memory::Read32(kRecords), 0u);
  EXPECT_EQ(Memory::Read32(kRecords + 0x0C), 0x3F000000u) << "gravity goes on";
  InputBindings::SetInputBlocked(false);
  for (const u32 wrong : {4u, 5u}) EXPECT_EQ(func_80197380(wrong, kRecords, 1), 0u);
}

TEST_F(DrifmoorPads, CallbacksHearThatThereIsNoRemote) {
  g_heard.clear();
  EXPECT_EQ(func_801C0CA4(0, kRecords, 0x80408000), -1);
  EXPECT_EQ(func_801C0FF8(7, 1, 0x80408000), -6);
  // Without a callback the result is the same and nobody is told, which is why g_heard has two
  // entries for three calls.
  EXPECT_EQ(func_801C0CA4(0, kRecords, 0), -1);
  EXPECT_EQ(g_heard, (std::vector<std::pair<u32, s32>>{{0, -1}, {7, -6}}));

  g_heard.clear();
  EXPECT_EQ(func_801BF640(0x80408000), 0u);
  EXPECT_EQ(func_801BF63C(), 1);  // none runs
  EXPECT_EQ(func_801BF634(), 1);
  EXPECT_EQ(func_801BF638(), 0);
  EXPECT_EQ(func_801BF63C(), 1);
  // The call has only queued its callback; NandProcessPendingCallbacks delivers it, with 1 and 0.
  EXPECT_TRUE(g_heard.empty());
  EXPECT_TRUE(NandProcessPendingCallbacks(nullptr, 1));
  EXPECT_EQ(g_heard, (std::vector<std::pair<u32, s32>>{{1, 0}}));
  EXPECT_EQ(func_801BF640(0), 0x80408000u);
}

}  // namespace
