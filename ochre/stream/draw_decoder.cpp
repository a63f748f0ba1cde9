/*
 * Reads a draw command's 16-bit vertex count and records the vertices behind it. The stream does
 * not say how many bytes follow; decode_draw derives that from the layout in g_gxState, so the
 * layout commands before the draw must have been applied already. Draws that cannot be recorded
 * are either stepped over, when all their bytes are there, or end the buffer. The Report functions
 * leave the reader and the state as they are.
 */
#include "ochre/stream/draw_decoder.h"

#include <fmt/format.h>

#include <algorithm>

#include "ochre/core/gx_names.h"
#include "ochre/core/log.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/draw_recorder.h"
#include "ochre/stream/draw_traces.h"
#include "ochre/stream/index_template.h"
#include "ochre/stream/stream_control.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

GXPrimitive PrimitiveOf(u8 opcode) {
  // The upper five bits name the primitive and the lower three the format: 0x9A is primitive 0x98
  // in format 2.
  const u32 primitive = opcode & 0xF8;
  return primitive == 0x88 ? GX_QUADS : GXPrimitive{primitive};  // quads have two encodings
}

void ReportMissingPosition(u8 opcode, u16 count, u32 vertexSize) {
  static ReportLimit limit(8);
  if (!limit.Allows()) return;
  Log.report(
      OCHRE_LOG_ERROR,
      "draw cmd=0x{:02X} fmt={} count={} stride={} with no position attribute (decoder thread={}): "
      "skipped",
      opcode, opcode & 7, count, vertexSize, on_decoder_thread());
}

void ReportLayout(u8 opcode, u16 count, u32 vertexSize) {
  const auto& desc = g_gxState.vtxDesc;
  const auto& formats = g_gxState.vtxFmts[opcode & 7];
  Log.report(OCHRE_LOG_WARNING,
             "  truncated draw cmd=0x{:02X} fmt={} vtxCount={} vtxSize={} desc pn={} pos={} nrm={} "
             "clr0={} "
             "clr1={} tex0={} tex1={} tex2={} tex3={} tex4={} tex5={} tex6={} tex7={}",
             opcode, opcode & 7, count, vertexSize, desc[GX_VA_PNMTXIDX], desc[GX_VA_POS],
             desc[GX_VA_NRM], desc[GX_VA_CLR0], desc[GX_VA_CLR1], desc[GX_VA_TEX0],
             desc[GX_VA_TEX1], desc[GX_VA_TEX2], desc[GX_VA_TEX3], desc[GX_VA_TEX4],
             desc[GX_VA_TEX5], desc[GX_VA_TEX6], desc[GX_VA_TEX7]);
  std::string text;
  constexpr std::pair<const char*, GXAttr> kShown[] = {{"pos", GX_VA_POS},
                                                       {"nrm", GX_VA_NRM},
                                                       {"clr0", GX_VA_CLR0},
                                                       {"tex0", GX_VA_TEX0},
                                                       {"tex1", GX_VA_TEX1}};
  for (const auto& [name, attr] : kShown) {
    text += fmt::format(" {}({},{})", name, formats[attr].cnt, formats[attr].type);
  }
  Log.report(OCHRE_LOG_WARNING, "  fmt {} attrs{}", opcode & 7, text);
}

void ReportTruncatedDraw(const ByteReader& reader, u8 opcode, u16 count, u32 vertexSize) {
  const u32 position = reader.Position();
  const u32 needed = count * vertexSize;
  // Counted apart from the limit below, so the decoder thread's message has its own eight and does
  // not use up the detailed ones.
  static ReportLimit decoderLimit(8);
  if (on_decoder_thread() && decoderLimit.Allows()) {
    Log.report(OCHRE_LOG_ERROR,
               "asynchronous decoder: chunk ends inside a draw ({} of {} vertex bytes present); "
               "the stream "
               "after it is misaligned",
               reader.Size() - position, needed);
  }
  static ReportLimit limit(64);
  if (!limit.Allows()) {
    // Logged a single time, at the 65th truncated draw, so that the silence after it is explained.
    static ReportLimit once(1);
    if (once.Allows())
      Log.report(OCHRE_LOG_WARNING, "suppressing further truncated draw diagnostics");
    return;
  }
  // The reader stands behind the opcode and the two count bytes, with no vertex read yet. For
  // position 103 the command is at 100, and the dump covers 84 to 131 if the buffer reaches that
  // far.
  const u32 command = position - 3;
  const u32 first = command < 16 ? 0 : command - 16;
  const u32 end = std::min(command + 32, reader.Size());
  Log.report(OCHRE_LOG_WARNING, "  hex dump around truncated draw cmd (pos {}-{}):{}", first,
             end - 1, HexDump(reader, first, end, command));
  ReportLayout(opcode, count, vertexSize);
  // The last number is the size of the whole buffer, not what is left of it: the draw lacks
  // position + needed - size bytes.
  Log.report(OCHRE_LOG_WARNING,
             "stopping FIFO decode at truncated draw: need {} bytes at pos {}, have {}", needed,
             position, reader.Size());
}

}  // namespace

Step decode_draw(ByteReader& reader, u8 opcode) {
  if (!reader.Has(2)) {
    if (on_decoder_thread()) {
      Log.report(OCHRE_LOG_ERROR,
                 "asynchronous decoder: chunk ends inside a draw header; the stream after it is "
                 "misaligned");
    }
    return Step::Drop;
  }
  const GXPrimitive primitive = PrimitiveOf(opcode);
  const GXVtxFmt format = GXVtxFmt{opcode & 7u};
  const u16 count = reader.Read16();
  // This can also mark the state dirty, when the format differs from that of the draw before.
  const u32 vertexSize = current_vertex_size(format);
  const u32 size = count * vertexSize;
  // Asked before anything is consumed, as both branches below depend on it.
  const bool complete = reader.Has(size);
  // This comes before the truncation test, so a draw without positions gets its own message even
  // when it is cut off as well. If its bytes are complete, stepping over them keeps the reader at
  // a command boundary.
  if (g_gxState.vtxDesc[GX_VA_POS] == GX_NONE) {
    ReportMissingPosition(opcode, count, vertexSize);
    if (!complete) return Step::Drop;
    reader.ReadBytes(size);
    return Step::Next;
  }
  if (!complete) {
    ReportTruncatedDraw(reader, opcode, count, vertexSize);
    return Step::Drop;
  }
  const u8* vertices = reader.ReadBytes(size);
  // The vertices must be consumed by now, or the next opcode would be read from the middle of
  // them.
  if (is_degenerate(primitive, count)) return Step::Next;
  trace_stream_draw({primitive, format, vertices, count, size});
  // On Retry process returns the offset before the opcode, so the bytes read here do not count as
  // consumed.
  return record_draw(primitive, format, vertices, count, true) ? Step::Next : Step::Retry;
}

}  // namespace ochre::gx::fifo
