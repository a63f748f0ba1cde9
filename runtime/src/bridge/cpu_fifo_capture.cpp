/*
 * Gathers small stores in a buffer until 32 bytes are there, then copies them to guest memory at
 * the write pointer, advances the pointer and, if the FIFOs are linked, submits the same bytes for
 * decoding. The base, end and write pointer have to be set first; each change drops the cached
 * host address and decides anew whether whole words may take the short way through TryTakeWord.
 */
#include "bridge/cpu_fifo_capture.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <stdexcept>

#include "bridge/cp_registers.h"
#include "bridge/gx_fifo.h"
#include "bridge/gx_gpu_thread.h"
#include "cpu_context_scope.h"
#include "diagnostics/trace_budget.h"
#include "guest_memory.h"
#include "memory/executable_ranges.h"
#include "memory/game_addresses.h"
#include "platform/big_endian.h"

constinit KelvaneFifoCapture g_kelvaneCpuFifoCapture;

namespace {

constexpr u32 kBurst = KelvaneFifoCapture::kBurst;
constexpr u32 kWrapped = 0x20000000;

u32 g_piFifo[3] = {};  // by PiFifoRegister; multiples of 32 but for the wrap bit

// The FIFO's place in host memory, looked up when the game moves it; null: not all of it is memory.
u8* g_fifoMemory = nullptr;

// The write pointer lies in the FIFO, whose end address itself still takes a burst.
bool ValidRange(u32 base, u32 end, u32 write) { return base <= write && write <= end; }

void RecordBurst(u32 base, u32 end, u32 write, bool linked) {
  // Looked up at the first burst after a register change. The extra burst in the length is there
  // because a burst may start at the end address itself.
  if (g_fifoMemory == nullptr) {
    if (!Memory::Contains(base, u64{end} - base + kBurst)) {
      throw Memory::AccessViolation(write, kBurst, "CPU FIFO recording outside RAM");
    }
    g_fifoMemory = Memory::GetPointer(base, u64{end} - base + kBurst);
  }
  std::memcpy(g_fifoMemory + (write - base), g_kelvaneCpuFifoCapture.bytes, kBurst);
  static TraceBudget linkedTrace(16);
  static TraceBudget unlinkedTrace(48);
  if ((linked ? linkedTrace : unlinkedTrace).Take()) {
    std::fprintf(stderr,
                 "[gx] [kelvane-cpu-fifo-record] address=0x%x base=0x%x end=0x%x linked=%d "
                 "word0=0x%x\n",
                 write, base, end, linked ? 1 : 0,
                 LoadBigEndian<u32>(g_kelvaneCpuFifoCapture.bytes));
  }
}

// The graphics processor learns that there is more to read, and gets it.
void PublishBurst(const u8* burst, u32 writePointer) {
  constexpr auto kRelaxed = std::memory_order_relaxed;
  // The wrap bit is no part of the address and must not reach the command processor's registers.
  writePointer &= ~kWrapped;
  KelvaneCpRegister(kCpWritePointer).store(static_cast<u16>(writePointer), kRelaxed);
  KelvaneCpRegister(kCpWritePointer + 2).store(static_cast<u16>(writePointer >> 16), kRelaxed);
  // Comes after the pointer is stored, so that whatever the submission sets off finds the new one.
  GxGpuThread::SubmitBurst(burst);
}

void AllowQuickWords() {
  const u32 base = KelvanePiFifo(PiFifoRegister::Base), end = KelvanePiFifo(PiFifoRegister::End);
  const u32 write = KelvanePiFifo(PiFifoRegister::WritePointer) & ~kWrapped;
  // The limit is 28: with 27 bytes waiting a word makes 31 and the burst stays open, with 28 it
  // would fill the burst and has to take the long way.
  g_kelvaneCpuFifoCapture.quickEnd = base < end && ValidRange(base, end, write) ? kBurst - 4 : 0;
}

void TraceReset() {
  static TraceBudget trace(16);
  if (!trace.Take()) return;
  const CpuContext* context = g_currentCpuContext;
  std::fprintf(stderr,
               "[gx] [kelvane-fifo-reset-caller] active=0x%x lr=0x%x msr=0x%x os_mask=0x%x "
               "cp_control=0x%x cp_status=0x%x read=0x%x breakpoint=0x%x frame_state=%x\n",
               RecompMod::CurrentTranslatedExecutionAddress(), context ? context->lr : 0,
               context ? context->msr : 0, Memory::Read32(kOsInterruptMaskWord),
               KelvaneCpRegister(kCpControl).load(), KelvaneCpRegister(kCpStatus).load(),
               KelvaneCpPair(kCpReadPointer), KelvaneCpPair(kCpBreakpoint),
               kGame.frameState.Read());
}

}  // namespace

u32 KelvanePiFifo(PiFifoRegister which) { return g_piFifo[static_cast<u32>(which)]; }

void SetKelvanePiFifo(PiFifoRegister which, u32 value) {
  // Rounds down to a multiple of 32 and also removes the wrap bit, so a newly set write pointer
  // counts as not wrapped.
  g_piFifo[static_cast<u32>(which)] = value & 0x17FFFFE0;
  g_fifoMemory = nullptr;
  AllowQuickWords();
}

bool KelvaneGpuTryCaptureCpuFifo(u32 value, u32 width) {
  const u32 base = KelvanePiFifo(PiFifoRegister::Base);
  const u32 end = KelvanePiFifo(PiFifoRegister::End);
  if (base >= end) return false;
  if (width != 1 && width != 2 && width != 4) {
    throw std::logic_error("Invalid CPU FIFO store width");
  }
  const u32 write = KelvanePiFifo(PiFifoRegister::WritePointer) & ~kWrapped;
  if (!ValidRange(base, end, write)) throw std::logic_error("Invalid linked FIFO burst range");

  KelvaneFifoCapture& capture = g_kelvaneCpuFifoCapture;
  // Moves the value to the top of the word, so its bytes come first: 0xAB of width 1 is stored as
  // AB 00 00 00. The count grows by the width alone, and the next store covers the zeros. The 4
  // spare bytes of the buffer make this fit even at count 31.
  StoreBigEndian<u32>(capture.bytes + capture.count, value << (32 - width * 8));
  if (capture.count + width < kBurst) {
    capture.count += width;
    return true;
  }

  const u16 control = KelvaneCpRegister(kCpControl).load(std::memory_order_relaxed);
  const bool linked = (control & kCpLink) != 0;
  // If this throws, the count and the write pointer are still unchanged.
  RecordBurst(base, end, write, linked);
  u8 burst[kBurst];
  std::memcpy(burst, capture.bytes, kBurst);
  // The consumer may come back here with stores of its own: the capture must be in order first.
  std::memcpy(capture.bytes, capture.bytes + kBurst, 4);
  // A word stored at count 30 makes 34: 32 bytes leave and the 2 left over, just moved to the
  // front, remain. The unsigned difference wraps around, but the sum comes out right.
  capture.count += width - kBurst;
  u32& writePointer = g_piFifo[static_cast<u32>(PiFifoRegister::WritePointer)];
  // With base 0x1000 and end 0x1040, the burst at 0x1040 is followed by 0x20001000, then
  // 0x20001020: the wrap bit stays on as the pointer advances.
  writePointer = write == end ? base | kWrapped : (write + kBurst) | (writePointer & kWrapped);
  if (linked) PublishBurst(burst, writePointer);
  return true;
}

u32 KelvaneCpuFifoPendingBytes() { return g_kelvaneCpuFifoCapture.count; }

void ClearKelvaneCpuFifoCapture() { g_kelvaneCpuFifoCapture.count = 0; }

void ResetKelvanePiFifo() {
  TraceReset();
  // Lives until the function returns, so it covers both steps below.
  const GxGpuThread::Sync sync;
  ClearKelvaneCpuFifoCapture();
  GX_HLE_KelvaneResetFifo();
}
