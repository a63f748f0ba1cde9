// Messages that the player must see even when the game's own window is gone.
#pragma once

#include <string>

namespace platform {

// Shows an error box with an OK button and waits until it is closed. False when there is no
// display to show it on: the caller's log line is then all that the player gets. Any thread.
bool ShowErrorBox(const std::string& caption, const std::string& text) noexcept;

}  // namespace platform
