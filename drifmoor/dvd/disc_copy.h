// Brings a part of a file from the disc into the game's memory.
//
// Threads: main thread.
#pragma once

#include <string>

#include "drifmoor/dvd/disc_files.h"

// Reads from a place in the file. False, after a line for the player, when the disc or the
// destination doesn't allow it.
bool CopyFromDisc(const DiscFile& file, u64 position, u32 destination, u32 length);

// One line for each place, however often the game tries it.
void ReportDvdReadError(const std::string& path, s64 offset, u32 length, const std::string& reason);
