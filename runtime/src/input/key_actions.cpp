// The table of all actions, in the order in which the player sees them.
#include <SDL3/SDL_mouse.h>
#include <SDL3/SDL_scancode.h>

#include "input/key_bindings.h"
#include "input/virtual_remote.h"

namespace KelvaneKeyBindings {
namespace {

using namespace KelvaneKeyboardMouse;

// A mouse code has the kMouseButton bit above SDL's number, so the left button is 0x10001.
// Scancodes stay below that bit, which lets one u32 hold either kind.
constexpr u32 kLeftButton = kMouseButton + SDL_BUTTON_LEFT;
constexpr u32 kRightButton = kMouseButton + SDL_BUTTON_RIGHT;

// A row's index is its action number, which kelvaneBindings, a capture and kMouseLookToggleAction
// use; the config goes by id instead. Rows can therefore move without harm to a player's saved
// keys, but a changed id makes the saved entry unknown and brings back the defaults. A row with
// one default leaves its second slot at 0, nothing bound. No two rows share a default, and none
// uses a key that BelongsToOverlay keeps back.
constexpr ActionInfo kKelvaneActions[] = {
    {"a", "A button", kA, {kLeftButton, SDL_SCANCODE_RETURN}},
    {"b", "B button", kB, {kRightButton, SDL_SCANCODE_SPACE}},
    {"stick_up", "Stick: up", kStickUp, {SDL_SCANCODE_W}},
    {"stick_down", "Stick: down", kStickDown, {SDL_SCANCODE_S}},
    {"stick_left", "Stick: left", kStickLeft, {SDL_SCANCODE_A}},
    {"stick_right", "Stick: right", kStickRight, {SDL_SCANCODE_D}},
    {"z", "Z (Nunchuk)", kZ, {SDL_SCANCODE_LSHIFT, SDL_SCANCODE_RSHIFT}},
    {"c", "C (Nunchuk)", kC, {SDL_SCANCODE_LCTRL, SDL_SCANCODE_RCTRL}},
    {"dpad_up", "D-pad: up", kDpadUp, {SDL_SCANCODE_UP}},
    {"dpad_down", "D-pad: down", kDpadDown, {SDL_SCANCODE_DOWN}},
    {"dpad_left", "D-pad: left", kDpadLeft, {SDL_SCANCODE_LEFT}},
    {"dpad_right", "D-pad: right", kDpadRight, {SDL_SCANCODE_RIGHT}},
    {"plus", "+ button", kPlus, {SDL_SCANCODE_ESCAPE}},
    {"minus", "- button", kMinus, {SDL_SCANCODE_MINUS}},
    {"one", "1 button", kOne, {SDL_SCANCODE_1}},
    {"two", "2 button", kTwo, {SDL_SCANCODE_2}},
    {"home", "HOME button", kHome, {SDL_SCANCODE_H}},
    {"push", "Push the remote forward", kPush, {SDL_SCANCODE_E}},
    {"pull", "Pull the remote back", kPull, {SDL_SCANCODE_Q}},
    {"twist_left", "Twist the remote left", kTwistLeft, {SDL_SCANCODE_Z}},
    {"twist_right", "Twist the remote right", kTwistRight, {SDL_SCANCODE_X}},
    {"lasso_throw", "Throw the lasso (Nunchuk flick)", kThrow, {SDL_SCANCODE_R}},
    {"lasso_pull", "Pull the lasso (Nunchuk flick)", kPullBack, {SDL_SCANCODE_F}},
    {"shake", "Shake both controllers", kShake, {SDL_SCANCODE_G}},
    {"spring_jump", "Spring jump (flick the remote up)", kSpring, {SDL_SCANCODE_T}},
    {"precision",
     "Slow motion (hold): twist and push",
     kSlow,
     {SDL_SCANCODE_LALT, SDL_SCANCODE_RALT}},
    {"remote_up", "Aim the remote up (tilt)", kTiltUp, {SDL_SCANCODE_U}},
    {"remote_down", "Aim the remote down (tilt)", kTiltDown, {SDL_SCANCODE_J}},
    {"nunchuk_twist_left", "Twist the Nunchuk left", kNunchukTwistLeft, {SDL_SCANCODE_N}},
    {"nunchuk_twist_right", "Twist the Nunchuk right", kNunchukTwistRight, {SDL_SCANCODE_M}},
    {"nunchuk_up", "Tilt the Nunchuk up", kNunchukTiltUp, {SDL_SCANCODE_I}},
    {"mouse_look_toggle", "Mouse look on/off (first person)", kMouseLookToggle, {SDL_SCANCODE_L}},
    {"nunchuk_down", "Tilt the Nunchuk down", kNunchukTiltDown, {SDL_SCANCODE_K}},
};
// The bindings array and the loops over actions are sized by kActionCount, so a new row has to
// raise it too.
static_assert(std::size(kKelvaneActions) == kActionCount);
// PublishKelvaneKeys knows mouse look by its row number alone; a row put in above it would
// otherwise hand the switch to another action.
static_assert(kKelvaneActions[kMouseLookToggleAction].code == kMouseLookToggle);

}  // namespace

u32 ActionCount() { return kActionCount; }
// There is no range check: action must be below ActionCount().
const ActionInfo& Action(u32 action) { return kKelvaneActions[action]; }

}  // namespace KelvaneKeyBindings
