// Which of SDL's keys and controller inputs is which of ImGui's.
#pragma once

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_keyboard.h>
#include <imgui.h>

#include "platform/types.h"

namespace ochre::imgui {

// The keypad and navigation keys go by their place, letters by what is printed on them.
ImGuiKey KeyOf(SDL_Keycode key, SDL_Scancode place);

struct PadButton {
  ImGuiKey key;
  SDL_GamepadButton button;
};
// Face buttons are paired by position, not by label: the lower one is GamepadFaceDown whatever is
// printed on it.
inline constexpr PadButton kPadButtons[] = {
    {ImGuiKey_GamepadStart, SDL_GAMEPAD_BUTTON_START},
    {ImGuiKey_GamepadBack, SDL_GAMEPAD_BUTTON_BACK},
    {ImGuiKey_GamepadFaceLeft, SDL_GAMEPAD_BUTTON_WEST},
    {ImGuiKey_GamepadFaceRight, SDL_GAMEPAD_BUTTON_EAST},
    {ImGuiKey_GamepadFaceUp, SDL_GAMEPAD_BUTTON_NORTH},
    {ImGuiKey_GamepadFaceDown, SDL_GAMEPAD_BUTTON_SOUTH},
    {ImGuiKey_GamepadDpadLeft, SDL_GAMEPAD_BUTTON_DPAD_LEFT},
    {ImGuiKey_GamepadDpadRight, SDL_GAMEPAD_BUTTON_DPAD_RIGHT},
    {ImGuiKey_GamepadDpadUp, SDL_GAMEPAD_BUTTON_DPAD_UP},
    {ImGuiKey_GamepadDpadDown, SDL_GAMEPAD_BUTTON_DPAD_DOWN},
    {ImGuiKey_GamepadL1, SDL_GAMEPAD_BUTTON_LEFT_SHOULDER},
    {ImGuiKey_GamepadR1, SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER},
    {ImGuiKey_GamepadL3, SDL_GAMEPAD_BUTTON_LEFT_STICK},
    {ImGuiKey_GamepadR3, SDL_GAMEPAD_BUTTON_RIGHT_STICK},
};

// A raw value becomes (raw - rest) / (full - rest), so one stick axis can serve two keys. At
// -20384 the row for left gives -12384 / -24768 = 0.5, while the row for right comes out negative
// and is clamped to 0. `rest` and `full` must differ, as their difference is the divisor.
struct PadAxis {
  ImGuiKey key;
  SDL_GamepadAxis axis;
  int rest, full;  // raw values that mean 0 and 1
};
// Between -8000 and 8000 neither direction of a stick gives more than 0.
inline constexpr int kStickRest = 8000;
// The ends differ by one because SDL's axes are signed 16-bit values. In Y, SDL counts downward as
// positive, so the rows for up have the negative ends.
inline constexpr PadAxis kPadAxes[] = {
    {ImGuiKey_GamepadL2, SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 0, 32767},
    {ImGuiKey_GamepadR2, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, 0, 32767},
    {ImGuiKey_GamepadLStickLeft, SDL_GAMEPAD_AXIS_LEFTX, -kStickRest, -32768},
    {ImGuiKey_GamepadLStickRight, SDL_GAMEPAD_AXIS_LEFTX, kStickRest, 32767},
    {ImGuiKey_GamepadLStickUp, SDL_GAMEPAD_AXIS_LEFTY, -kStickRest, -32768},
    {ImGuiKey_GamepadLStickDown, SDL_GAMEPAD_AXIS_LEFTY, kStickRest, 32767},
    {ImGuiKey_GamepadRStickLeft, SDL_GAMEPAD_AXIS_RIGHTX, -kStickRest, -32768},
    {ImGuiKey_GamepadRStickRight, SDL_GAMEPAD_AXIS_RIGHTX, kStickRest, 32767},
    {ImGuiKey_GamepadRStickUp, SDL_GAMEPAD_AXIS_RIGHTY, -kStickRest, -32768},
    {ImGuiKey_GamepadRStickDown, SDL_GAMEPAD_AXIS_RIGHTY, kStickRest, 32767},
};

}  // namespace ochre::imgui
