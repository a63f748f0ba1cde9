// The game's pictures in time.
#pragma once

void StartVideo();

// Waits for a second of retraces, and reports how long that took.
void CountRetraces();
