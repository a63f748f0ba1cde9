// Presses the A button for the player while the game's intro runs. Main thread.
#pragma once

#include "platform/types.h"

// The buttons to hold in this retrace in addition to the player's.
u32 SkipIntroButtons(u32 retrace);
