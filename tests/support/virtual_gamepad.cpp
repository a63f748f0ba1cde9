/*
 * Plugs a virtual joystick with all of a gamepad's axes and buttons into SDL and plays the
 * player's part on it. Press, Move and Feel send input to SDL, while rumble and light come back
 * through callbacks, which find the object by the userdata pointer. That pointer is the object's
 * address, so the object must stay in place until it is detached.
 */
#include "tests/support/virtual_gamepad.h"

#include <SDL3/SDL_error.h>

#include <stdexcept>

namespace {
VirtualGamepad& Self(void* userdata) { return *static_cast<VirtualGamepad*>(userdata); }
}  // namespace

VirtualGamepad::VirtualGamepad(const Device& device) {
  std::vector<SDL_VirtualJoystickSensorDesc> sensors;
  for (const SDL_SensorType type : device.sensors) sensors.push_back({type, 100});
  SDL_VirtualJoystickDesc description;
  // Clears the description and notes its size for SDL, so it must come before the fields are set.
  SDL_INIT_INTERFACE(&description);
  description.type = SDL_JOYSTICK_TYPE_GAMEPAD;
  description.vendor_id = device.vendor;
  description.product_id = device.product;
  description.name = device.name.c_str();
  description.naxes = SDL_GAMEPAD_AXIS_COUNT;
  // One bit for each axis: six axes give 0x3F.
  description.axis_mask = (1u << SDL_GAMEPAD_AXIS_COUNT) - 1;
  description.nbuttons = SDL_GAMEPAD_BUTTON_COUNT;
  description.button_mask = (1u << SDL_GAMEPAD_BUTTON_COUNT) - 1;
  description.nsensors = static_cast<u16>(sensors.size());
  description.sensors = sensors.data();
  description.userdata = this;
  description.Rumble = [](void* self, u16 low, u16 high) {
    // Returning true tells SDL that the device took the command.
    Self(self).rumble = {low, high};
    return true;
  };
  description.SetLED = [](void* self, u8 red, u8 green, u8 blue) {
    // Red 0x12, green 0x34 and blue 0x56 become 0x123456.
    Self(self).light = u32{red} << 16 | u32{green} << 8 | blue;
    return true;
  };
  description.SetSensorsEnabled = [](void*, bool) { return true; };
  id_ = SDL_AttachVirtualJoystick(&description);
  // A failed attach gives the id 0, which opens nothing, so the check below covers both calls.
  joystick_ = SDL_OpenJoystick(id_);
  if (joystick_ == nullptr) throw std::runtime_error(SDL_GetError());
  // A pulled trigger counts upward from the lowest value.
  Move(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, SDL_JOYSTICK_AXIS_MIN);
  Move(SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, SDL_JOYSTICK_AXIS_MIN);
}

VirtualGamepad::~VirtualGamepad() {
  SDL_CloseJoystick(joystick_);
  SDL_DetachVirtualJoystick(id_);
}

// SDL keeps the new state aside until its next joystick update, so a test has to update or pump
// events before it looks. The same goes for Move.
void VirtualGamepad::Press(int button, bool down) {
  SDL_SetJoystickVirtualButton(joystick_, button, down);
}
void VirtualGamepad::Move(SDL_GamepadAxis axis, s16 value) {
  SDL_SetJoystickVirtualAxis(joystick_, axis, value);
}
void VirtualGamepad::Feel(SDL_SensorType sensor, f32 x, f32 y, f32 z) {
  const f32 data[] = {x, y, z};
  SDL_SendJoystickVirtualSensorData(joystick_, sensor, 0, data, 3);
  // This version of SDL has room for one reading only, and writes the next one behind it.
  SDL_UpdateJoysticks();
}
