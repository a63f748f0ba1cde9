// A gamepad that SDL can't tell from a real one: plugged in while the object lives.
#pragma once

#include <SDL3/SDL_gamepad.h>

#include <string>
#include <vector>

#include "platform/types.h"

class VirtualGamepad {
 public:
  struct Device {
    std::string name = "Test Pad";
    u16 vendor = 0x12AB;
    u16 product = 0x00CD;
    std::vector<SDL_SensorType> sensors;
  };
  VirtualGamepad() : VirtualGamepad(Device()) {}
  explicit VirtualGamepad(const Device& device);
  ~VirtualGamepad();
  VirtualGamepad(const VirtualGamepad&) = delete;
  VirtualGamepad& operator=(const VirtualGamepad&) = delete;

  u32 id() const { return id_; }

  // The player's hands. Buttons are numbered as the gamepad's, on the raw device too.
  void Press(int button, bool down = true);
  void Move(SDL_GamepadAxis axis, s16 value);
  void Feel(SDL_SensorType sensor, f32 x, f32 y, f32 z);  // m/s^2

  // What the device was told.
  struct Rumble {
    u16 low = 0, high = 0;
    bool operator==(const Rumble&) const = default;
  };
  Rumble rumble;
  u32 light = 0;  // 0xRRGGBB

 private:
  u32 id_ = 0;
  SDL_Joystick* joystick_ = nullptr;
};
