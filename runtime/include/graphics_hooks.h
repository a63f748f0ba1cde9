// The graphics hooks that translated code calls: stores to the write-gather pipe, and the end of a
// drawing operation.
#pragma once

#include "cpu_context.h"

extern "C" {

// One store to the pipe, of the value's low 8, 16 or 32 bits.
void GX_HLE_FIFO_Write8(u32 value);
void GX_HLE_FIFO_Write16(u32 value);
void GX_HLE_FIFO_Write32(u32 value);
void GX_HLE_FIFO_WriteFloat(f32 value);
// Several stores in one call, as the bytes that the console would see.
void GX_HLE_FIFO_WriteBurst(const u8* bytes, u32 length);

// Stands in for the game's own wait for the graphics processor. The context is not used.
void GX_HLE_KelvaneDrawDone(CpuContext* context);

}  // extern "C"
