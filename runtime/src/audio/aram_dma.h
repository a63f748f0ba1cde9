// The sound processor's memory, and the DMA that copies between it and main memory.
//
// That memory is a part of guest memory of its own: its address A is guest address 0x10000000 + A.
//
// Threads: main thread.
#pragma once

#include <optional>

#include "platform/types.h"

std::optional<u16> ReadKelvaneAram16(u32 address);
bool WriteKelvaneAram16(u32 address, u16 value);
std::optional<u32> ReadKelvaneAram32(u32 address);
// Storing the length runs the copy at once. Throws Memory::AccessViolation for unmapped memory.
bool WriteKelvaneAram32(u32 address, u32 value);
void ResetKelvaneAram();
