// The audio interface's part in the passing of time.
//
// Threads: main thread.
#pragma once

#include "platform/types.h"

u32 InterfaceSampleRate();
void StopInterface();
