// Runs a callback that the game has given to its remote library. Main thread.
#pragma once

#include "platform/types.h"

// Calls the function with r3 and r4 on a copy of the current context. The game must not switch
// threads inside it: the host's own frames lie below. Throws std::runtime_error with this text when
// nothing serves the address.
void RunRemoteCallback(u32 function, u32 r3, u32 r4, const char* notTranslated);
