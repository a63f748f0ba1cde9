/*
 * Holds two tables that tie configuration names to codes, one for a gamepad's own controls and one
 * for the GameCube's buttons, and looks up the former by name. Stick directions and triggers share
 * one code space with real buttons through Axis. FindNativeButton hands out pointers into the
 * constant table, so its callers have nothing to free.
 */
#include "input/controller_names.h"

#include <SDL3/SDL_gamepad.h>

#include <algorithm>

namespace ControllerNames {
namespace {

// A stick or trigger used as a button, from half of its way on.
constexpr u32 Axis(SDL_GamepadAxis axis, bool negative = false) {
  // Bits 0 to 6 hold the axis and bit 7 the negative direction; the 1 in the upper half tells an
  // axis from a button. SDL's left Y axis is 1, so down is 0x13201 and up is 0x13281.
  // FromNativeName in gamepad_inputs.cpp takes the code apart again and relies on this layout.
  return 0x13200u | (negative ? 0x80u : 0u) | static_cast<u32>(axis);
}

std::string_view TrimBlanks(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  // Without this, text of nothing but blanks would pass npos to substr, which throws.
  if (first == std::string_view::npos) return {};
  // In "  south " the first letter is at 2 and the last at 6, so 6 - 2 + 1 = 5 characters remain.
  return text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

}  // namespace

// SDL's Y axes grow downwards, hence the negative direction for up. The array's size must match
// the entries: a spare slot would hold a null configName, which the comparison in FindNativeButton
// can't take.
const std::array<NativeButtonItem, 38> kNativeButtons = {{
    {"disabled", "Unmapped", kDisabled},
    {"left_trigger", "Left trigger (LT / L2)", Axis(SDL_GAMEPAD_AXIS_LEFT_TRIGGER)},
    {"right_trigger", "Right trigger (RT / R2)", Axis(SDL_GAMEPAD_AXIS_RIGHT_TRIGGER)},
    {"left_stick_left", "Left stick left", Axis(SDL_GAMEPAD_AXIS_LEFTX, true)},
    {"left_stick_right", "Left stick right", Axis(SDL_GAMEPAD_AXIS_LEFTX)},
    {"left_stick_up", "Left stick up", Axis(SDL_GAMEPAD_AXIS_LEFTY, true)},
    {"left_stick_down", "Left stick down", Axis(SDL_GAMEPAD_AXIS_LEFTY)},
    {"right_stick_left", "Right stick left", Axis(SDL_GAMEPAD_AXIS_RIGHTX, true)},
    {"right_stick_right", "Right stick right", Axis(SDL_GAMEPAD_AXIS_RIGHTX)},
    {"right_stick_up", "Right stick up", Axis(SDL_GAMEPAD_AXIS_RIGHTY, true)},
    {"right_stick_down", "Right stick down", Axis(SDL_GAMEPAD_AXIS_RIGHTY)},
    {"unmapped", "Default", PAD_NATIVE_NONE},
    {"south", "South (A / Cross)", SDL_GAMEPAD_BUTTON_SOUTH},
    {"east", "East (B / Circle)", SDL_GAMEPAD_BUTTON_EAST},
    {"west", "West (X / Square)", SDL_GAMEPAD_BUTTON_WEST},
    {"north", "North (Y / Triangle)", SDL_GAMEPAD_BUTTON_NORTH},
    {"back", "Back / Select / Create", SDL_GAMEPAD_BUTTON_BACK},
    {"guide", "Guide / Home / PS", SDL_GAMEPAD_BUTTON_GUIDE},
    {"start", "Start / Options", SDL_GAMEPAD_BUTTON_START},
    {"left_stick", "Left stick click (L3)", SDL_GAMEPAD_BUTTON_LEFT_STICK},
    {"right_stick", "Right stick click (R3)", SDL_GAMEPAD_BUTTON_RIGHT_STICK},
    {"left_shoulder", "Left bumper (LB / L1)", SDL_GAMEPAD_BUTTON_LEFT_SHOULDER},
    {"right_shoulder", "Right bumper (RB / R1)", SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER},
    {"dpad_up", "D-pad Up", SDL_GAMEPAD_BUTTON_DPAD_UP},
    {"dpad_down", "D-pad Down", SDL_GAMEPAD_BUTTON_DPAD_DOWN},
    {"dpad_left", "D-pad Left", SDL_GAMEPAD_BUTTON_DPAD_LEFT},
    {"dpad_right", "D-pad Right", SDL_GAMEPAD_BUTTON_DPAD_RIGHT},
    {"misc1", "Misc 1 / Share / Mic", SDL_GAMEPAD_BUTTON_MISC1},
    {"right_paddle1", "Right paddle 1", SDL_GAMEPAD_BUTTON_RIGHT_PADDLE1},
    {"left_paddle1", "Left paddle 1", SDL_GAMEPAD_BUTTON_LEFT_PADDLE1},
    {"right_paddle2", "Right paddle 2", SDL_GAMEPAD_BUTTON_RIGHT_PADDLE2},
    {"left_paddle2", "Left paddle 2", SDL_GAMEPAD_BUTTON_LEFT_PADDLE2},
    {"touchpad", "Touchpad click", SDL_GAMEPAD_BUTTON_TOUCHPAD},
    {"misc2", "Misc 2", SDL_GAMEPAD_BUTTON_MISC2},
    {"misc3", "Misc 3 / GC L click", SDL_GAMEPAD_BUTTON_MISC3},
    {"misc4", "Misc 4 / GC R click", SDL_GAMEPAD_BUTTON_MISC4},
    {"misc5", "Misc 5", SDL_GAMEPAD_BUTTON_MISC5},
    {"misc6", "Misc 6", SDL_GAMEPAD_BUTTON_MISC6},
}};

const std::array<GameCubeButton, 12> kGameCubeButtons = {{
    {"a", "A", PAD_BUTTON_A},
    {"b", "B", PAD_BUTTON_B},
    {"x", "X", PAD_BUTTON_X},
    {"y", "Y", PAD_BUTTON_Y},
    {"start", "Start", PAD_BUTTON_START},
    {"z", "Z", PAD_TRIGGER_Z},
    {"l", "L", PAD_TRIGGER_L},
    {"r", "R", PAD_TRIGGER_R},
    {"up", "D-pad Up", PAD_BUTTON_UP},
    {"down", "D-pad Down", PAD_BUTTON_DOWN},
    {"left", "D-pad Left", PAD_BUTTON_LEFT},
    {"right", "D-pad Right", PAD_BUTTON_RIGHT},
}};

const NativeButtonItem* FindNativeButton(std::string_view text) {
  // "left_trigger @ 0.5" becomes "left_trigger"; the threshold is dropped unread. Without "@",
  // find returns npos and substr keeps the whole text.
  const std::string_view name = TrimBlanks(text.substr(0, text.find('@')));
  const auto item =
      std::find_if(kNativeButtons.begin(), kNativeButtons.end(),
                   [name](const NativeButtonItem& each) { return name == each.configName; });
  // Upper and lower case differ: "South" gives null, as does empty text.
  return item != kNativeButtons.end() ? &*item : nullptr;
}

}  // namespace ControllerNames
