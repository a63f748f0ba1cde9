// The graphics library, as the game's code calls it: integers, floats and guest addresses in the
// console's own order. Plain conversions stand in functions.txt instead.
#pragma once

#include "drifmoor/gx/guest_colors.h"
#include "gx/gx_pixel.h"
#include "gx/gx_tev.h"
#include "platform/types.h"

extern "C" {

// ---- Texture combiner. Stages, registers and selectors out of range are reported and ignored.
void GX__SetTevColor_80171e10(u32 tevRegister, u32 color);

// The game called a function that has no host function: reports it and ends the process.
[[noreturn]] void HaltGX(u32 guestAddress, const char* name);

}  // extern "C"
