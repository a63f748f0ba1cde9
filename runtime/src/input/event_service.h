// Tells the game about remotes and extensions that come and go.
#pragma once

// From the retrace poll, on the main thread. Runs guest callbacks.
void KelvaneInputServiceEvents();
