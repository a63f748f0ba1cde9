// Work that the game does in the background.
#pragma once

// Gives the engine's thread tasks of each kind, and reports what they did.
void RunTasks();
