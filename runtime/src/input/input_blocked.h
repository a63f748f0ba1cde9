// Whether the overlay has the keyboard, the mouse and the controllers to itself.
#pragma once

#include <mutex>

namespace InputBindings {

// A leaf of the lock order: taken inside kelvaneInputMutex, never around it.
extern std::mutex g_mutex;

void SetInputBlocked(bool blocked);
bool InputBlocked();

}  // namespace InputBindings
