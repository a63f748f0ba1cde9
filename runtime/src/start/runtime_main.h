// The whole life of the process after the static initialisers: handlers, configuration, guest
// memory, renderer, then the game itself inside one call on the main thread.
#pragma once

#include <string>

// 0 after the game's normal end, 1 after an error that was reported. Only `main` calls it.
int RuntimeMain(int argc, char** argv);

// Name of the guest entry function that is running; empty before. Written once by the main
// thread; reports on any thread read it.
extern std::string g_lastEntryLabel;
