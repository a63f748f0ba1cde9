// Which title runs, as the console's file system names it.
#pragma once

#include "platform/types.h"

// The upper half of every game's title number.
inline constexpr u32 kGameTitleIdHigh = 0x00010000;

// The game code in guest memory; that of the product before memory holds a sound one.
u32 CurrentVrkTitleIdLo();
