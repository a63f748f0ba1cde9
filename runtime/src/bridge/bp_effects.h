// What the game's pixel-side registers (BP) do beyond changing the renderer's state: textures and
// palettes come out of guest memory, copies go back into it, tokens reach the game.
//
// Register values outside the set that the game is known to use throw std::runtime_error.
//
// Threads: the decoding one.
#pragma once

#include "gx/gx_enums.h"
#include "platform/types.h"

// One load: applied to the renderer first, then its effects. `value` has 24 bits.
void GX_HLE_ApplyRawBp(u8 address, u32 value);

// Before every draw: the palettes of the colour-indexed textures that it samples.
void GX_HLE_KelvaneBindDrawPalettes(GXVtxFmt format);
