// Puts the player's files in the place of the disc's.
#pragma once

#include "disc/file_table.h"
#include "disc/host_file_places.h"
#include "disc/patch_set.h"

// What can't be used is left out, with a log line.
void ReplaceFiles(DiscEntry& root, const std::vector<FileReplacement>& replacements,
                  HostFilePlaces& places);
