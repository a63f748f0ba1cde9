#include "bridge/draw_preparation.h"
#include "cpu/game_clock.h"
#include "drifmoor/gx/functions.h"
#include "drifmoor/plain_call.h"
#include "graphics_hooks.h"
#include "gx/gx_pixel.h"
#include "interrupts/alarms.h"
#include "interrupts/retrace_clock.h"

namespace {

// A game may draw for longer than a retrace without ever waiting.
void ServeClocks() {
  constexpr s64 kMillisecond = 1'000'000;
  constexpr int kMost = 8;
  static s64 next = 0;
  const s64 now = GameNanos();
  if (now < next) return;
  next = now + kMillisecond;  // what runs now may draw, too
  VI_HLE_ProcessRetracesDeferred(kMost);
  OS_HLE_ProcessAlarmsDeferred(kMost);
}

}  // namespace

void GX__SetAlphaCompare_80172088(u32 first, u32 firstReference, u32 op, u32 second,
                                  u32 secondReference) {
  PlainCall(GXSetAlphaCompare, first, firstReference, op, second, secondReference);
  GxStream::KeepAlphaCompare();
}

// The vertices follow as stores of the game.
void GX__Begin_8016f0f0(u32 primitive, u32 format, u32 count) {
  ServeClocks();
  GX_HLE_FIFO_Write8(primitive | format);
  GX_HLE_FIFO_Write16(count);
}
// A draw ends with its last vertex.
void GX__End_80044b30() {}
