// Gamepads from the plug to what a game reads, through the renderer's own window and events.
#include <X11/keysym.h>
#include <gtest/gtest.h>

#include <list>
#include <optional>
#include <string>

#include "ochre/core/config.h"
#include "pad.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/support/player_input.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/virtual_gamepad.h"

namespace {

// A run of the program: ends with the object, while its configuration folder stays.
class ProgramRun {
 public:
  // folder_ is declared before renderer_ and so outlives it, which keeps the borrowed path valid
  // while the renderer closes. The null backend is enough, as only the window's events are needed.
  explicit ProgramRun(const std::filesystem::path& folder)
      : folder_(folder.string()), renderer_({.backend = OCHRE_BACKEND_NULL}) {
    ochre::g_config.configPath = folder_.c_str();
    Poll();
  }
  void Poll() {
    ochre_update();
    ochre_update();  // what the first one brought about
  }
  // Handles waiting events first, so that a press or a plug made just before is seen. PADRead()
  // fills all ports at once; its result stays in canRumble for the caller.
  PADStatus Read(u32 port) {
    Poll();
    PADStatus status[kPadPorts];
    canRumble = PADRead(status);
    return status[port];
  }
  u32 canRumble = 0;

 private:
  std::string folder_;
  test::TestRenderer renderer_;
};

std::string NamesByPort() {
  std::string names;
  for (s32 port = 0; port < 4; ++port) {
    const char* name = PADGetName(port);
    names += (port == 0 ? "" : ",") + std::string(name != nullptr ? name : "-");
  }
  return names;
}

// Gives PADCount() when no controller has the name. The index is a place in the list of
// controllers, not a port.
u32 IndexOf(const std::string& name) {
  u32 index = 0;
  while (index < PADCount() && name != PADGetNameForControllerIndex(index)) ++index;
  return index;
}

// The first letter goes into the product number, 'A' giving 0x141, so pads with different letters
// are different models.
VirtualGamepad::Device Named(const char* name) {
  return {name, 0x12AB, static_cast<u16>(0x100 + name[0]), {}};
}

TEST(Controllers, KeepTheirPorts) {
  TemporaryFolder folder;
  {
    ProgramRun run(folder.Path());
    std::list<VirtualGamepad> pads;
    // A list, so that one pad can be unplugged later without touching the others.
    for (const char* name : {"A", "B", "C", "D", "E"}) pads.emplace_back(Named(name));
    run.Poll();
    EXPECT_EQ(PADCount(), 5u);
    EXPECT_EQ(NamesByPort(), "A,B,C,D") << "the fifth waits";
    EXPECT_EQ(PADGetIndexForPort(2), static_cast<s32>(IndexOf("C")));

    pads.erase(std::next(pads.begin()));
    run.Poll();
    // The gap stays open although E is waiting, and so B finds its port free when it returns.
    EXPECT_EQ(NamesByPort(), "A,-,C,D");
    pads.emplace_back(Named("B"));
    run.Poll();
    EXPECT_EQ(NamesByPort(), "A,B,C,D") << "plugged in again";

    // D leaves port 3 and pushes A out of port 0. Neither A nor E moves up into the port that
    // became free.
    PADSetPortForIndex(IndexOf("D"), 0);
    EXPECT_EQ(NamesByPort(), "D,B,C,-");
    PADClearPort(1);
    EXPECT_EQ(NamesByPort(), "D,-,C,-");
    PADSetPortForIndex(IndexOf("A"), 9);
    PADSetPortForIndex(9, 1);
    EXPECT_EQ(NamesByPort(), "D,-,C,-") << "no such port, no such controller";
  }
  // Choices made by hand survive: port 0 is kept for D and port 1 stays empty. C had merely been
  // given port 2 on plugging in, so a stranger may take it.
  ProgramRun run(folder.Path());
  VirtualGamepad stranger(Named("X"));
  run.Poll();
  EXPECT_EQ(NamesByPort(), "-,-,X,-") << "the first port that is kept for nobody";
  VirtualGamepad known(Named("D"));
  run.Poll();
  EXPECT_EQ(NamesByPort(), "D,-,X,-");
}

// Compares SDL's instance ids, because two pads of one model share their name. Gives -1 if the pad
// has no port.
s32 PortOf(const VirtualGamepad& pad) {
  for (s32 port = 0; port < 4; ++port) {
    const s32 index = PADGetIndexForPort(port);
    if (index >= 0 &&
        SDL_GetGamepadID(PADGetSDLGamepadForIndex(static_cast<u32>(index))) == pad.id())
      return port;
  }
  return -1;
}

TEST(Controllers, OfOneModelStayWithTheirPlayers) {
  // Whichever of the two was assigned by hand, the pads must end up on ports 0 and 1 in the order
  // they are plugged in. The Poll() between them fixes that order.
  for (const u32 assigned : {0u, 1u}) {  // by hand; the other one never
    TemporaryFolder folder;
    {
      ProgramRun run(folder.Path());
      VirtualGamepad first, second;
      run.Poll();
      PADSetPortForIndex(assigned, assigned);
    }
    ProgramRun run(folder.Path());
    std::optional<VirtualGamepad> first(std::in_place);
    run.Poll();
    VirtualGamepad second;
    run.Poll();
    EXPECT_EQ(PortOf(*first), 0) << assigned;
    EXPECT_EQ(PortOf(second), 1) << assigned;
    first.reset();  // its battery is empty
    run.Poll();
    // The remaining pad must not slide to port 0, or the first player would come back to a port
    // already taken.
    EXPECT_EQ(PortOf(second), 1) << assigned;
    first.emplace();
    run.Poll();
    EXPECT_EQ(PortOf(*first), 0) << assigned;
    EXPECT_EQ(PortOf(second), 1) << assigned;
  }
}

TEST(Controllers, ReadAsTheConsolesPad) {
  TemporaryFolder folder;
  ProgramRun run(folder.Path());
  EXPECT_EQ(run.Read(0).err, -1);
  VirtualGamepad pad;
  const PADStatus untouched = run.Read(0);
  EXPECT_EQ(untouched.err, 0);
  EXPECT_EQ(untouched.buttonBits, 0);
  EXPECT_EQ(untouched.leftTrigger, 0);
  // The highest bit stands for port 0.
  EXPECT_EQ(run.canRumble, 0x80000000u);

  struct ButtonCase {
    int button;
    u16 expected;
    u32 extra;
  };
  for (const ButtonCase& c : {ButtonCase{SDL_GAMEPAD_BUTTON_SOUTH, PAD_BUTTON_A, 0},
                              {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, PAD_TRIGGER_Z, 0},
                              {SDL_GAMEPAD_BUTTON_DPAD_LEFT, PAD_BUTTON_LEFT, 0},
                              {SDL_GAMEPAD_BUTTON_BACK, 0, 1u << 13},
                              {SDL_GAMEPAD_BUTTON_MISC6, 0, 1u << 20},
                              {SDL_GAMEPAD_BUTTON_TOUCHPAD, 0, 1u << 27}}) {
    pad.Press(c.button);
    const PADStatus status = run.Read(0);
    EXPECT_EQ(status.buttonBits, c.expected) << c.button;
    EXPECT_EQ(status.extraButtons, c.extra) << c.button;
    // Released again, so that the next case reads its own button alone.
    pad.Press(c.button, false);
  }

  struct StickCase {
    s16 x, y;
    s8 expectedX, expectedY;
  };
  // A deflection of 8000 still counts as rest. One step further gives 8001 * 127 / 32767 = 31, so
  // the value jumps and is not stretched from zero. The vertical axis is turned over, and both
  // ends stop at 127, never -128.
  for (const StickCase& c : {StickCase{8000, -8001, 0, 31}, {-32768, 32767, -127, -127}}) {
    pad.Move(SDL_GAMEPAD_AXIS_LEFTX, c.x);
    pad.Move(SDL_GAMEPAD_AXIS_LEFTY, c.y);
    const PADStatus status = run.Read(0);
    EXPECT_EQ(status.mainStickX, c.expectedX);
    EXPECT_EQ(status.mainStickY, c.expectedY);
  }

  // Stays pressed through the motor and light calls, and is read afterwards to show that they do
  // not disturb the input.
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  PADControlMotor(0, PAD_MOTOR_RUMBLE);
  EXPECT_EQ(pad.rumble, (VirtualGamepad::Rumble{32767, 32767}));
  const u32 stop[] = {PAD_MOTOR_STOP_HARD, PAD_MOTOR_STOP_HARD, PAD_MOTOR_STOP_HARD,
                      PAD_MOTOR_STOP_HARD};
  PADControlAllMotors(stop);
  EXPECT_EQ(pad.rumble, VirtualGamepad::Rumble{});
  EXPECT_TRUE(PADSetColor(0, 1, 2, 3));
  EXPECT_EQ(run.Read(0).buttonBits, PAD_BUTTON_A);
  EXPECT_EQ(pad.light, 0x010203u);
}

TEST(Controllers, ArePulledOutInMidPress) {
  TemporaryFolder folder;
  ProgramRun run(folder.Path());
  {
    VirtualGamepad pad;
    pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
    EXPECT_EQ(run.Read(0).buttonBits, PAD_BUTTON_A);
  }
  const PADStatus gone = run.Read(0);
  EXPECT_EQ(gone.err, -1);
  EXPECT_EQ(gone.buttonBits, 0);
  // Must do no harm with nothing plugged in.
  PADControlMotor(0, PAD_MOTOR_RUMBLE);
  VirtualGamepad again;
  EXPECT_EQ(run.Read(0).err, 0);
  // A new pad starts with nothing pressed; the old one's A does not pass to it.
  EXPECT_EQ(run.Read(0).buttonBits, 0);
}

TEST(Controllers, PullTriggersIntoButtons) {
  TemporaryFolder folder;
  ProgramRun run(folder.Path());
  VirtualGamepad pad;
  // SDL's virtual triggers go from end to end, a gamepad's from 0 up.
  const auto pull = [&](s32 value) {
    pad.Move(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, static_cast<s16>(2 * value - 32768));
    return run.Read(0);
  };
  EXPECT_EQ(pull(31150).buttonBits, 0);
  // The button comes in above 31150, near the end of the travel. The analogue value is there
  // throughout: 31152 / 128 is 243.
  EXPECT_EQ(pull(31152).buttonBits, PAD_TRIGGER_L);
  EXPECT_EQ(pull(31152).leftTrigger, 243);

  // A stick that stands in for L makes its trigger all or nothing.
  PADSetButtonMapping(0, {0x13200 | SDL_GAMEPAD_AXIS_RIGHTX, PAD_TRIGGER_L});
  // The real trigger is pulled as before but no longer counts. The stick gives nothing up to
  // 16383, and from 16384 on both the button and a full 255.
  EXPECT_EQ(pull(31152).leftTrigger, 0);
  pad.Move(SDL_GAMEPAD_AXIS_RIGHTX, 16383);
  EXPECT_EQ(pull(0).buttonBits, 0);
  pad.Move(SDL_GAMEPAD_AXIS_RIGHTX, 16384);
  EXPECT_EQ(pull(0).buttonBits, PAD_TRIGGER_L);
  EXPECT_EQ(pull(0).leftTrigger, 255);
}

TEST(Controllers, GiveTheOverlayItsInput) {
  TemporaryFolder folder;
  ProgramRun run(folder.Path());
  VirtualGamepad pad;
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  pad.Press(SDL_GAMEPAD_BUTTON_BACK);
  // On the virtual axis 20000 is a pull of (20000 + 32768) / 2 = 26384, too little for the L
  // button. The checks below therefore see A and B without L.
  pad.Move(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 20000);
  run.Read(0);
  PADBlockInput(true);
  EXPECT_EQ(run.Read(0).buttonBits, 0);
  // Blocking silences the console's buttons, while the extra ones, here Back, still come through.
  EXPECT_EQ(run.Read(0).extraButtons, 1u << 13);
  PADBlockInput(false);
  EXPECT_EQ(run.Read(0).buttonBits, 0) << "held since before";
  pad.Press(SDL_GAMEPAD_BUTTON_EAST);
  EXPECT_EQ(run.Read(0).buttonBits, PAD_BUTTON_B);
  // What was held across the block stays silent until it is let go, the trigger as well as A. B
  // was pressed afterwards and counts at once.
  EXPECT_EQ(run.Read(0).leftTrigger, 0);
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH, false);
  pad.Move(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, -32768);
  // The release has to be read once; otherwise the new press would look like the old one still
  // held.
  run.Read(0);
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  pad.Move(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 20000);
  EXPECT_EQ(run.Read(0).buttonBits, PAD_BUTTON_A | PAD_BUTTON_B);
  EXPECT_GT(run.Read(0).leftTrigger, 100);
}

TEST(Controllers, CanBeReplacedByKeys) {
  TemporaryFolder folder;
  {
    ProgramRun run(folder.Path());
    PADSetKeyboardActive(1, true);
    EXPECT_TRUE(PADSetKeyButtonBinding(1, {SDL_SCANCODE_J, PAD_BUTTON_A}));
    // Negative codes are mouse buttons; -4 is the one pressed as button 3 below.
    EXPECT_TRUE(PADSetKeyButtonBinding(1, {-4, PAD_BUTTON_B}));
    EXPECT_TRUE(PADSetKeyAxisBinding(1, {SDL_SCANCODE_K, PAD_AXIS_LEFT_X_NEG}));
    // Two bits at once are not a button. The refusal leaves J on A, as the later read shows.
    EXPECT_FALSE(PADSetKeyButtonBinding(1, {SDL_SCANCODE_J, 0x0003}));
    PADSetKeyboardActive(2, true);  // without a key: nobody could play
    PADSerializeMappings();
  }
  ProgramRun run(folder.Path());
  u32 count = 0;
  // Port 2 was switched on without a key, and the next run does not bring it back.
  EXPECT_EQ(PADGetKeyButtonBindings(2, &count), nullptr);
  ASSERT_NE(PADGetKeyButtonBindings(1, &count), nullptr);
  EXPECT_EQ(count, 12u);
  PlayerInput player("Renderer test", 5);
  // The keys and the click come from outside like a player's, so the window needs the focus and
  // the pointer over it.
  player.Focus(true);
  player.MoveTo(100, 100);
  player.Key(XK_j, true);
  player.Key(XK_k, true);
  player.Button(3, true);
  const PADStatus status = run.Read(1);
  EXPECT_EQ(status.buttonBits, PAD_BUTTON_A | PAD_BUTTON_B);
  EXPECT_EQ(status.mainStickX, -127);
  player.Key(XK_j, false);
  player.Key(XK_k, false);
  player.Button(3, false);
  EXPECT_EQ(run.Read(1).buttonBits, 0);
  // No pad is plugged in, yet a port played by keys reports itself as connected, even with nothing
  // pressed.
  EXPECT_EQ(run.Read(1).err, 0);
}

TEST(Controllers, ClampLikeTheConsole) {
  struct Case {
    s8 x, y;
    s8 octagonX, octagonY, circleX, circleY;
  };
  // The circle's numbers fit 15 taken off each axis and a rim at 56: (127, -71) becomes (112,
  // -56), 125.2 long, and shrinks to (50, -25). The octagon reaches 72 along an axis and 40 on the
  // diagonal. There 100 gives 54, short of the rim, while the circle is already full.
  for (const Case& c : {Case{127, 127, 40, 40, 39, 39},
                        {127, 0, 72, 0, 56, 0},
                        {-128, 0, -72, 0, -56, 0},
                        {100, 0, 54, 0, 56, 0},
                        {14, -14, 0, 0, 0, 0},
                        {127, -71, 51, -25, 50, -25}}) {
    PADStatus status[kPadPorts] = {};
    // The triggers get 30, which must come out as 0, and 255, which must come out as 150.
    for (PADStatus& each : status) each = {0, c.x, c.y, 0, 0, 30, 255, 0, 0, 0, 0};
    status[3].err = -1;
    PADStatus circle[kPadPorts];
    // Copied before the first call, because both functions change the array in place.
    std::copy(std::begin(status), std::end(status), circle);
    PADClamp(status);
    PADClampCircle(circle);
    EXPECT_EQ(status[0].mainStickX, c.octagonX) << int{c.x} << " " << int{c.y};
    EXPECT_EQ(status[0].mainStickY, c.octagonY) << int{c.x} << " " << int{c.y};
    EXPECT_EQ(circle[0].mainStickX, c.circleX) << int{c.x} << " " << int{c.y};
    EXPECT_EQ(circle[0].mainStickY, c.circleY) << int{c.x} << " " << int{c.y};
    EXPECT_EQ(status[0].leftTrigger, 0);
    EXPECT_EQ(status[0].rightTrigger, 150);
    EXPECT_EQ(status[3].rightTrigger, 255) << "nothing is connected there";
  }
}

}  // namespace
