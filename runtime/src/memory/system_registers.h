// The register blocks that hold what the game writes, with little or no behaviour: processor,
// memory, video, pixel-engine, serial and external interfaces, GPIO and wireless power.
//
// Nothing, or false: the console has such a register but the game has no business with it; the
// access is refused.
//
// Threads: main thread, except that the consumer thread may write the pixel engine's token.
#pragma once

#include <optional>

#include "platform/types.h"

std::optional<u16> ReadKelvaneSystem16(u32 address);
std::optional<u32> ReadKelvaneSystem32(u32 address);
bool WriteKelvaneSystem16(u32 address, u16 value);
bool WriteKelvaneSystem32(u32 address, u32 value);

// What a power-on clears. Video, pixel-engine, protection and GPIO registers keep their values.
void ResetKelvaneSystemRegisters();

// The game has turned the picture on and given it lines.
bool KelvaneVideoShowsPicture();
