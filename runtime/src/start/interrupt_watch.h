// Ends the game properly on Ctrl-C: as if the player had closed the window. When the game doesn't
// follow within a few seconds, or at a second request, it ends the process itself, with a report.
// That also happens when the player closes the window of a game that hangs.
#pragma once

// Starts threads that stay until the process ends.
void StartInterruptWatch();
