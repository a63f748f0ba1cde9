// Chooses the guest thread that runs: the first one of the most urgent priority.
//
// Threads: main thread.
#pragma once

// Switches to a more urgent thread than the running one, if there is any; with `yield` also to one
// of the same priority. When no thread can run, waits here and serves the devices until one can.
// Returns when the calling thread runs again. Nothing happens while switches are forbidden: inside
// of interrupt handlers and callbacks, and while the game has closed its scheduler.
void SelectThread(bool yield);
