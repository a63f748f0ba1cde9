// The overlay's windows with real keys and gamepads, and what each change does to the running
// system and to Config.toml.
#include <SDL3/SDL_timer.h>
#include <X11/keysym.h>
#include <gtest/gtest.h>

#include <optional>

#include "config/config_places.h"
#include "config/setting_writer.h"
#include "config/user_config.h"
#include "gx/gx_render_space.h"
#include "input/input_blocked.h"
#include "input/key_bindings.h"
#include "input/pad_bindings.h"
#include "ochre.h"
#include "overlay/gamepad_database.h"
#include "overlay/native_binding_text.h"
#include "overlay/settings_overlay.h"
#include "pad.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/overlay/panel_user.h"
#include "tests/support/player_windows.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_gamepad.h"

namespace {

using test::OpenMenu;
using test::Pass;
using test::Press;
using test::Tap;

// These values are awkward on purpose: 8 and 120 don't go together, "nonsense" is no button, and
// the comments must survive every rewrite.
constexpr const char* kConfig = R"(# The player's own words
[video]
resolution_multiplier = 8 # large
frame_interpolation_fps = 120

[controller]
a = "east, north"
b = "nonsense"
)";

// Set up once before the first test. All tests share this one window, overlay and config, so what
// one of them changes is still there for the next, and each has to close the panels it opened.
class Machine : public testing::Environment {
 public:
  void SetUp() override {
    // The files and the variable come first, because the settings are read from them when the
    // overlay starts.
    WriteFile(home_ / "Oxbarrow/Config.toml", kConfig);
    WriteFile(home_ / "Oxbarrow/gamecontrollerdb.txt", "# mine\nnonsense\n");
    setenv("XDG_DATA_HOME", home_.Path().c_str(), 1);
    renderer_.emplace(test::TestRenderer::Options{
        // Higher than any panel: what is scrolled away can't be opened.
        .windowWidth = 1280,
        .windowHeight = 3000,
        .backend = OCHRE_BACKEND_NULL});
    settings_overlay::ImGuiInit(&renderer_->info().windowSize);
    settings_overlay::InitializeRuntimeSettings();
    Pass(2);
  }
  void TearDown() override { renderer_.reset(); }

 private:
  TemporaryFolder home_;
  std::optional<test::TestRenderer> renderer_;
};
// GoogleTest owns the environment and deletes it. Registering it here happens before any test
// runs.
[[maybe_unused]] const auto* const kMachine = testing::AddGlobalTestEnvironment(new Machine);

// Waits until pending settings are written, then looks for a line that begins with the given text.
// The added line break lets the first line match too. Only the beginning counts: "port_1 = [0" is
// also found in "port_1 = [0.05".
bool InConfig(const std::string& line) {
  RuntimeConfigFile::FinishWritingSettings();
  const std::string text = ReadFile(RuntimeConfigFile::ResolveConfigPath());
  return ("\n" + text).find("\n" + line) != std::string::npos;
}

RuntimeUserConfig& Settings() { return RuntimeConfigFile::Get(); }

// The tab bar is looked up by its ID, so the panel must be open and drawn before. The choice takes
// effect in the next frame, hence the passes.
void OpenTab(const char* name) {
  const ImGuiWindow* panel = FindPanel("Options [F1]");
  ASSERT_TRUE(panel);
  ImGuiTabBar* bar =
      ImGui::GetCurrentContext()->TabBars.GetByKey(ControlIn(panel, {"KelvaneOptionsTabs"}));
  bar->NextSelectedTabId = ControlIn(panel, {"KelvaneOptionsTabs", name});
  Pass(2);
}

TEST(Panels, StartWithWhatFitsTogether) {
  // The 8 of the file was lowered to 4 because of the 120 images, and the player's remark behind
  // it was kept.
  EXPECT_TRUE(InConfig("resolution_multiplier = 4 # large")) << "120 images a second";
  EXPECT_EQ(ochre_get_frame_interpolation_fps(), 120u);
  EXPECT_TRUE(InConfig("# The player's own words"));
}

// With nothing else to show no window is drawn after the panel.
TEST(Panels, AKeyThatIsGivenUpIsNotWaitedFor) {
  Settings().show_fps.Set(false);
  Tap(XK_F1);
  OpenTab("Controls");
  ImGuiWindow* page = FindPanel("/Controls");
  // The key's button has to be scrolled into view before it can be pressed.
  ImGui::SetScrollY(page, page->ScrollMax.y);
  Pass(2);
  Press("/Controls", {"kelvane_key_bindings", 64, "K"});
  EXPECT_TRUE(KelvaneKeyBindings::Capturing());
  // F1 closes the panel while it waits for a key. The page is no longer drawn then, so the waiting
  // must end without its help.
  Tap(XK_F1);
  EXPECT_FALSE(KelvaneKeyBindings::Capturing());
  Settings().show_fps.Set(true);
}

TEST(Panels, ControlsChangeTheirSettings) {
  struct Case {
    const char* tab;
    f32 scrolled;                                   // a list can't be opened where it isn't seen
    std::vector<std::vector<const char*>> presses;  // a window, then the way to the control
    const char* line;
  };
  // Each line names what the file must hold after the presses. A choice takes two: the first opens
  // the list, the second picks from the "##Combo" window.
  const Case cases[] = {
      {"Video", 0, {{"/Video", "2x (1280x912)"}}, "resolution_multiplier = 2"},
      {"Video",
       0,
       {{"/Video", "Console copy filter (softens the image like the Wii)", "##switch"}},
       "disable_copy_filter = false"},
      {"Video", 0.5f, {{"/Video", "Antialiasing", "##choice"}, {"##Combo", "MSAA 4x"}}, "msaa = 4"},
      {"Video",
       1,
       {{"/Video", "Frame interpolation (Ochre)", "##choice"}, {"##Combo", "Off (60 images/s)"}},
       "frame_interpolation_fps = 0"},
      {"Controls",
       0,
       {{"/Controls", "Hide the mouse cursor while playing", "##switch"}},
       "hide_cursor = false"},
      {"Audio", 0, {{"/Audio", "Mute", "##switch"}}, "muted = true"},
      {"Audio",
       0,
       {{"/Audio", "Console sound mode", "##choice"}, {"##Combo", "Mono"}},
       "sound_mode = \"mono\""},
      {"Performance",
       0,
       {{"/Performance", "Fast disc reads", "##switch"}},
       "fast_disc_reads = false"},
  };
  Tap(XK_F1);
  for (const Case& c : cases) {
    OpenTab(c.tab);
    ImGuiWindow* page = FindPanel(std::string("/") + c.tab);
    ASSERT_TRUE(page);
    // A share of the way down: 0 is the top, 0.5 the middle and 1 the end of the page.
    ImGui::SetScrollY(page, c.scrolled * page->ScrollMax.y);
    Pass(2);
    for (const auto& press : c.presses) {
      // Looked up for each press, because the list's window exists only after the press before it.
      ImGuiWindow* window = FindPanel(press[0]);
      ASSERT_TRUE(window) << press[0];
      ImGuiID id = window->ID;
      for (size_t i = 1; i < press.size(); ++i) id = ImHashStr(press[i], 0, id);
      ImGui::ActivateItemByID(id);
      Pass(4);
    }
    EXPECT_TRUE(InConfig(c.line)) << c.line;
  }
  // The setting reaches the running renderer too, not only the file.
  EXPECT_EQ(ochre_get_frame_interpolation_fps(), 0u) << "at once";
  Tap(XK_F1);
  EXPECT_FALSE(FindPanel("Options [F1]"));
}

TEST(Panels, AreSteeredByKeysAndGamepadsAlone) {
  VirtualGamepad pad;
  const auto press = [&pad](SDL_GamepadButton button) {
    pad.Press(button);
    Pass(3);
    pad.Press(button, false);
    Pass(3);
  };
  // Gives the overlay time to notice the new gamepad.
  Pass(3);
  Tap(XK_F10);
  Pass(3);
  press(SDL_GAMEPAD_BUTTON_DPAD_RIGHT);  // Graphics
  press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);   // its first line
  press(SDL_GAMEPAD_BUTTON_SOUTH);
  EXPECT_TRUE(InConfig("force_16_9 = true"));
  // Return acts on the line that the gamepad reached, so both move the same selection. It also
  // puts the setting back.
  Tap(XK_Return);
  Pass(3);
  EXPECT_TRUE(InConfig("force_16_9 = false"));
  Tap(XK_F10);
}

TEST(Panels, EscapeLeadsBackAndInputHasOneOwner) {
  const auto blocked = [] { return InputBindings::InputBlocked(); };
  Tap(XK_F10);
  OpenMenu("Graphics");
  EXPECT_TRUE(FindPanel("##Menu_00"));
  EXPECT_TRUE(blocked());
  // One press closes the bar together with its open menu.
  Tap(XK_Escape);
  EXPECT_FALSE(FindPanel("##MainMenuBar"));
  EXPECT_FALSE(blocked());
  // Held down and checked after a single frame: the prompt isn't there yet, and the game must
  // still get this press. Two frames later the prompt owns the input.
  test::Key(XK_Escape, true);
  EXPECT_FALSE(blocked()) << "the game pauses by the same key";
  Pass(2);
  EXPECT_TRUE(FindPanel("Exit"));
  EXPECT_TRUE(blocked());
  test::Key(XK_Escape, false);
  // Inside the prompt the same key takes it away again.
  Tap(XK_Escape);
  Pass();
  EXPECT_FALSE(FindPanel("Exit"));
  EXPECT_FALSE(blocked());
  Tap(XK_Escape);
  Pass(2);
  EXPECT_TRUE(FindPanel("Exit"));
  // Return without any choice made must land on "Cancel", or the program would end here.
  Tap(XK_Return);
  Pass();
  EXPECT_FALSE(FindPanel("Exit")) << "\"Cancel\" was chosen already";
}

TEST(Panels, FitAgainWhenTheirLettersHaveGrown) {
  const auto resize = [](unsigned width, unsigned height, f32 letters) {
    ASSERT_TRUE(ResizeWindowTitled("Renderer test", width, height, 5));
    // The new size arrives through the display server after some time. This waits for the letters
    // to change, for 500 rounds of at least 5 ms, and the check below reports it if they never do.
    for (int i = 0; i < 500 && ImGui::GetFontSize() != letters; ++i) {
      Pass();
      SDL_Delay(5);
    }
    Pass(2);
    EXPECT_EQ(ImGui::GetFontSize(), letters);
  };
  Tap(XK_F1);
  const f32 width = FindPanel("Options [F1]")->Size.x, letters = ImGui::GetFontSize();
  resize(640, 480, 14);
  // The panel is limited to the width of the small window.
  EXPECT_EQ(FindPanel("Options [F1]")->Size.x, 640);
  // Back at the first size the width must be exactly the old one, so nothing may add up over
  // repeated changes.
  resize(1280, 3000, letters);
  EXPECT_EQ(FindPanel("Options [F1]")->Size.x, width);
  Tap(XK_F1);
}

// Needs the sound muted, as ControlsChangeTheirSettings leaves it, so it can't run alone.
TEST(Panels, MuteKeyIsCapturedAndStaysQuietWhileTyping) {
  Tap(XK_F10);
  OpenMenu("Audio: Muted###AudioSettingsMenu");
  // ImGui takes the ID from "###" on, so the words before it may change without breaking this
  // path.
  Press("##Menu_00", {"Mute shortcut", "\\###value"});
  ASSERT_TRUE(FindPanel("Rebind input"));
  Tap(XK_m);
  Pass();
  EXPECT_FALSE(FindPanel("Rebind input"));
  // 16 is SDL's scancode for M, which the file stores instead of the letter.
  EXPECT_TRUE(InConfig("mute_key = 16"));
  EXPECT_TRUE(Settings().muted.Value()) << "the captured press mutes nothing";
  // The bar must be closed first. The three presses that follow turn the sound on, off and on
  // again, and only turning it off brings up a notice.
  Tap(XK_F10);
  Tap(XK_m);
  EXPECT_FALSE(Settings().muted.Value());
  EXPECT_TRUE(InConfig("muted = false"));
  EXPECT_FALSE(FindPanel("##notices"));
  Tap(XK_m);
  EXPECT_TRUE(FindPanel("##notices")) << "it says how the sound comes back";
  Tap(XK_m);
}

// ---- Controllers

std::vector<u32> CodesOfA() {
  // The main and the second binding of the first button on the first port.
  u32 count = 0;
  return {PADGetButtonMappings(0, &count)[0].nativeButton,
          PADGetAltButtonMappings(0, &count)[0].nativeButton};
}

TEST(ControllerPanel, BindsWhatThePlayerPresses) {
  VirtualGamepad pad;
  // Starts before the frames in which the gamepad is taken up, because the complaint about the
  // config's "nonsense" comes then.
  testing::internal::CaptureStderr();
  Pass(3);
  EXPECT_EQ(CodesOfA(), (std::vector<u32>{SDL_GAMEPAD_BUTTON_EAST, SDL_GAMEPAD_BUTTON_NORTH}));
  EXPECT_NE(testing::internal::GetCapturedStderr().find("Unknown controller.b button 'nonsense'"),
            std::string::npos);

  Tap(XK_F10);
  OpenMenu("Controller settings");
  // With "##" the visible words are part of the ID, unlike with "###". So each call has to name
  // the present binding: East first, then South, then the stick.
  const auto capture = [](const char* label) { Press("##Menu_00", {0, label}); };
  pad.Press(SDL_GAMEPAD_BUTTON_WEST);
  Pass();
  capture("East (B / Circle)##primary");
  Pass(2);
  EXPECT_TRUE(FindPanel("Rebind input")) << "what was held doesn't count";
  pad.Press(SDL_GAMEPAD_BUTTON_WEST, false);
  Pass(2);
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  Pass(3);
  EXPECT_FALSE(FindPanel("Rebind input"));
  // Only the main binding is replaced; north stays as the second one.
  EXPECT_TRUE(InConfig("a = \"south,north\""));
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH, false);

  // The stick is already off centre when the prompt opens, so pushing it further doesn't count. It
  // has to come back to 0 first, which the loop below does before it pushes again.
  pad.Move(SDL_GAMEPAD_AXIS_LEFTX, -9000);
  Pass();
  capture("South (A / Cross)##primary");
  pad.Move(SDL_GAMEPAD_AXIS_LEFTX, -30000);
  Pass(2);
  EXPECT_TRUE(FindPanel("Rebind input")) << "the stick was not at rest";
  for (const s16 place : {0, -30000}) {
    pad.Move(SDL_GAMEPAD_AXIS_LEFTX, place);
    Pass(2);
  }
  EXPECT_TRUE(InConfig("a = \"left_stick_left@50,north\""));
  pad.Move(SDL_GAMEPAD_AXIS_LEFTX, 0);

  capture("Left stick left##primary");
  Tap(XK_Escape);
  Pass(2);
  EXPECT_FALSE(FindPanel("Rebind input"));
  EXPECT_TRUE(FindPanel("##Menu_00")) << "it left the prompt only";
  EXPECT_TRUE(InConfig("a = \"left_stick_left@50,north\""));
  capture("Left stick left##primary");
  // Delete turns off the main binding alone and keeps the second.
  Tap(XK_Delete);
  EXPECT_TRUE(InConfig("a = \"disabled,north\""));
  Tap(XK_F10);
}

TEST(ControllerPanel, BindsAClickBesideThePrompt) {
  Tap(XK_F10);
  OpenMenu("Controller settings");
  Press("##Menu_00", {"Keyboard and mouse as a pad", "##switch"});
  Press("##Menu_00", {1, "B", "Space###value"});
  ASSERT_TRUE(FindPanel("Rebind input"));
  // The place lies outside the prompt and the menu. Such a click would normally close a popup, but
  // here it is the answer, so the menu has to stay.
  test::Click(5, 900);
  EXPECT_FALSE(FindPanel("Rebind input"));
  EXPECT_TRUE(FindPanel("##Menu_00")) << "it asked for the click";
  u32 count = 0;
  EXPECT_EQ(PADGetKeyButtonBindings(0, &count)[1].key, -2);
  // Switches the keyboard pad off again for the tests that follow.
  Press("##Menu_00", {"Keyboard and mouse as a pad", "##switch"});
  Tap(XK_F10);
}

TEST(ControllerPanel, TakesAnExpressionWhenItsFieldIsLeft) {
  VirtualGamepad pad;
  Pass(3);
  Tap(XK_F10);
  OpenMenu("Controller settings");
  Tap(XK_Down);  // a field opens for typing only to a player at the keys
  Press("##Menu_00", {2000, "##expression"});
  Pass(2);
  for (const unsigned long key : {XK_b, XK_a, XK_c, XK_j}) Tap(key);
  // Closing the bar without Return must still take over the typed text.
  Tap(XK_F10);
  EXPECT_TRUE(InConfig("expr_1_buttons_a = \"bacj\""));
  // The text is saved although it names no input; the mistake is only reported. Port 0 here is
  // number 1 in the file.
  EXPECT_EQ(InputBindings::UnknownInputs(0, 0), "no gamepad has an input called 'bacj'");
}

TEST(ControllerPanel, CalibratesARemote) {
  constexpr f32 kGravity = 9.80665f;
  VirtualGamepad remote({"Wii Remote with Classic Controller", 0x057E, 0x0306, {SDL_SENSOR_ACCEL}});
  remote.Press(SDL_GAMEPAD_BUTTON_EAST);
  Tap(XK_F10);
  OpenMenu("Controller settings");
  Press("##Menu_00", {"Wii Remotes (Bluetooth)"});
  Press("##Menu_00", {"Calibrate (remote lying flat, buttons up)"});
  // The remote reports the same reading in every frame: 1 g upwards and 0.05 g on the first axis,
  // where a flat one shows 0. That 0.05 is the error to be stored.
  for (int i = 0; i < 95; ++i) {
    remote.Feel(SDL_SENSOR_ACCEL, 0.05f * kGravity, kGravity, 0);
    Pass();
  }
  EXPECT_TRUE(InConfig("port_1 = [0.05"));
  Press("##Menu_00", {"Clear calibration"});
  EXPECT_TRUE(InConfig("port_1 = [0"));
  // Needed as well, since the check above would also find the old value.
  EXPECT_FALSE(InConfig("port_1 = [0.05"));
  Tap(XK_F10);
}

TEST(ControllerPanel, NamesControlsInTheFile) {
  using namespace settings_overlay;
  // The middle digits are the threshold in percent: 0x3C is 60. The last two name the axis, here
  // 05.
  EXPECT_EQ(NativeBindingConfig(0x13C05), "right_trigger@60");
  EXPECT_EQ(NativeBindingConfig(1), "east");
  EXPECT_EQ(NativeBindingConfig(0x77), "unmapped");
  // The call starts from 0x13204, a threshold of 0x32, or 50. A number from 1 to 100 replaces it,
  // as 075 gives 0x4B; 0, 101, no number or trailing letters keep the 50.
  constexpr std::pair<const char*, u32> kThresholds[] = {
      {"x@075", 0x14B04}, {"x@0", 0x13204}, {"x@101", 0x13204}, {"x@50x", 0x13204},
      {"x@", 0x13204},    {"x", 0x13204},   {"x@1", 0x10104},   {"x@100", 0x16404}};
  for (const auto& [text, code] : kThresholds) {
    EXPECT_EQ(ConfiguredNativeButton(0x13204, text), code) << text;
  }
  // A plain button has no threshold, so the "@50" is ignored.
  EXPECT_EQ(ConfiguredNativeButton(3, "north@50"), 3u);
}

// A device that SDL has never heard of.
class StrangeDevice {
 public:
  StrangeDevice() {
    SDL_VirtualJoystickDesc description;
    SDL_INIT_INTERFACE(&description);
    description.type = SDL_JOYSTICK_TYPE_UNKNOWN;
    // The comma and the line break would split an entry of the mapping file, so they must come out
    // as spaces.
    description.name = "Odd, pad\nx";
    description.naxes = 4;
    description.nbuttons = 12;
    description.nhats = 1;
    id_ = SDL_AttachVirtualJoystick(&description);
    // The virtual inputs are set through the open joystick, so it stays open until the destructor,
    // which closes it before detaching the device.
    joystick_ = SDL_OpenJoystick(id_);
  }
  ~StrangeDevice() {
    SDL_CloseJoystick(joystick_);
    SDL_DetachVirtualJoystick(id_);
  }
  int id() const { return static_cast<int>(id_); }

  // Waits for the wizard's pause first.
  void Button(int button) {
    Wait();
    SDL_SetJoystickVirtualButton(joystick_, button, true);
    Pass(2);
    SDL_SetJoystickVirtualButton(joystick_, button, false);
    Pass(2);
  }
  void Hat(u8 direction) {
    Wait();
    SDL_SetJoystickVirtualHat(joystick_, 0, direction);
    Pass(2);
    SDL_SetJoystickVirtualHat(joystick_, 0, SDL_HAT_CENTERED);
    Pass(2);
  }
  void Axis(int axis, s16 value) {
    Wait();
    SDL_SetJoystickVirtualAxis(joystick_, axis, value);
    Pass(2);
    SDL_SetJoystickVirtualAxis(joystick_, axis, 0);
    Pass(2);
  }

 private:
  static void Wait() {
    SDL_Delay(360);
    // A frame after the pause lets the wizard see that the time is over before the input comes.
    Pass();
  }
  SDL_JoystickID id_ = 0;
  SDL_Joystick* joystick_ = nullptr;
};

TEST(MappingWizard, TeachesAnUnknownDevice) {
  constexpr const char* kWindow = "Controller setup";
  StrangeDevice device;
  Pass(2);
  Tap(XK_F10);
  OpenMenu("Controller settings");
  Press("##Menu_00", {device.id(), "Set up"});
  ASSERT_TRUE(FindPanel(kWindow));
  // The wizard starts with the buttons, so an axis is no answer yet and the step must not move on.
  device.Axis(0, 32000);  // no button
  device.Button(3);       // A
  device.Button(3);       // not B as well
  device.Button(4);       // B
  const auto skip = [&](int steps) {
    for (int i = 0; i < steps; ++i) Press(kWindow, {"Skip"});
  };
  skip(4);
  device.Axis(2, 9999);    // too little for a trigger
  device.Axis(2, 10000);   // L
  device.Axis(2, -20000);  // the same axis is no other trigger
  skip(1);
  // A diagonal names no single direction and is passed over; the wizard goes on waiting for the
  // next line.
  device.Hat(SDL_HAT_LEFTUP);
  device.Hat(SDL_HAT_UP);  // D-pad up
  skip(3);
  device.Button(5);        // no stick
  device.Axis(0, 32000);   // turned round
  device.Axis(1, -32000);  // up
  skip(2);
  Press(kWindow, {"Save"});
  Pass();
  EXPECT_FALSE(FindPanel(kWindow));
  const std::string file = ReadFile(controller_mapping_wizard::MappingDbPath());
  // The player's own lines stay in front, even the one that is no mapping.
  EXPECT_TRUE(file.starts_with("# mine\nnonsense\n")) << file;
  // Skipped steps leave no entry. In "a0~" the mark means a reversed axis, as it answered with
  // 32000, while axis 1 answered with -32000 and needs none. "h0.1" is hat 0, direction up.
  EXPECT_NE(file.find(",Odd  pad x,a:b3,b:b4,lefttrigger:a2,dpup:h0.1,leftx:a0~,lefty:a1,"
                      "platform:Linux,\n"),
            std::string::npos)
      << file;
  // The mapping works at once, without plugging the device in again.
  EXPECT_TRUE(SDL_IsGamepad(static_cast<SDL_JoystickID>(device.id())));
  Tap(XK_F10);
}

TEST(MappingWizard, ReplacesOnlyTheSameDevice) {
  // Both entries that start with "aa" go, even the last, which has no line break. The remark, the
  // blank line and the other device stay, and the new entry is added at the end.
  EXPECT_EQ(controller_mapping_wizard::WithMapping("# x\naa,old,a:b1,\nbb,other,\n\naa,older,",
                                                   "aa,new,a:b2,"),
            "# x\nbb,other,\n\naa,new,a:b2,\n");
}

}  // namespace
