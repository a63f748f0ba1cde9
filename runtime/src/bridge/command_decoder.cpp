/*
 * Collects command bytes in a FIFO and carries out each packet once enough of it has arrived.
 * DecodeCommands appends the bytes, then loops: an open draw is given its vertices first,
 * otherwise DecodePacket chooses a handler by opcode. A handler returns false to leave an
 * incomplete packet pending for the next call, and true once it is done with it. The FIFO and the
 * open draw live in g_hleGxState, which a reset may clear in the middle of a packet, so handlers
 * check or consume with care for that.
 */
#include "bridge/command_decoder.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <stdexcept>

#include "bridge/bp_effects.h"
#include "bridge/direct_draws.h"
#include "bridge/display_list_calls.h"
#include "bridge/fifo_storage.h"
#include "bridge/fifo_traces.h"
#include "bridge/gx_fifo.h"
#include "bridge/hle_gx_state.h"
#include "bridge/register_loads.h"
#include "bridge/renderer_frame.h"
#include "bridge/vertex_stream.h"
#include "diagnostics/trace_budget.h"
#include "gx/gx_copy.h"
#include "ochre.h"
#include "ochre/api/vertex_writer.h"
#include "ochre/frame/frame.h"
#include "ochre/stream/command_format.h"
#include "ochre/stream/stream_writer.h"
#include "platform/big_endian.h"

namespace {

using namespace ochre::gx::fifo;  // opcodes

// Holds the last published answer to whether no bytes are pending and no draw is open. It is
// atomic, so it can be read without touching the decoder's own state.
std::atomic<bool> g_atBoundary{true};

// A packet that is carried out while the storage may move under it: the renderer may wait, and
// guest code that runs meanwhile may write commands.
std::vector<u8>& CopyOut(const u8* packet, u64 bytes) {
  // One buffer serves every call and is never destroyed. The reference is good until the next
  // CopyOut; nested DecodeCommands calls only append to the FIFO, so they leave it alone.
  static auto& copy = *new std::vector<u8>;
  copy.assign(packet, packet + bytes);
  return copy;
}

// Also when the packet itself has reset the FIFO: then its bytes are gone already.
bool ConsumeUnlessReset(u64 bytes) {
  if (g_hleGxState.fifoPendingBytes < bytes) return false;
  g_hleGxState.ConsumePending(bytes);
  return true;
}

bool LoadBp(const u8* packet, u64 available) {
  if (available < 5) return false;
  // The four bytes read here begin with the register number; the mask drops it and keeps the
  // 24-bit value.
  GX_HLE_ApplyRawBp(packet[1], LoadBigEndian<u32>(packet + 1) & 0xFFFFFF);
  return ConsumeUnlessReset(5);
}

bool LoadCp(const u8* packet, u64 available) {
  if (available < 6) return false;
  GxCpDecode::ApplyCpRegWrite(packet[1], LoadBigEndian<u32>(packet + 2));
  return ConsumeUnlessReset(6);
}

void Forward(const u8* packet, u32 bytes) {
  GXCallDisplayList(packet, bytes);
  g_ochreFrameHadWork = true;
}

bool LoadXf(const u8* packet, u64 available) {
  if (available < 5) return false;
  // The 16-bit field is the number of data words minus one. One opcode byte, four header bytes and
  // the words make 9 + 4n: a field of 2 means three words and 17 bytes.
  const u32 bytes = 9 + 4u * LoadBigEndian<u16>(packet + 1);
  if (available < bytes) return false;
  GxStream::NoteXfLoad(packet);
  Forward(CopyOut(packet, bytes).data(), bytes);
  return ConsumeUnlessReset(bytes);
}

bool LoadIndexedXf(const u8* packet, u64 available) {
  if (available < 5) return false;
  GxStream::ApplyIndexedXfArrayForPacket(packet[0], LoadBigEndian<u32>(packet + 1));
  Forward(CopyOut(packet, 5).data(), 5);
  return ConsumeUnlessReset(5);
}

bool CallList(const u8* packet, u64 available) {
  if (available < 9) return false;
  const u32 address = LoadBigEndian<u32>(packet + 1), size = LoadBigEndian<u32>(packet + 5);
  // Consumed before the call, as address and size are already read and `packet` may dangle once
  // the storage moves. A null address or an empty list is dropped without a call.
  g_hleGxState.ConsumePending(9);
  if (address != 0 && size != 0) GX__CallDisplayList_80172f64(address, size);
  return true;
}

// Only the header has been consumed at this point. The vertices are taken by StreamOpenDraw, which
// DecodeCommands calls for as long as inDraw is set.
void OpenStreamedDraw(u8 opcode, u16 count) {
  HleGxState& gx = g_hleGxState;
  gx.drawFormat = opcode & 7;
  gx.drawPrimitive = GxStream::OpcodeToGXPrimitive(opcode);
  gx.drawVerticesLeft = count;
  gx.inDraw = true;
}

bool Draw(const u8* packet, u64 available) {
  constexpr u32 kHeader = 3;
  if (available < kHeader) return false;
  const u8 opcode = packet[0];
  const GXVtxFmt format{opcode & 7u};
  const u16 count = LoadBigEndian<u16>(packet + 1);
  // A draw without vertices is just its header; ending it here keeps a zero count from both paths
  // below.
  if (count == 0) {
    g_hleGxState.ConsumePending(kHeader);
    return true;
  }
  u32 vertexBytes;
  // Without a vertex size the end of the packet cannot be computed, so the draw is opened and its
  // vertices are streamed as they come.
  if (!TryGetRawDirectFifoVertexSize(format, vertexBytes)) {
    g_hleGxState.ConsumePending(kHeader);
    OpenStreamedDraw(opcode, count);
    return true;
  }
  const u64 bytes = kHeader + u64{count} * vertexBytes;
  // Nothing is consumed until all vertices are there: 4 vertices of 12 bytes wait for 3 + 48 = 51
  // bytes.
  if (available < bytes) return false;
  const std::vector<u8>& copy = CopyOut(packet, bytes);
  g_hleGxState.ConsumePending(bytes);
  if (!TrySubmitRawDirectFifoDraw(copy.data(), static_cast<u32>(bytes),
                                  GxStream::OpcodeToGXPrimitive(opcode), format, count)) {
    throw std::runtime_error(
        "Kelvane raw GX vertex layout disagrees with its verified packet size");
  }
  return true;
}

// False: the end of the packet has not arrived yet.
bool DecodePacket() {
  const u8* packet = g_hleGxState.Pending();
  const u64 available = g_hleGxState.fifoPendingBytes;
  // Needs at least one pending byte, which the loop in DecodeCommands checks first.
  const u8 opcode = packet[0];
  if (opcode == kOpLoadBp) return LoadBp(packet, available);
  if (opcode >= kOpDrawFirst && opcode <= kOpDrawLast) return Draw(packet, available);
  // An opcode that matches no case costs a single byte, so the loop still advances and tries the
  // next byte as an opcode.
  switch (opcode & kOpcodeMask) {
    case kOpLoadCp: return LoadCp(packet, available);
    case kOpLoadXf: return LoadXf(packet, available);
    case kOpLoadIndexedXfA:
    case kOpLoadIndexedXfB:
    case kOpLoadIndexedXfC:
    case kOpLoadIndexedXfD: return LoadIndexedXf(packet, available);
    case kOpCallDisplayList: return CallList(packet, available);
    default: g_hleGxState.ConsumePending(1); return true;  // padding, or nothing we know
  }
}

void PublishBoundary() {
  g_atBoundary = g_hleGxState.fifoPendingBytes == 0 && !g_hleGxState.inDraw;
}

void TraceReset(u64 pendingBytes) {
  static TraceBudget trace(16);
  if (!trace.Take()) return;
  const HleGxState& gx = g_hleGxState;
  std::fprintf(stderr, "[gx] [kelvane-fifo-reset-pending] in_begin=%d vertices=%u bytes=",
               gx.inDraw ? 1 : 0, gx.drawVerticesLeft);
  for (u64 i = 0; i < std::min<u64>(pendingBytes, 32); ++i)
    std::fprintf(stderr, "%x,", gx.Pending()[i]);
  std::fputc('\n', stderr);
}

}  // namespace

void GxStream::DecodeCommands(const u8* bytes, u64 count) {
  static constinit thread_local bool t_parsing = false;
  HleGxState& gx = g_hleGxState;
  GxFifoStorage::EnsureAppendSpace(gx.fifoStorage, gx.fifoReadOffset, gx.fifoPendingBytes, count);
  // The destination is computed only after EnsureAppendSpace, which may have moved the storage or
  // the read offset.
  std::memcpy(gx.fifoStorage.data() + gx.fifoReadOffset + gx.fifoPendingBytes, bytes, count);
  gx.fifoPendingBytes += count;
  // The bytes are already appended, so the outer loop finds them on a later pass. Decoding here
  // would start again on the packet that is still being carried out.
  if (t_parsing) return;

  t_parsing = true;
  // Runs on every way out of the loop, exceptions included; otherwise a throwing packet would
  // leave t_parsing set and stop this thread's decoding for good.
  struct Guard {
    ~Guard() {
      t_parsing = false;
      PublishBoundary();
    }
  } const guard;
  while (true) {
    if (gx.inDraw) {
      GxStream::StreamOpenDraw();
      // Still open: its state stays in g_hleGxState, and the next call resumes the draw before it
      // looks for an opcode.
      if (gx.inDraw) return;
    } else if (gx.fifoPendingBytes == 0 || !DecodePacket()) {
      return;
    }
  }
}

void GxStream::ResetDecoder() {
  HleGxState& gx = g_hleGxState;
  const u64 discarded = gx.fifoPendingBytes;
  // Must come before the fields are cleared, because it prints the open draw and up to 32 of the
  // pending bytes.
  TraceReset(discarded);
  gx.drawVerticesLeft = 0;
  gx.inDraw = false;
  gx.fifoReadOffset = 0;
  gx.fifoPendingBytes = 0;
  PublishBoundary();
  abort_vertex_writer();
  ochre_stream_sync();
  // The exchange clears the flag and tells whether a frame was active, so abort_frame runs only
  // for an active one.
  if (g_ochreFrameActive.exchange(false)) ochre::gfx::abort_frame();
  std::fprintf(
      stderr,
      "[gx] [kelvane-pi-fifo-reset] discarded_bytes=%llu frame_aborted=1 completion_signaled=0\n",
      static_cast<unsigned long long>(discarded));
}

// Published when the outermost decoding ends and on a reset, so while a packet is carried out this
// may still be the earlier answer.
bool GX_HLE_KelvaneFifoAtBoundary() { return g_atBoundary; }
bool GX_HLE_KelvaneInsideDraw() { return g_hleGxState.inDraw; }
