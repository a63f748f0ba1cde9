// What the game keeps between two starts.
#pragma once

// Saves, moves the save to its folder, and reports what it reads back.
void KeepProgress();
