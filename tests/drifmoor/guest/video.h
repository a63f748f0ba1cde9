// The game's pictures in time.
#pragma once

void StartVideo();

// Works for a second without ever waiting, and reports what an urgent thread saw of it.
void WorkWithoutRest();

// Waits for a second of retraces, and reports how long that took.
void CountRetraces();
