// Which title runs, as the console's file system names it.
#pragma once

#include <string>

#include "platform/types.h"

// The game code in guest memory; that of the product before memory holds a sound one.
u32 CurrentVrkTitleIdLo();

// The console path of that title's own files: "/title/.../data".
std::string TitleDataFolder();
