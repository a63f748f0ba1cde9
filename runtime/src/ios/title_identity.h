// Which title runs, as the console's file system names it.
#pragma once

#include <string>

#include "platform/types.h"

// The game code in guest memory; that of the product before memory holds a sound one.
u32 CurrentVrkTitleIdLo();

// The same as the console's 64-bit number, in which the upper half tells games from other titles.
u64 CurrentVrkTitleId();

// The console path of a title's own files: "/title/.../data".
std::string TitleDataFolder(u64 titleId = CurrentVrkTitleId());
