/*
 * Hands draws with direct vertices to the renderer without expanding them. A caller learns from
 * TryGetRawDirectFifoVertexSize whether a format qualifies and how long a vertex is, and then
 * submits the complete packet. Submitting prepares the renderer's state first, drops draws that
 * cover nothing, binds palettes and passes on the bytes behind the header.
 */
#include "bridge/direct_draws.h"

#include <cstdio>
#include <cstring>

#include "bridge/bp_effects.h"
#include "bridge/draw_preparation.h"
#include "bridge/fifo_traces.h"
#include "bridge/guest_vertices.h"
#include "bridge/hle_gx_state.h"
#include "bridge/renderer_frame.h"
#include "diagnostics/performance_counters.h"
#include "diagnostics/trace_budget.h"
#include "ochre.h"
#include "ochre/stream/decoder.h"

namespace {

constexpr u32 kHeader = 3;

// All vertices in one place cover nothing. The game draws such things to wait for the hardware.
bool IsDegenerate(GXPrimitive primitive, const u8* vertices, u32 bytes, u16 count) {
  // Lines and points have higher values than the fan and are not tested.
  if (primitive > GX_TRIANGLEFAN || count < 3) return false;
  const u32 size = bytes / count;
  // Compares the data with itself, shifted by one vertex: if each vertex equals the next, all are
  // equal. For 3 vertices of 12 bytes, bytes 0 to 23 are held against 12 to 35.
  return size != 0 && bytes % count == 0 &&
         std::memcmp(vertices, vertices + size, bytes - size) == 0;
}

}  // namespace

bool TryGetRawDirectFifoVertexSize(GXVtxFmt format, u32& size) {
  const KelvaneDlVertices::Layout& layout = KelvaneDlVertices::LayoutOf(format);
  // The size is set even when the answer is false because of indices.
  size = layout.bytes;
  return size != 0 && !layout.hasIndices;
}

bool TrySubmitRawDirectFifoDraw(const u8* packet, u32 packetBytes, GXPrimitive primitive,
                                GXVtxFmt format, u16 vertexCount) {
  if (packet == nullptr || packetBytes <= kHeader || vertexCount == 0) return false;
  GxStream::NoteRawDraw(packet, packetBytes, vertexCount);
  GxStream::PrepareDraw(format);
  if (ochre_draw_dump_active()) {
    std::fprintf(stderr, "[gx] [dump-raw-draw] count=%u fmt=%u pos_desc=%u bytes=%u\n", vertexCount,
                 u32{format}, g_hleGxState.vtxDesc[GX_VA_POS], packetBytes);
  }

  const u8* vertices = packet + kHeader;
  const u32 bytes = packetBytes - kHeader;
  if (IsDegenerate(primitive, vertices, bytes, vertexCount)) {
    static TraceBudget trace(16);
    if (trace.Take()) {
      std::fprintf(
          stderr,
          "[gx] [kelvane-raw-degenerate-draw] vertices=%u bytes=%u identical_direct_records=1\n",
          vertexCount, packetBytes);
    }
    // The packet counts as dealt with, though nothing was drawn and the frame is not marked as
    // having work.
    return true;
  }
  GX_HLE_KelvaneBindDrawPalettes(format);
  GxStream::DumpFontDraw(packet, packetBytes, vertexCount);
  {
    const KelvanePerformance::Measurement measurement(KelvanePerformance::raw_draw);
    // A refusal comes after the state was prepared and the palettes were bound; only the mark for
    // the frame is left out.
    if (!ochre::gx::fifo::submit_raw_draw(primitive, format, vertices, vertexCount, bytes))
      return false;
  }
  g_ochreFrameHadWork = true;
  static TraceBudget trace(8);
  if (trace.Take()) {
    std::fprintf(stderr, "[gx] [raw-fifo-draw-submitted] bytes=%u vertices=%u\n", packetBytes,
                 vertexCount);
  }
  return true;
}
