// The whole life of the process after the static initialisers: handlers, configuration, guest
// memory, renderer, then the game itself inside one call on the main thread.
#pragma once

// 0 after the game's normal end, 1 after an error that was reported. Only `main` calls it.
int RuntimeMain(int argc, char** argv);
