/*
 * Walks a buffer of commands under the renderer's GPU mutex. DecodeCommand reads one opcode byte
 * and lets the handler for that command consume the operands; the returned Step tells process
 * whether to go on and, if not, which offset to give back. A handler checks that its operands are
 * present before it reads them, since a cut-off command must end in Drop.
 */
#include "ochre/stream/decoder.h"

#include <fmt/format.h>

#include <algorithm>

#include "ochre/core/gpu_mutex.h"
#include "ochre/core/log.h"
#include "ochre/state/gx_state.h"
#include "ochre/stream/bp_decoder.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/cp_decoder.h"
#include "ochre/stream/draw_decoder.h"
#include "ochre/stream/draw_recorder.h"
#include "ochre/stream/host_operations.h"
#include "ochre/stream/xf_decoder.h"

namespace ochre::gx::fifo {
namespace {

constexpr Module Log{"ochre::gx::fifo"};

Step LoadXf(ByteReader& reader) {
  if (!reader.Has(4)) return Step::Drop;
  // The upper half holds the number of words less one, the lower half the first address:
  // 0x00030010 loads 4 words, 16 bytes, from 0x0010.
  const u32 header = reader.Read32();
  const u32 count = (header >> 16) + 1;
  if (!reader.Has(u64{count} * 4)) return Step::Drop;
  load_xf(header & 0xFFFF, count, reader.ReadWords(count));
  return Step::Next;
}

void InvalidateVertexArrays() {
  // The next indexed draw uploads its arrays again. It must also not be merged into the draw
  // before, which refers to the old uploads, hence the dirty mark.
  forget_staged_arrays();
  mark_dirty();
}

void ReportUnknownOpcode(const ByteReader& reader) {
  static ReportLimit limit(16);
  if (!limit.Allows()) return;
  // The opcode is already read, so it lies one byte back. At position 40 of a 50 byte buffer the
  // dump runs from 24 to 49.
  const u32 position = reader.Position() - 1;
  const u32 first = position < 16 ? 0 : position - 16;
  const u32 end = std::min(position + 17, reader.Size());
  Log.report(OCHRE_LOG_WARNING, "  hex dump (pos {}-{}):{}", first, end - 1,
             HexDump(reader, first, end, position));
  Log.report(OCHRE_LOG_WARNING, "command_processor: unknown opcode 0x{:02X} at pos {}",
             reader.Data()[position], position);
}

Step DecodeCommand(ByteReader& reader) {
  const u8 opcode = reader.Read8();
  // Draws are picked out by range before the mask is applied, because their low three bits carry
  // the vertex format.
  if (opcode >= kOpDrawFirst && opcode <= kOpDrawLast) return decode_draw(reader, opcode);
  switch (opcode & kOpcodeMask) {
    case kOpNop: return Step::Next;
    case kOpLoadBp& kOpcodeMask:
      if (!reader.Has(4)) return Step::Drop;
      handle_bp(reader.Read32());
      return Step::Next;
    case kOpLoadCp: {
      if (!reader.Has(5)) return Step::Drop;
      const u8 address = reader.Read8();
      load_cp(address, reader.Read32());
      return Step::Next;
    }
    case kOpLoadXf: return LoadXf(reader);
    case kOpLoadIndexedXfA:
    case kOpLoadIndexedXfB:
    case kOpLoadIndexedXfC:
    case kOpLoadIndexedXfD:
      if (!reader.Has(4)) return Step::Drop;
      // The four opcodes lie 8 apart, which makes this a number from 0 to 3.
      load_indexed_xf((opcode - kOpLoadIndexedXfA) / 8, reader.Read32(), reader.BigEndian());
      return Step::Next;
    case kOpOchre: return run_host_operation(reader);
    case kOpInvalidateVertexCache: InvalidateVertexArrays(); return Step::Next;
    case kOpCallDisplayList:
      Log.report(OCHRE_LOG_WARNING, "Ignoring nested GX_CMD_CALL_DL");
      if (!reader.Has(8)) return Step::Drop;
      // The operands are stepped over, so that the next byte read is an opcode again.
      reader.ReadBytes(8);
      return Step::Next;
    default: ReportUnknownOpcode(reader); return Step::Next;
  }
}

}  // namespace

std::string HexDump(const ByteReader& reader, u32 first, u32 end, u32 marked) {
  std::string text;
  for (u32 i = first; i < end; ++i) {
    text += i == marked ? fmt::format("[{:02x}]", reader.Data()[i])
                        : fmt::format(" {:02x}", reader.Data()[i]);
  }
  return text;
}

u32 process(const u8* data, u32 size, bool bigEndian) {
  if (size == 0) return 0;
  const RendererLock lock(renderer_gpu_mutex());
  ByteReader reader(data, size, bigEndian);
  while (!reader.AtEnd()) {
    // Taken before the opcode is read: Retry gives this offset back, and the caller can decode the
    // same command once more.
    const u32 start = reader.Position();
    switch (DecodeCommand(reader)) {
      case Step::Next: break;
      // The rest counts as consumed, so the caller does not offer it again.
      case Step::Drop: return size;
      case Step::Leave: return reader.Position();
      case Step::Retry: return start;
    }
  }
  return size;
}

}  // namespace ochre::gx::fifo
