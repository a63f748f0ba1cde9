// Gamepads and remotes as the game's room sees them: expressions, imported profiles, samples of
// remotes and their calibration. Devices come in through the renderer's events.
#include <SDL3/SDL_timer.h>
#include <gtest/gtest.h>

#include <optional>

#include "config/config_places.h"
#include "config/setting_writer.h"
#include "config/user_config.h"
#include "cpu_context.h"
#include "guest_memory.h"
#include "input/controller_names.h"
#include "input/input_blocked.h"
#include "input/pad_bindings.h"
#include "input/wii_remote_input.h"
#include "input_hooks.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_gamepad.h"

namespace {

// Follows input from virtual devices through PADRead, the bound expressions and the remotes'
// samples, up to the calibration and the search for remotes. One Machine serves the whole program:
// it writes a configuration, points the home folders at a temporary place and starts guest memory
// and a renderer without a picture. Changes to a device become visible after NextFrame, which
// handles the events and then polls the remotes. Expressions, settings and remembered remotes are
// global, so tests put back what they change, and some wait for time to pass.
constexpr f32 kGravity = 9.80665f;

// The expression for X breaks off after its operator, to see how a faulty line is treated. The
// trace switch is on for the whole program, as a test further down reads the file it produces.
constexpr const char* kConfig = R"([controller]
wii_accel_trace = true
expr_1_buttons_x = "Button A &"
expr_1_buttons_y = "east"
)";

class Machine : public testing::Environment {
 public:
  // The file and the home folders come first, because what is started afterwards may already look
  // for its settings. The last line handles the events of the start.
  void SetUp() override {
    WriteFile(home_ / "Oxbarrow/Config.toml", kConfig);
    setenv("XDG_DATA_HOME", home_.Path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", home_.Path().c_str(), 1);
    setenv("OXBARROW_KELVANE_KEYBOARD_MOUSE", "0", 1);
    Memory::Init(Memory::Config::WiiDefaults());
    WiiRemoteInput::ConfigureSdlHints(true);
    renderer_.emplace(test::TestRenderer::Options{.backend = OCHRE_BACKEND_NULL});
    ochre_update();
  }
  void TearDown() override {
    // After the renderer is gone, pending settings are written while the folder still exists.
    renderer_.reset();
    RuntimeConfigFile::FinishWritingSettings();
  }
  std::filesystem::path File(const char* name) { return home_ / name; }

 private:
  TemporaryFolder home_;
  std::optional<test::TestRenderer> renderer_;
};
// The framework deletes the environments it is given, so this one must come from new. The
// reference remains for tests that need a file in its folder.
Machine& g_machine = *new Machine;
[[maybe_unused]] const auto* const kMachine = testing::AddGlobalTestEnvironment(&g_machine);

// The events have to be handled before Poll, or it would read the devices as they were.
void NextFrame() {
  ochre_update();
  ochre_update();
  WiiRemoteInput::Poll();
}

std::string Config() {
  // Settings are written in the background; without this the file could still be the old one.
  RuntimeConfigFile::FinishWritingSettings();
  return ReadFile(RuntimeConfigFile::ResolveConfigPath());
}

// ---- Expressions

PADStatus ReadWithExpressions() {
  NextFrame();
  PADStatus status[kPadPorts];
  PADRead(status);
  InputBindings::Apply(status);
  return status[0];
}

TEST(PadBindings, PressControlsOfTheirPort) {
  testing::internal::CaptureStderr();
  // The faulty line brings one complaint, in which ports count from 1, and its text is kept
  // although it has no effect. In the calls the same port is 0, and the control X is 2.
  InputBindings::Reload();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[runtime-config] expression for port 1 Buttons/X: expected start of expression\n");
  EXPECT_EQ(InputBindings::GetExpression(0, 2), "Button A &") << "kept, to be mended";
  EXPECT_EQ(ReadWithExpressions().err, -1);

  VirtualGamepad pad;
  pad.Press(SDL_GAMEPAD_BUTTON_EAST);
  // The button gives B through the usual mapping and Y through the expression. An expression adds
  // to the mapping and does not replace it.
  EXPECT_EQ(ReadWithExpressions().buttonBits, PAD_BUTTON_B | PAD_BUTTON_Y);
  EXPECT_TRUE(InputBindings::IsActive(0, 3));

  std::string error;
  EXPECT_TRUE(InputBindings::SetExpression(0, 3, "", error));
  EXPECT_TRUE(InputBindings::SetExpression(0, 12, "Trigger L", error));
  // Two names for the same movement: up, which SDL reports as a negative y. Both sides hold when
  // the stick is pushed up.
  EXPECT_TRUE(InputBindings::SetExpression(0, 11, "`Left Y+` & `Axis Y-`", error));
  // A text that cannot be parsed is refused, and the former expression stays in force; the pressed
  // right trigger further down depends on it.
  EXPECT_FALSE(InputBindings::SetExpression(0, 11, "(", error));
  EXPECT_EQ(error, "expected start of expression");
  EXPECT_FALSE(InputBindings::SetExpression(4, 0, "1", error));
  EXPECT_EQ(error, "invalid control");
  EXPECT_NE(Config().find("expr_1_triggers_l_analog = \"Trigger L\""), std::string::npos);

  pad.Move(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 0);  // half way
  pad.Move(SDL_GAMEPAD_AXIS_LEFTY, -32767);
  const PADStatus status = ReadWithExpressions();
  // An axis of SDL goes from -32768 to 32767, so 0 is the middle, and half of 255 is cut to 127.
  EXPECT_EQ(status.leftTrigger, 127);
  // B is there because the button is still held. Y has gone with its expression.
  EXPECT_EQ(status.buttonBits, PAD_BUTTON_B | PAD_TRIGGER_R);
  // A click bound to the trigger also pulls it all the way.
  EXPECT_EQ(status.rightTrigger, 255);

  InputBindings::SetInputBlocked(true);
  EXPECT_EQ(ReadWithExpressions().rightTrigger, 0);
  // Blocking silences the expressions themselves as well as the result for the game.
  EXPECT_FALSE(InputBindings::IsActive(0, 11));
  InputBindings::SetInputBlocked(false);
  // Expressions are global and saved, so the tests after this one would otherwise press buttons
  // with them.
  for (u32 target = 0; target < InputBindings::kControlCount; ++target) {
    InputBindings::SetExpression(0, target, "", error);
  }
}

TEST(PadBindings, ComeFromAnotherProgramsProfile) {
  const std::string path = g_machine.File("dolphin-emu/GCPadNew.ini").string();
  // Section names are told apart by case, so gcpad2 is passed over, while spaces before a header
  // do no harm. The section ends at the next header.
  WriteFile(path, R"([gcpad2]
Buttons/A = no
 [GCPad2]
; a comment
Device = SDL/0/Gamepad
Buttons/A = `Button A`
Buttons/B=`Button B` | `Trigger R`
Buttons/X = `Button X` &
Main Stick/Up = `Left Y-`
Rumble/Motor = Motor
[GCPad3]
Buttons/Z = `Back`
)");
  EXPECT_EQ(InputBindings::DefaultDolphinConfigPath(), path);
  std::string report, error;
  // Takes the profile's second pad for port 1. A and B come over; X breaks off and the stick is
  // not supported, which makes the 2 skipped. The device line and the motor are in neither count.
  EXPECT_EQ(InputBindings::ImportDolphinConfig(path, 2, 1, report, error), 2);
  EXPECT_EQ(report,
            "Imported 2 controls from SDL/0/Gamepad; skipped 2 (stick axes and unsupported inputs "
            "keep their existing mapping)");
  EXPECT_EQ(InputBindings::GetExpression(1, 1), "`Button B` | `Trigger R`");
  EXPECT_EQ(InputBindings::GetExpression(1, 4), "");
  // A pad without a section is an error, returned as -1 with a message, not an import of 0
  // controls.
  EXPECT_EQ(InputBindings::ImportDolphinConfig(path, 4, 1, report, error), -1);
  EXPECT_EQ(error, "[GCPad4] not found in " + path);
  EXPECT_EQ(InputBindings::ImportDolphinConfig("/nowhere", 1, 1, report, error), -1);
  EXPECT_EQ(error, "could not open /nowhere");
}

TEST(ControllerNames, AreFoundAsWritten) {
  using ControllerNames::FindNativeButton;
  // Spaces around the name and a threshold after the @ are left out of the comparison; upper and
  // lower case are not, as South shows.
  EXPECT_EQ(FindNativeButton(" south @50")->code, 0u);
  EXPECT_EQ(FindNativeButton("left_stick_up")->code, 0x13281u);
  EXPECT_EQ(FindNativeButton("unmapped")->code, PAD_NATIVE_NONE);
  EXPECT_EQ(FindNativeButton("South"), nullptr);
  EXPECT_EQ(FindNativeButton(""), nullptr);
}

// ---- Remotes

VirtualGamepad::Device Remote(const char* extension) {
  // The kind of remote is told by the name, so the extension is simply appended to it.
  return {std::string("Wii Remote") + extension,
          0x057E,
          0x0306,
          {SDL_SENSOR_ACCEL, SDL_SENSOR_ACCEL_L}};
}

// The extension flag in what the game is told about its first remote.
u32 ExtensionToldToGame() {
  // The function takes the address for its answer from r4; the extension flag is in the word at 8.
  constexpr u32 kInfo = 0x80400000;
  CpuContext context{};
  context.gpr[4] = kInfo;
  EXPECT_TRUE(KelvaneInputTryGetInfoAsync(&context));
  return Memory::Read32(kInfo + 8);
}

TEST(WiiRemotes, AreReadWithTheirExtensions) {
  using namespace WiiRemoteInput;
  struct Case {
    const char* name;
    Kind kind;
    u32 extension;
  };
  // The kinds follow each other on the same port, so a new remote also has to replace the kind
  // remembered from the one before.
  for (const Case& c : {Case{"", Kind::WiiRemote, 0},
                        {" with Nunchuk", Kind::WiiRemoteNunchuk, 1},
                        {" with Classic Controller", Kind::WiiRemoteClassic, 1}}) {
    KpadSample sample;
    {
      VirtualGamepad remote(Remote(c.name));
      NextFrame();
      ASSERT_EQ(EffectiveKind(0), c.kind) << c.name;
      EXPECT_EQ(ExtensionToldToGame(), c.extension);
      ASSERT_TRUE(ReadKpadSample(0, sample));
      // Until the sensor has measured, the remote counts as lying flat: -1 on the y axis, where
      // the game expects gravity.
      EXPECT_EQ(sample.acc[1], -1) << "no reading yet";

      remote.Press(15);  // A
      remote.Press(24);  // left
      // The same controls serve both extensions. On a Nunchuk shoulder and trigger become its two
      // buttons, on a Classic Controller ZL and L; NORTH is seen as X there.
      remote.Press(SDL_GAMEPAD_BUTTON_LEFT_SHOULDER);
      remote.Press(SDL_GAMEPAD_BUTTON_NORTH);
      remote.Move(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 32767);
      remote.Move(SDL_GAMEPAD_AXIS_LEFTX, 32767);
      remote.Move(SDL_GAMEPAD_AXIS_LEFTY, -32768);
      remote.Feel(SDL_SENSOR_ACCEL, 0.5f * kGravity, kGravity, -0.25f * kGravity);
      remote.Feel(SDL_SENSOR_ACCEL_L, 0, -kGravity, 0);
      NextFrame();
      ASSERT_TRUE(ReadKpadSample(0, sample));
      // The mask keeps the remote's own buttons; the Nunchuk's are at 0x6000 in the same word.
      EXPECT_EQ(sample.hold & 0x0FFF, u32{kA | kLeft});
      EXPECT_NEAR(sample.acc[0], 0.5, 1e-5);
      // SDL measures +1 g upwards at rest and the game wants -1, so y changes its sign while x and
      // z keep theirs.
      EXPECT_NEAR(sample.acc[1], -1, 1e-5);
      EXPECT_NEAR(sample.acc[2], -0.25, 1e-5);
      EXPECT_EQ(sample.nunchukPresent, c.kind == Kind::WiiRemoteNunchuk);
      EXPECT_EQ(sample.classicPresent, c.kind == Kind::WiiRemoteClassic);
      if (sample.nunchukPresent) {
        EXPECT_EQ(sample.hold & 0x6000, u32{kZ | kC});
        // Each axis of this stick reaches 1 on its own. The Classic Controller's stick below is
        // brought back to a circle instead, with 0.7071 on both axes.
        EXPECT_EQ(sample.nunchukStick[0], 1);
        EXPECT_EQ(sample.nunchukStick[1], 1);
        EXPECT_NEAR(sample.nunchukAcc[1], 1, 1e-5);
      }
      if (sample.classicPresent) {
        EXPECT_EQ(sample.classicHold, 0x2000u | 0x0080 | 0x0008) << "L, ZL, X";
        EXPECT_EQ(sample.classicTriggerL, 255);
        EXPECT_EQ(sample.classicRaw[0], 511);
        // Turning -32768 round would give 512, one more than ten signed bits can hold, so it stops
        // at 511.
        EXPECT_EQ(sample.classicRaw[1], 511);
        EXPECT_NEAR(sample.classicLeftStick[1], 0.7071, 1e-4);
      }
      // A reading of 5 g on each axis is beyond what the sensor can tell. It is dropped, and the
      // last good one, 0.5, stays.
      remote.Feel(SDL_SENSOR_ACCEL, 5 * kGravity, -5 * kGravity, -5 * kGravity);
      NextFrame();
      ASSERT_TRUE(ReadKpadSample(0, sample));
      EXPECT_NEAR(sample.acc[0], 0.5, 1e-5) << "saturated";
      PADStatus status[kPadPorts];
      PADRead(status);
      // To SDL a remote is a gamepad like others, so PADRead finds it. This takes it out again,
      // and the port counts as empty.
      HideRemotesFromPad(status, kPadPorts);
      EXPECT_EQ(status[0].err, -1);
    }
    NextFrame();
    // The kind outlives a short loss of the connection, with buttons released and the last
    // acceleration kept, so that the game does not see the remote vanish.
    EXPECT_EQ(EffectiveKind(0), c.kind) << "gone for a moment";
    ASSERT_TRUE(ReadKpadSample(0, sample));
    EXPECT_EQ(sample.hold, 0u);
    EXPECT_NEAR(sample.acc[0], 0.5, 1e-5);
    VirtualGamepad again(Remote(c.name));
    NextFrame();
    ASSERT_TRUE(ReadKpadSample(0, sample));
    EXPECT_EQ(sample.hold, 0u);
  }
  // Longer than a lost remote is remembered. No frame is run afterwards, so the question itself
  // has to take the elapsed time into account.
  SDL_Delay(3000);
  KpadSample sample;
  EXPECT_EQ(EffectiveKind(0), Kind::None) << "gone for good";
  EXPECT_FALSE(ReadKpadSample(0, sample));
  const std::string trace =
      ReadFile(RuntimeConfigFile::ApplicationDataDirectory() / "wii_accel_trace.csv");
  // The held buttons A and left, 0x0801, then the three axes as SDL gave them, a flag, and the
  // same axes as the game gets them, with y turned round.
  EXPECT_NE(trace.find(",1,0801,0.5000,1.0000,-0.2500,1,0.5000,-1.0000,-0.2500\n"),
            std::string::npos)
      << trace;
}

TEST(WiiRemotes, AreToldFromOtherPads) {
  using WiiRemoteInput::Kind;
  // The name alone decides, also when it is null. An unknown extension still leaves a usable
  // remote, but a Pro Controller with the remote's name in front is none.
  struct Case {
    const char* name;
    Kind expected;
  };
  for (const Case& c : {Case{nullptr, Kind::None},
                        {"Wii Remote Pro Controller", Kind::None},
                        {"Wii U Pro Controller", Kind::WiiUPro},
                        {"Classic Controller", Kind::None},
                        {"Wii Remote with Unknown Extension", Kind::WiiRemote}}) {
    EXPECT_EQ(WiiRemoteInput::KindForName(c.name), c.expected) << c.name;
  }
  VirtualGamepad pro({"Wii U Pro Controller", 0x057E, 0x0330, {}});
  pro.Press(SDL_GAMEPAD_BUTTON_EAST);
  NextFrame();
  WiiRemoteInput::KpadSample sample;
  EXPECT_EQ(WiiRemoteInput::KindForPort(0), Kind::WiiUPro);
  EXPECT_FALSE(WiiRemoteInput::ReadKpadSample(0, sample));
  // On an ordinary pad this button gives B, as in the first test. Here EAST carries the label A
  // and is passed on as A. The device remains a pad and has no remote's sample.
  EXPECT_EQ(ReadWithExpressions().buttonBits, PAD_BUTTON_A) << "as its buttons are labelled";
}

TEST(WiiRemotes, ConvertClassicSticks) {
  using namespace WiiRemoteInput;
  // Sixteen bits become ten by a division by 64. Halves are rounded away from zero, so 32 gives 1
  // and -32 gives -1.
  EXPECT_EQ(ClassicStickRaw(-32768, true), 511);
  EXPECT_EQ(ClassicStickRaw(-32768, false), -512);
  EXPECT_EQ(ClassicStickRaw(32, false), 1);
  EXPECT_EQ(ClassicStickRaw(-32, false), -1);
  // 16384 / 64 is 256, and the flag turns the sign round.
  EXPECT_EQ(KernelClassicStickRaw(16384, true), -256);
  struct Case {
    s16 raw[2];
    f32 expected[2];
  };
  // A value of 60 is still in the dead zone, 308 is already full way. Both axes at full way would
  // be longer than 1, so they are brought back to 0.7071 each.
  for (const Case& c :
       {Case{{60, 0}, {0, 0}}, {{-308, 0}, {-1, 0}}, {{308, 308}, {0.70711f, 0.70711f}}}) {
    f32 stick[2];
    ClassicStickFloat(c.raw, stick);
    EXPECT_NEAR(stick[0], c.expected[0], 1e-4);
    EXPECT_NEAR(stick[1], c.expected[1], 1e-4);
  }
}

// Holds the remote like this until the calibration ends.
std::string Calibrate(VirtualGamepad& remote, f32 x, f32 y, f32 z, f32 lastX) {
  WiiRemoteInput::StartAccelCalibration(0);
  // A calibration takes 90 readings, one for each frame. After the last one the progress is 0
  // again and a message tells the result.
  for (int i = 0; i < 90; ++i) {
    EXPECT_TRUE(WiiRemoteInput::IsAccelCalibrating(0)) << i;
    EXPECT_NEAR(WiiRemoteInput::AccelCalibrationProgress(), i / 90.0, 1e-4);
    // The last reading alone can be given another x, so a movement has to be noticed even in the
    // final frame.
    remote.Feel(SDL_SENSOR_ACCEL, (i < 89 ? x : lastX) * kGravity, y * kGravity, z * kGravity);
    NextFrame();
  }
  EXPECT_EQ(WiiRemoteInput::AccelCalibrationProgress(), 0);
  const char* message = WiiRemoteInput::AccelCalibrationMessage(0);
  return message != nullptr ? message : "";
}

TEST(WiiRemotes, AreCalibratedLyingFlat) {
  using namespace WiiRemoteInput;
  StartAccelCalibration(0);
  // Without a remote nothing starts, and the reason is left as the message. It disappears once a
  // remote is on the port.
  EXPECT_STREQ(AccelCalibrationMessage(0), "No Wii Remote on this port.");
  {
    VirtualGamepad remote(Remote(""));
    NextFrame();
    EXPECT_EQ(AccelCalibrationMessage(0), nullptr) << "it was about the empty port";
    f32 sdl[3], kpad[3];
    EXPECT_FALSE(ReadAccelDebug(0, sdl, kpad))
        << "switches the sensor on, which has to measure first";
    // Sine and cosine keep the total at 1 g and change the tilt alone. A tilt of 15 degrees is
    // still accepted as flat, 25 is not.
    const f32 sine15 = 0.258819f, cosine15 = 0.965926f, sine25 = 0.422618f, cosine25 = 0.906308f;
    EXPECT_EQ(Calibrate(remote, 0, 0, 1, 0),
              "Failed: the remote was not resting flat with the buttons up.");
    EXPECT_EQ(Calibrate(remote, sine25, cosine25, 0, sine25),
              "Failed: the remote was not resting flat with the buttons up.");
    EXPECT_EQ(Calibrate(remote, 0, 1, 0, 0.2f),
              "Failed: the remote moved. Put it down, buttons up, and try again.");
    EXPECT_TRUE(Calibrate(remote, sine15, cosine15, 0, sine15).starts_with("Calibrated:"));
    // The offset is what differs from lying flat: 0.02 - 0, 1.01 - 1 and -0.03 - 0. The offset
    // from the run before, at 15 degrees, must not be mixed into it.
    EXPECT_EQ(Calibrate(remote, 0.02f, 1.01f, -0.03f, 0.02f),
              "Calibrated: offset x +0.020  y +0.010  z -0.030 g");
    KpadSample sample;
    ASSERT_TRUE(ReadKpadSample(0, sample));
    // The stored offset is taken from the last reading, which leaves exactly 1 g, turned round for
    // the game.
    EXPECT_NEAR(sample.acc[0], 0, 1e-4);
    EXPECT_NEAR(sample.acc[1], -1, 1e-4);
    EXPECT_NEAR(sample.acc[2], 0, 1e-4);
    EXPECT_TRUE(ReadAccelDebug(0, sdl, kpad));
    EXPECT_NEAR(sdl[1], 1, 1e-4);
    EXPECT_NEAR(kpad[1], -1, 1e-4);
    // Left unfinished on purpose: the remote goes at the end of this block, and the calibration
    // must stop with it.
    StartAccelCalibration(0);
  }
  NextFrame();
  EXPECT_FALSE(IsAccelCalibrating(0)) << "pulled out";
  VirtualGamepad again(Remote(""));
  NextFrame();
  // The offset belongs to the port and not to the device, so a newly connected remote gets it too.
  EXPECT_NEAR(ReadAccelOffset(0).z, -0.03, 1e-4) << "from Config.toml";
  ClearAccelCalibration(0);
  EXPECT_STREQ(AccelCalibrationMessage(0), "Calibration cleared.");
  EXPECT_EQ(ReadAccelOffset(0).z, 0);
  // A port that was not calibrated says so through its flag; zeros alone could also be a result.
  EXPECT_FALSE(ReadAccelOffset(1).valid);
}

TEST(WiiRemotes, AreLookedForAgain) {
  using namespace WiiRemoteInput;
  // Returns what the work wrote to the error output, where the search reports its steps.
  const auto say = [](auto work) {
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
  };
  // Two requests before a frame are one rescan. The frame turns the driver off, which is the first
  // half of it.
  EXPECT_EQ(say([] {
              RescanNow();
              RescanNow();
              NextFrame();
            }),
            "[runtime-config] Wii Remote rescan #1: HIDAPI Wii driver disabled\n");
  // The driver stays off for a moment before a later frame turns it on again. ScanCount then has 1
  // for the two requests.
  SDL_Delay(100);
  EXPECT_EQ(say(NextFrame),
            "[runtime-config] Wii Remote rescan #1: HIDAPI Wii driver re-enabled (0 controller(s) "
            "known to ochre)\n");
  EXPECT_EQ(ScanCount(), 1u);
  // The continuous search is announced in the next frame and ends when a remote appears. The
  // setting is global, so it is turned off again at the end.
  RuntimeConfigFile::Get().wii_continuous_scan.Set(true);
  EXPECT_EQ(
      say(NextFrame),
      "[runtime-config] No Wii Remote connected; scanning for one (press 1+2 on the remote)\n");
  EXPECT_TRUE(IsScanning());
  VirtualGamepad remote(Remote(""));
  EXPECT_EQ(say(NextFrame), "[runtime-config] Wii Remote found after 1 rescan(s)\n");
  EXPECT_FALSE(IsScanning());
  RuntimeConfigFile::Get().wii_continuous_scan.Set(false);
}

}  // namespace
