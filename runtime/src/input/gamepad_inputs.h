// A gamepad's inputs under the names that binding expressions use.
#pragma once

#include <string>

#include "platform/types.h"

struct SDL_Gamepad;

namespace InputBindings {

// 0 or 1 for a button, 0 to 1 for an axis' direction; 0 for a name that nobody knows, and for
// everything without a gamepad. Under g_mutex.
f64 ReadInput(SDL_Gamepad* gamepad, const std::string& name);

}  // namespace InputBindings
