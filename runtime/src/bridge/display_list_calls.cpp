/*
 * Walks a display list command by command: measures one, runs it, and moves on by its length.
 * Register loads go to the bridge's own state or are forwarded to the renderer, draws have their
 * vertices made direct, and calls start a new walk one level deeper. Neighbouring draws of one
 * format share a single preparation, which is closed before any other command runs and at the end
 * of each list.
 */
#include "bridge/display_list_calls.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <set>
#include <string>

#include "bridge/bp_effects.h"
#include "bridge/display_list_vertices.h"
#include "bridge/draw_preparation.h"
#include "bridge/hle_gx_state.h"
#include "bridge/register_loads.h"
#include "bridge/renderer_frame.h"
#include "bridge/vertex_stream.h"
#include "cpu_context_scope.h"
#include "diagnostics/trace_budget.h"
#include "gx/gx_copy.h"
#include "memory/executable_ranges.h"
#include "memory/guest_pointer.h"
#include "ochre.h"
#include "ochre/stream/command_format.h"
#include "platform/big_endian.h"

namespace {

using namespace ochre::gx::fifo;  // opcodes

constexpr u32 kMostLevels = 9;  // lists may call lists, even themselves
constexpr u32 kDrawHeader = 3;

bool IsDraw(u8 opcode) { return opcode >= kOpDrawFirst && opcode <= kOpDrawLast; }

// 0: cut off before its length.
u64 CommandBytes(const u8* command, u32 available) {
  // Tells the length from the command's first bytes. It may exceed what is available; Walk checks
  // that.
  const u8 opcode = command[0];
  if (opcode == kOpLoadBp) return 5;
  // Tested before the masked opcodes, because the low three bits of a draw hold the vertex format.
  if (IsDraw(opcode)) {
    if (available < kDrawHeader) return 0;
    const u32 vertexBytes = KelvaneDlVertices::LayoutOf(GXVtxFmt{opcode & 7u}).bytes;
    // 4 vertices of 6 bytes make 3 + 24 = 27 bytes.
    return kDrawHeader + u64{LoadBigEndian<u16>(command + 1)} * vertexBytes;
  }
  switch (opcode & kOpcodeMask) {
    case kOpLoadCp: return 6;
    // The count field holds one less than the number of words: 0 means one word and 9 bytes, 3
    // means four words and 21 bytes.
    case kOpLoadXf: return available < 3 ? 0 : 9 + 4 * u64{LoadBigEndian<u16>(command + 1)};
    case kOpLoadIndexedXfA:
    case kOpLoadIndexedXfB:
    case kOpLoadIndexedXfC:
    case kOpLoadIndexedXfD: return 5;
    case kOpCallDisplayList: return 9;
    // One byte is skipped, and the walk tries again at the next.
    default: return 1;  // padding, or nothing we know
  }
}

void Forward(const u8* command, u64 bytes) {
  // The renderer gets the single command as a display list of its own.
  GXCallDisplayList(command, static_cast<u32>(bytes));
  g_ochreFrameHadWork = true;
}

void TraceDraw(u32 count, size_t sourceBytes, size_t expandedBytes) {
  static TraceBudget trace(8);
  if (!trace.Take()) return;
  std::fprintf(stderr,
               "[gx] [kelvane-packed-indexed-dl] vertices=%u source_bytes=%zu expanded_bytes=%zu "
               "batching=producer_fifo\n",
               count, sourceBytes, expandedBytes);
}

// Ends with the indices of the first positions.
void DumpDraw(GXVtxFmt format, u32 count, const u8* vertices) {
  const HleGxState& gx = g_hleGxState;
  const u32 type = gx.vtxDesc[GX_VA_POS];
  if (type == GX_NONE) return;
  const KelvaneDlVertices::Layout& layout = KelvaneDlVertices::LayoutOf(format);
  // Only matrix numbers stand before it, of one byte each.
  vertices += std::ranges::count_if(
      layout.attributes, [](const auto& attribute) { return attribute.array < GX_VA_POS; });
  std::string indices;
  for (u32 i = 0; i < std::min(count, 8u); ++i, vertices += layout.bytes) {
    // Positions that are stored directly have no index and are shown as 0.
    const u32 index = type == GX_INDEX8    ? *vertices
                      : type == GX_INDEX16 ? LoadBigEndian<u16>(vertices)
                                           : 0;
    indices += std::to_string(index) + ',';
  }
  const VtxAttrFmt& position = gx.vtxAttrFmt[format][GX_VA_POS];
  std::fprintf(stderr,
               "[gx] [dump-dl-draw] count=%u fmt=%u pos_desc=%u type=%u cnt=%u frac=%u base=0x%x "
               "stride=%u vtx_stride=%u idx=%s\n",
               count, u32{format}, type, u32{position.type}, u32{position.cnt}, u32{position.frac},
               gx.arrays[GX_VA_POS].base, gx.arrays[GX_VA_POS].stride, layout.bytes,
               indices.c_str());
}

// One list, or a list that it calls.
class ListWalk {
 public:
  explicit ListWalk(u32 level) : level_(level) {}

  void Run(const u8* list, u32 size) {
    Walk(list, size);
    // Runs also when the walk stopped at a command that was cut off, so no draws stay open.
    LeaveDraws();
  }

 private:
  void Walk(const u8* list, u32 size) {
    while (size != 0) {
      // Measured only now, after the command before it has run, since a register load may change
      // the vertex layout and with it the length of a draw.
      const u64 bytes = CommandBytes(list, size);
      // A length of 0 would never advance, and a longer one would read past the list. The rest is
      // given up, but the commands before it have taken effect.
      if (bytes == 0 || bytes > size) return;  // cut off
      if (IsDraw(list[0])) {
        Draw(list, bytes);
      } else {
        LeaveDraws();
        Execute(list, bytes);
      }
      list += bytes;
      size -= static_cast<u32>(bytes);
    }
  }

  // Other commands may change what the draws before them were prepared with.
  void LeaveDraws() {
    // Nothing is open, so there is nothing to finish.
    if (preparedFormat_ == kNoFormat) return;
    GxStream::FinishDraws();
    preparedFormat_ = kNoFormat;
  }

  void Execute(const u8* command, u64 bytes) {
    if (command[0] == kOpLoadBp) {
      // The four bytes behind the opcode are a register number and a 24-bit value: F3 12 34 56
      // sets register 0xF3 to 0x123456.
      GX_HLE_ApplyRawBp(command[1], LoadBigEndian<u32>(command + 1) & 0xFFFFFF);
      return;
    }
    switch (command[0] & kOpcodeMask) {
      case kOpLoadCp:
        return GxCpDecode::ApplyCpRegWrite(command[1], LoadBigEndian<u32>(command + 2));
      case kOpLoadXf: return Forward(command, bytes);
      case kOpLoadIndexedXfA:
      case kOpLoadIndexedXfB:
      case kOpLoadIndexedXfC:
      case kOpLoadIndexedXfD:
        GxStream::ApplyIndexedXfArrayForPacket(command[0], LoadBigEndian<u32>(command + 1));
        return Forward(command, bytes);
      case kOpCallDisplayList:
        // Address and size follow the opcode as two words of 4 bytes.
        return Call(LoadBigEndian<u32>(command + 1), LoadBigEndian<u32>(command + 5));
      default: return;
    }
  }

  void Call(u32 address, u32 size) {
    // Levels run from 0 to 8. A call made at level 8 is skipped, which ends a list that calls
    // itself.
    if (size == 0 || level_ + 1 == kMostLevels) return;
    // The called list has a walk of its own with nothing prepared. The caller's draws were
    // finished before this command, so two groups are never open at once.
    if (const u8* list = GuestToHostPtr(address, size)) ListWalk(level_ + 1).Run(list, size);
  }

  void Draw(const u8* command, u64 bytes) {
    const GXVtxFmt format{command[0] & 7u};
    const u16 count = LoadBigEndian<u16>(command + 1);
    // Also the case when the layout has no bytes at all, whatever the count says.
    if (bytes == kDrawHeader) return;  // no vertices
    // Draws of formats 0, 0 and 1 in a row are prepared twice, not three times.
    if (preparedFormat_ != format) {
      LeaveDraws();
      GxStream::PrepareDraw(format);
      GX_HLE_KelvaneBindDrawPalettes(format);
      preparedFormat_ = format;
    }
    if (ochre_draw_dump_active()) DumpDraw(format, count, command + kDrawHeader);
    // The result is valid only until the next call, so it is drawn right away and not kept.
    const auto vertices = KelvaneDlVertices::DirectVertices(format, command + kDrawHeader, count);
    GxStream::DrawDirectVertices(GxStream::OpcodeToGXPrimitive(command[0]), format, count,
                                 vertices);
    TraceDraw(count, bytes - kDrawHeader, vertices.size());
  }

  // No format has this value, as formats come from three bits and end at 7.
  static constexpr u32 kNoFormat = ~0u;

  const u32 level_;
  u32 preparedFormat_ = kNoFormat;
};

// Each list once.
void TraceList(u32 address, u32 size) {
  static const bool enabled = std::getenv("OXBARROW_TRACE_KELVANE_MII") != nullptr;
  if (!enabled) return;
  constexpr size_t kMostLists = 512;
  // Never destroyed, so it can still be used while the process ends.
  static auto& lists = *new std::set<std::pair<u32, u32>>;
  // After 512 different lists the trace falls silent, which also bounds the memory it takes.
  if (lists.size() == kMostLists || !lists.insert({address, size}).second) return;
  std::fprintf(stderr,
               "[gx] [kelvane-mii-display-list] address=0x%x bytes=0x%x active=0x%x lr=0x%x\n",
               address, size, RecompMod::CurrentTranslatedExecutionAddress(),
               g_currentCpuContext ? g_currentCpuContext->lr : 0);
}

}  // namespace

void GX__CallDisplayList_80172f64(u32 guestAddress, u32 size) {
  if (size == 0) return;
  const u8* list = GuestToHostPtr(guestAddress, size);
  // A list that can't be reached leaves before a renderer frame is opened or marked.
  if (list == nullptr) return;
  TraceList(guestAddress, size);
  EnsureOchreFrameActive();
  g_ochreFrameHadWork = true;
  ListWalk(0).Run(list, size);
}
