// A gamepad's inputs under the names that binding expressions use.
#pragma once

#include <SDL3/SDL_gamepad.h>

#include <array>
#include <optional>
#include <string>

#include "platform/types.h"

namespace InputBindings {

// False: Read would answer 0 for ever.
bool KnowsInput(const std::string& name);

// One moment of a gamepad: each input is asked for once, which is most of what expressions cost.
class GamepadInputs {
 public:
  explicit GamepadInputs(SDL_Gamepad* gamepad) : gamepad_(gamepad) {}  // null: nothing is pressed

  // 0 or 1 for a button, 0 to 1 for an axis' direction, 0 for a name that nobody knows. Under
  // g_mutex.
  f64 Read(const std::string& name);

 private:
  SDL_Gamepad* gamepad_;
  std::array<std::optional<bool>, SDL_GAMEPAD_BUTTON_COUNT> buttons_;
  std::array<std::optional<s16>, SDL_GAMEPAD_AXIS_COUNT> axes_;
};

}  // namespace InputBindings
