/*
 * Turns the name of a control into a value from 0 to 1, read from an SDL gamepad. FindInput tries
 * the names of other programs first, then those of Config.toml, and keeps the answer.
 * GamepadInputs::Read asks SDL only while the control's slot in buttons_ or axes_ is empty, so
 * repeated reads agree. The remembered names are shared without a lock, so Read belongs on one
 * thread.
 */
#include "input/gamepad_inputs.h"

#include <algorithm>
#include <unordered_map>

#include "input/controller_names.h"

namespace InputBindings {
namespace {

struct Input {
  s32 number = -1;  // a button, or an axis; -1: none
  s32 sign = 0;     // 0: a button; else the direction of an axis
};
using InputNames = std::unordered_map<std::string, Input>;

// Profiles of other programs number buttons or name them; each of their two namings of stick
// directions has its own idea of what is up.
InputNames MakeNames() {
  // SDL's Y axes grow downwards. Up is "Axis Y-" in one naming and "Left Y+" in the other, and
  // both become the left Y axis with sign -1.
  return {
      {"Button A", {SDL_GAMEPAD_BUTTON_SOUTH}},
      {"Button 1", {SDL_GAMEPAD_BUTTON_SOUTH}},
      {"Button B", {SDL_GAMEPAD_BUTTON_EAST}},
      {"Button 2", {SDL_GAMEPAD_BUTTON_EAST}},
      {"Button X", {SDL_GAMEPAD_BUTTON_WEST}},
      {"Button 0", {SDL_GAMEPAD_BUTTON_WEST}},
      {"Button Y", {SDL_GAMEPAD_BUTTON_NORTH}},
      {"Button 3", {SDL_GAMEPAD_BUTTON_NORTH}},
      {"Back", {SDL_GAMEPAD_BUTTON_BACK}},
      {"Button 8", {SDL_GAMEPAD_BUTTON_BACK}},
      {"Guide", {SDL_GAMEPAD_BUTTON_GUIDE}},
      {"Button 12", {SDL_GAMEPAD_BUTTON_GUIDE}},
      {"Start", {SDL_GAMEPAD_BUTTON_START}},
      {"Button 9", {SDL_GAMEPAD_BUTTON_START}},
      {"Thumb L", {SDL_GAMEPAD_BUTTON_LEFT_STICK}},
      {"Button 10", {SDL_GAMEPAD_BUTTON_LEFT_STICK}},
      {"Thumb R", {SDL_GAMEPAD_BUTTON_RIGHT_STICK}},
      {"Button 11", {SDL_GAMEPAD_BUTTON_RIGHT_STICK}},
      {"Shoulder L", {SDL_GAMEPAD_BUTTON_LEFT_SHOULDER}},
      {"Button 4", {SDL_GAMEPAD_BUTTON_LEFT_SHOULDER}},
      {"Shoulder R", {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER}},
      {"Button 5", {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER}},
      {"Pad N", {SDL_GAMEPAD_BUTTON_DPAD_UP}},
      {"Hat 0 N", {SDL_GAMEPAD_BUTTON_DPAD_UP}},
      {"Pad S", {SDL_GAMEPAD_BUTTON_DPAD_DOWN}},
      {"Hat 0 S", {SDL_GAMEPAD_BUTTON_DPAD_DOWN}},
      {"Pad W", {SDL_GAMEPAD_BUTTON_DPAD_LEFT}},
      {"Hat 0 W", {SDL_GAMEPAD_BUTTON_DPAD_LEFT}},
      {"Pad E", {SDL_GAMEPAD_BUTTON_DPAD_RIGHT}},
      {"Hat 0 E", {SDL_GAMEPAD_BUTTON_DPAD_RIGHT}},
      {"Button 13", {SDL_GAMEPAD_BUTTON_TOUCHPAD}},
      {"Axis X-", {SDL_GAMEPAD_AXIS_LEFTX, -1}},
      {"Axis X+", {SDL_GAMEPAD_AXIS_LEFTX, 1}},
      {"Axis Y-", {SDL_GAMEPAD_AXIS_LEFTY, -1}},
      {"Axis Y+", {SDL_GAMEPAD_AXIS_LEFTY, 1}},
      {"Axis Z-", {SDL_GAMEPAD_AXIS_RIGHTX, -1}},
      {"Axis Z+", {SDL_GAMEPAD_AXIS_RIGHTX, 1}},
      {"Axis Zr-", {SDL_GAMEPAD_AXIS_RIGHTY, -1}},
      {"Axis Zr+", {SDL_GAMEPAD_AXIS_RIGHTY, 1}},
      {"Left X-", {SDL_GAMEPAD_AXIS_LEFTX, -1}},
      {"Left X+", {SDL_GAMEPAD_AXIS_LEFTX, 1}},
      {"Left Y-", {SDL_GAMEPAD_AXIS_LEFTY, 1}},
      {"Left Y+", {SDL_GAMEPAD_AXIS_LEFTY, -1}},
      {"Right X-", {SDL_GAMEPAD_AXIS_RIGHTX, -1}},
      {"Right X+", {SDL_GAMEPAD_AXIS_RIGHTX, 1}},
      {"Right Y-", {SDL_GAMEPAD_AXIS_RIGHTY, 1}},
      {"Right Y+", {SDL_GAMEPAD_AXIS_RIGHTY, -1}},
      {"Full Axis Xr+", {SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 1}},
      {"Full Axis Yr+", {SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, 1}},
      {"Trigger L", {SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 1}},
      {"Trigger R", {SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, 1}},
  };
}

// Our own names in Config.toml.
Input FromNativeName(const std::string& name) {
  const ControllerNames::NativeButtonItem* item = ControllerNames::FindNativeButton(name);
  if (item == nullptr) return {};
  // An axis code has 1 in its upper half: 0x13281 gives axis 1 with sign -1, the left stick's up.
  if (item->code >> 16 == 1) {
    return {static_cast<s32>(item->code & 0x7F), (item->code & 0x80) != 0 ? -1 : 1};
  }
  // kDisabled lies far above the button count and becomes -1, so a control that is switched off
  // reads as 0.
  return {item->code < SDL_GAMEPAD_BUTTON_COUNT ? static_cast<s32>(item->code) : -1};
}

// Remembers every name it was asked for: they come again each frame.
const Input& FindInput(const std::string& name) {
  static InputNames s_names = MakeNames();
  const auto known = s_names.find(name);
  // Unknown names are stored too, with number -1, so they cost one search and not one per frame.
  // The reference stays valid when the map grows, as an unordered_map doesn't move its elements.
  return known != s_names.end() ? known->second : s_names[name] = FromNativeName(name);
}

}  // namespace

// Needs a table of its own: the map in FindInput also collects unknown names, which would then
// count as known. "disabled" is known here, though it reads as 0.
bool KnowsInput(const std::string& name) {
  static const InputNames s_names = MakeNames();
  return s_names.contains(name) || ControllerNames::FindNativeButton(name) != nullptr;
}

f64 GamepadInputs::Read(const std::string& name) {
  const Input& input = FindInput(name);
  if (gamepad_ == nullptr || input.number < 0) return 0;
  const size_t index = static_cast<size_t>(input.number);
  if (input.sign == 0) {
    std::optional<bool>& button = buttons_[index];
    // Asks whether the button was read yet, not whether it is pressed.
    if (!button) {
      button = SDL_GetGamepadButton(gamepad_, static_cast<SDL_GamepadButton>(input.number));
    }
    return *button;
  }
  std::optional<s16>& axis = axes_[index];
  if (!axis) axis = SDL_GetGamepadAxis(gamepad_, static_cast<SDL_GamepadAxis>(input.number));
  // Only the half of the axis towards `sign` counts: at -16384 "Left X-" reads about 0.5 and "Left
  // X+" 0. The upper bound matters for -32768, which would give slightly more than 1.
  return std::clamp(*axis * input.sign / 32767.0, 0.0, 1.0);
}

}  // namespace InputBindings
