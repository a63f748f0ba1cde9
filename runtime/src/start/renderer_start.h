// Starts the renderer with the player's settings.
#pragma once

// Opens the window and applies all that must wait for it. Throws std::runtime_error when no
// graphics interface works. Main thread, after guest memory is laid out.
void StartRenderer();
