/*
 * Funnels the game's stores and 32-byte bursts into the command decoder. A store may be taken on
 * the way by the capture of the processor's FIFO or by a recorder; the rest is decoded under a
 * Sync. While a breakpoint blocks reading, the bytes are gathered instead. The next bytes to
 * arrive unblocked, or a resume, decode the gathered ones first, which keeps the stream in order.
 */
#include "bridge/gx_fifo.h"

#include <bit>
#include <cstdio>
#include <stdexcept>
#include <utility>
#include <vector>

#include "bridge/command_decoder.h"
#include "bridge/copy_destinations.h"
#include "bridge/cp_registers.h"
#include "bridge/cpu_fifo_capture.h"
#include "bridge/fifo_traces.h"
#include "bridge/gx_gpu_thread.h"
#include "diagnostics/trace_budget.h"
#include "graphics_hooks.h"
#include "guest_memory.h"
#include "gx/gx_control.h"
#include "memory/game_addresses.h"
#include "ochre.h"
#include "platform/big_endian.h"

namespace {

constexpr u64 kMostStoppedBytes = 16 << 20;

std::vector<u8> g_kelvaneStoppedFifo;  // written at a breakpoint

// Takes everything out first, so that a new breakpoint can hold the rest back again.
void ReplayStoppedFifo() {
  const std::vector<u8> bytes = std::exchange(g_kelvaneStoppedFifo, {});
  GxStream::DecodeCommands(bytes.data(), bytes.size());
  static TraceBudget trace(16);
  if (trace.Take()) std::fprintf(stderr, "[gx] [kelvane-cp-fifo-resume] bytes=%zu\n", bytes.size());
}

void Stop(const u8* bytes, u32 count) {
  // The count is at most 32 here, so the subtraction cannot wrap.
  if (g_kelvaneStoppedFifo.size() > kMostStoppedBytes - count) {
    throw std::length_error("Stopped GP FIFO exceeded bounded storage");
  }
  g_kelvaneStoppedFifo.insert(g_kelvaneStoppedFifo.end(), bytes, bytes + count);
}

void Consume(const u8* bytes, u32 count) {
  InvalidateWaitingRanges();
  // What comes out of the queue was let through when it was submitted.
  if (!GxGpuThread::DecodingQueued()) {
    if (KelvaneGpuCpReadBlocked()) return Stop(bytes, count);
    // The breakpoint may have ended without a word.
    if (!g_kelvaneStoppedFifo.empty()) ReplayStoppedFifo();
  }
  GxStream::DecodeCommands(bytes, count);
}

void SetDrawDoneFlag(u8 done) {
  // Address 0 means that there is no flag to write.
  if (kGame.drawDoneFlag != 0) Memory::Write8(kGame.drawDoneFlag, done);
}

// One store of the game. A width of 0 means 4.
void HleFifoWrite(u32 value, u32 width) {
  if (width == 0) width = 4;
  if (KelvaneGpuTryCaptureCpuFifo(value, width)) return;
  if (width != 1 && width != 2 && width != 4) {
    throw std::logic_error("Unsupported gather write width");
  }
  u8 bytes[4];
  // Shifts the value to the top, so that its bytes come first: 0x1234 with width 2 is stored as 12
  // 34 00 00, and two bytes are passed on.
  StoreBigEndian<u32>(bytes, value << (32 - width * 8));
  if (g_gxFifoRecorder != nullptr) return g_gxFifoRecorder(bytes, width);
  const GxGpuThread::Sync sync;
  GxStream::NoteValue(value, width);
  Consume(bytes, width);
}

}  // namespace

void (*g_gxFifoRecorder)(const u8* bytes, u32 count) = nullptr;

void GX_HLE_FIFO_Write8(u32 value) { HleFifoWrite(value & 0xFF, 1); }
void GX_HLE_FIFO_Write16(u32 value) { HleFifoWrite(value & 0xFFFF, 2); }
void GX_HLE_FIFO_Write32(u32 value) {
  // Only whole words are offered to this capture; narrower stores go straight on.
  if (!g_kelvaneCpuFifoCapture.TryTakeWord(value)) HleFifoWrite(value, 4);
}

void GX_HLE_FIFO_WriteFloat(f32 value) {
  // Takes the bits, not the number: 1.0 is sent as 0x3F800000.
  if (g_kelvaneCpuFifoCapture.TryTakeWord(std::bit_cast<u32>(value))) return;
  try {
    HleFifoWrite(std::bit_cast<u32>(value), 4);
  } catch (...) {
    // The consumer is gone and nothing will be drawn again: that must end the game.
    if (GxGpuThread::Failed()) throw;
    std::fputs("[gx] FIFO write float failed\n", stderr);
  }
}

void GX_HLE_FIFO_WriteBurst(const u8* bytes, u32 length) {
  if (bytes == nullptr) return;
  // Splits into words, then a half and a byte, so 7 bytes become 4, 2 and 1. Loading big-endian
  // matches the storing later, which keeps the byte order.
  for (; length >= 4; bytes += 4, length -= 4) GX_HLE_FIFO_Write32(LoadBigEndian<u32>(bytes));
  if (length >= 2) {
    HleFifoWrite(LoadBigEndian<u16>(bytes), 2);
    bytes += 2;
    length -= 2;
  }
  if (length != 0) HleFifoWrite(*bytes, 1);
}

void GX_HLE_KelvaneDrawDone(CpuContext*) {
  SetDrawDoneFlag(0);
  {
    const GxGpuThread::Sync sync;
    ochre_stream_sync();
    GXDrawDone();
  }
  // Set only after GXDrawDone has returned and the Sync is released, so a game that polls the flag
  // does not go on too early.
  SetDrawDoneFlag(1);
}

void GX_HLE_KelvaneConsumeGatherBurst(const u8* burst) {
  constexpr u32 kBurstBytes = 32;
  if (GxStream::TracesActive()) {
    // The widths of the original stores are lost in a burst, so it is traced as eight words.
    for (u32 i = 0; i < kBurstBytes; i += 4) GxStream::NoteValue(LoadBigEndian<u32>(burst + i), 4);
  }
  Consume(burst, kBurstBytes);
}

void GX_HLE_KelvaneResumeFifo() {
  GxGpuThread::ResumeRetained();
  // Asked after the retained work was resumed; if reading is still blocked, the bytes go on
  // waiting.
  if (g_kelvaneStoppedFifo.empty() || KelvaneGpuCpReadBlocked()) return;
  const GxGpuThread::Sync sync;
  ReplayStoppedFifo();
}

void GX_HLE_KelvaneResetFifo() {
  // Left in place, these bytes would be replayed into the freshly reset decoder.
  g_kelvaneStoppedFifo.clear();
  GxGpuThread::DiscardRetained();
  GxStream::ResetDecoder();
}
