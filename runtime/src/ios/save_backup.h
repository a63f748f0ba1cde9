// Keeps what a file held when the game empties it, until the game has written it anew.
//
// Some games create their save over the old one: a crash before the new one is whole would leave
// neither. The copies lie outside the console's file system, in "NAND backup" beside Config.toml;
// docs/saves.md tells what each kind of crash leaves there. Main thread.
#pragma once

#include <filesystem>

namespace SaveBackup {

// Before the game empties a file. False: its contents can't be kept, so it must stay as it is.
bool Keep(const std::filesystem::path& file);

// The game has written the file to its end, or put another in its place, and that is on the disc:
// from now on its contents are the ones to keep.
void Settle(const std::filesystem::path& file);

// Not all that the game wrote was taken: the copy is still the last whole save.
void GiveUp(const std::filesystem::path& file);

// When the game emptied the file and never settled it, moves the copy to a name that nothing
// replaces, and tells the player where it is. Before the game reads a file: it may find it damaged
// and begin anew.
void CheckInterrupted(const std::filesystem::path& file);

}  // namespace SaveBackup
