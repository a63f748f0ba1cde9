// Register loads that bring textures and palettes out of guest memory. Faults of an unmapped source
// are Memory::AccessViolation.
//
// Threads: the decoding one.
#pragma once

#include "platform/types.h"

// The address of this map's texture was written; size and format stand in the registers already.
void BindTextureFromMemory(u32 map);
// `trigger`: the value of the register that starts the load.
void LoadPalette(u32 trigger);
