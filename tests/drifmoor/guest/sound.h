// The game's one sound.
#pragma once

// A tone of 1000 Hz that goes on until the game ends.
void StartTone();
