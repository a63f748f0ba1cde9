// Ends the game properly on Ctrl-C: as if the player had closed the window.
#pragma once

// Starts a thread that stays until the process ends. When the game doesn't follow within a few
// seconds, or at a second request, it ends the process itself.
void StartInterruptWatch();
