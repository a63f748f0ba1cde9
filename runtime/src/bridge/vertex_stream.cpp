#include "bridge/vertex_stream.h"

#include <stdexcept>

#include "bridge/bp_effects.h"
#include "bridge/draw_preparation.h"
#include "bridge/hle_gx_state.h"
#include "bridge/renderer_frame.h"
#include "bridge/vertex_expansion.h"
#include "gx/gx_control.h"
#include "gx/gx_vertex.h"
#include "ochre/stream/decoder.h"
#include "ochre/stream/stream_control.h"
#include "ochre/stream/stream_writer.h"

using namespace ochre::gx;

namespace {

// What the renderer has been told of a format. Other users of its library, and lists that it runs,
// change the epoch.
struct Published {
  u32 generation = ~0u;
  u64 epoch = 0;
};
Published g_published[GX_MAX_VTXFMT];

bool RendererKnows(GXVtxFmt format) {
  const Published& known = g_published[format];
  return known.generation == g_hleGxState.vtxStateGeneration &&
         known.epoch == GXOchreVtxStateEpoch() && !fifo::vertex_cp_unknown_vcd() &&
         !fifo::vertex_cp_unknown_vat(format);
}

}  // namespace

void GxStream::PublishOchreVtxState(GXVtxFmt format) {
  if (RendererKnows(format)) return;
  const HleGxState& gx = g_hleGxState;
  for (u32 attribute = GX_VA_PNMTXIDX; attribute <= GX_VA_TEX7; ++attribute) {
    GXSetVtxDesc(GXAttr{attribute}, gx.vtxDesc[attribute] == GX_NONE ? GX_NONE : GX_DIRECT);
    const VtxAttrFmt& known = gx.vtxAttrFmt[format][attribute];
    if (attribute >= GX_VA_POS) {
      GXSetVtxAttrFmt(format, GXAttr{attribute}, known.cnt, known.type, known.frac);
    }
  }
  g_published[format] = {gx.vtxStateGeneration, GXOchreVtxStateEpoch()};
}

void GxStream::DrawDirectVertices(GXPrimitive primitive, GXVtxFmt format, u16 count,
                                  std::span<const u8> vertices) {
  g_ochreFrameHadWork = true;
  // The stream joins draws to larger ones, at the price of a copy. From here on the copy costs
  // more: 20 draws of 6000 vertices take a third less time without it.
  constexpr size_t kLeastRaw = 16 << 10;
  if (vertices.size() >= kLeastRaw) {
    if (fifo::submit_raw_draw(primitive, format, vertices.data(), count,
                              static_cast<u32>(vertices.size()))) {
      return;
    }
    throw std::logic_error("The renderer expects vertices of another size");
  }
  GXOchrePublishDirtyState();
  fifo::write_u8(static_cast<u8>(u32{primitive} | u32{format}));
  fifo::write_u16(count);
  fifo::write_data_bulk(vertices.data(), static_cast<u32>(vertices.size()));
  // Decoding small draws together saves half of their time, while they fit the processor's cache.
  constexpr u32 kMostWaiting = 32 << 10;
  if (fifo::get_buffer_size() >= kMostWaiting) FinishDraws();
}

void GxStream::FinishDraws() {
  if (fifo::async_enabled()) {
    fifo::commit();
  } else {
    fifo::drain();
  }
}

void GxStream::StreamOpenDraw() {
  HleGxState& gx = g_hleGxState;
  const GXVtxFmt format{gx.drawFormat};
  const u32 count = gx.drawVerticesLeft;
  const KelvaneDlVertices::Layout& layout = KelvaneDlVertices::LayoutOf(format);
  const u64 bytes = u64{count} * layout.bytes;
  if (gx.fifoPendingBytes < bytes) return;
  const u8* vertices = gx.Pending();
  gx.ConsumePending(bytes);
  gx.drawVerticesLeft = 0;
  gx.inDraw = false;
  if (bytes == 0) return;  // no attribute is enabled: nothing would ever arrive

  // Before anything that may wait: guest code that runs meanwhile may write over the pending bytes.
  const std::vector<u8>& expanded = ExpandOnce(layout, vertices, count);
  PrepareDraw(format);
  GX_HLE_KelvaneBindDrawPalettes(format);
  DrawDirectVertices(GXPrimitive{gx.drawPrimitive}, format, static_cast<u16>(count), expanded);
  FinishDraws();
}
