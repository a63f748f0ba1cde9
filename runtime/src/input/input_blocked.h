// Whether the overlay has the keyboard, the mouse and the controllers to itself.
#pragma once

#include <mutex>

namespace InputBindings {

// A leaf of the lock order: taken inside kelvaneInputMutex, never around it. Also guards the pads'
// expressions.
extern std::mutex g_mutex;
extern bool g_inputBlocked;  // under g_mutex

void SetInputBlocked(bool blocked);
bool InputBlocked();

}  // namespace InputBindings
