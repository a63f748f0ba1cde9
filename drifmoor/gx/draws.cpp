#include "bridge/draw_preparation.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/os/passing_time.h"
#include "drifmoor/plain_call.h"
#include "graphics_hooks.h"
#include "gx/gx_pixel.h"

void GX__SetAlphaCompare_80172088(u32 first, u32 firstReference, u32 op, u32 second,
                                  u32 secondReference) {
  PlainCall(GXSetAlphaCompare, first, firstReference, op, second, secondReference);
  GxStream::KeepAlphaCompare();
}

// The vertices follow as stores of the game.
void GX__Begin_8016f0f0(u32 primitive, u32 format, u32 count) {
  LetTimePass();
  GX_HLE_FIFO_Write8(primitive | format);
  GX_HLE_FIFO_Write16(count);
}
// A draw ends with its last vertex.
void GX__End_80044b30() {}
