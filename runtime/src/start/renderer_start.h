// Starts the renderer with the player's settings.
#pragma once

#include <stdexcept>

// Nothing is broken, but this computer can't show the game. The text tells the player what to do.
struct NoPicture : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Opens the window and applies all that must wait for it. Throws NoPicture. Main thread, after
// guest memory is laid out.
void StartRenderer();
