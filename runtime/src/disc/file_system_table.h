// The disc's table of files, as the game finds it in memory after the console has started it.
#pragma once

#include "platform/types.h"

// The part of guest memory kept free for it. Start-up lays memory out and sets them.
extern u32 g_dvdFstReservedBase;
extern u32 g_dvdFstReservedSize;

// Opens the player's disc and writes its table into the memory kept free for it. Once, at the end
// of laying guest memory out. A disc that can't be used ends the process with a report.
void KelvanePublishDvdFst();
