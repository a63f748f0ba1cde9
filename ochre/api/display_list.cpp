// Recording and calling lists of graphics commands.
#include "gx/gx_copy.h"
#include "ochre/api/register_shadow.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

void GXBeginDisplayList(void* buffer, u32 size) {
  write_dirty_state();
  if (g_shadow.saveOnDisplayList) g_savedShadow = g_shadow;
  g_shadow.inDisplayList = true;
  fifo::begin_display_list(buffer, size);
}

u32 GXEndDisplayList() {
  write_dirty_state();
  const u32 length = fifo::end_display_list();
  if (g_shadow.saveOnDisplayList) {
    // What was recorded has not reached the decoder, so the registers are as they were before.
    g_shadow = g_savedShadow;
    ++g_gxVtxStateEpoch;
    fifo::mark_vertex_cp_unknown();
  }
  g_shadow.inDisplayList = false;
  return length;
}

void GXCallDisplayList(const void* list, u32 size) {
  write_dirty_state();
  if (fifo::in_display_list()) {
    fifo::write_data_bulk(list, size);  // becomes part of the outer list
    return;
  }
  if (fifo::note_display_list_called(list, size)) ++g_gxVtxStateEpoch;
  if (!fifo::async_enabled() || fifo::on_decoder_thread()) {
    fifo::drain();
    fifo::process_all(static_cast<const u8*>(list), size, true);
  } else {
    fifo::write_data_bulk(list, size);
    fifo::commit();
  }
}

void GXCallDisplayListLE(const void* list, u32 size) {
  write_dirty_state();
  fifo::mark_vertex_cp_unknown();
  ++g_gxVtxStateEpoch;
  fifo::drain();
  fifo::process_all(static_cast<const u8*>(list), size, false);
}
