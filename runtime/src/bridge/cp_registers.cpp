/*
 * Keeps the command processor's registers as 16-bit cells and works out the status when somebody
 * looks, not when commands arrive. KelvaneCpUpdateStatus chooses between two calculations, one for
 * decoding at once and one for a consumer thread, and stores the result. Both may first move the
 * read pointer up to the write pointer, so a look at the status also changes other registers.
 * Writing the control register can set the FIFO going again, after which the status is worked out
 * a second time.
 */
#include "bridge/cp_registers.h"

#include <cstdio>

#include "bridge/cpu_fifo_capture.h"
#include "bridge/gx_fifo.h"
#include "bridge/gx_gpu_thread.h"
#include "diagnostics/trace_budget.h"

// The initializer reaches the first cell alone, the status at offset 0; the others start at 0.
constinit std::array<std::atomic<u16>, 64> g_kelvaneCpRegisters{kCpIdle};

namespace {

constexpr auto kRelaxed = std::memory_order_relaxed;

// Further byte offsets.
constexpr u32 kClear = 0x04;
constexpr u32 kIgnored = 0x0E;
constexpr u32 kDistance = 0x30;

// The breakpoint state between two looks at the status, while the consumer thread decodes.
std::atomic<bool> g_kelvaneBreakpointReached{false};

u16 Load(u32 byteOffset) { return KelvaneCpRegister(byteOffset).load(kRelaxed); }
// True only when all the given bits are set, not just one of them.
bool ControlHas(u16 bits) { return (Load(kCpControl) & bits) == bits; }
// Equality, not order: a read pointer beyond the breakpoint does not count as standing at it.
bool AtBreakpoint() { return KelvaneCpPair(kCpReadPointer) == KelvaneCpPair(kCpBreakpoint); }

void CatchUpWithWriter() {
  KelvaneCpRegister(kCpReadPointer).store(Load(kCpWritePointer), kRelaxed);
  KelvaneCpRegister(kCpReadPointer + 2).store(Load(kCpWritePointer + 2), kRelaxed);
  KelvaneCpRegister(kDistance).store(0, kRelaxed);
  KelvaneCpRegister(kDistance + 2).store(0, kRelaxed);
}

// Commands are decoded as they are written: only a breakpoint holds the reader.
u16 StatusOfInlineDecoding() {
  // A breakpoint reported by the last look holds the reader where it is, even when the write
  // pointer has moved on since.
  const bool held = AtBreakpoint() && (Load(kCpStatus) & kCpBreakpointReached) != 0 &&
                    ControlHas(kCpBreakpointEnable);
  if (ControlHas(kCpReadEnable | kCpLink) && !held) CatchUpWithWriter();
  const bool boundary = GX_HLE_KelvaneFifoAtBoundary();
  // Tested after catching up, because that step may be what brings the reader to the breakpoint.
  // With control 0x13 and both write pointer and breakpoint at 0x1000, a reader at 0xFE0 moves to
  // 0x1000 and, between packets, the status becomes 0x1C.
  const bool reached =
      held || (boundary && AtBreakpoint() && ControlHas(kCpReadEnable | kCpBreakpointEnable));
  return static_cast<u16>((reached ? kCpBreakpointReached : 0) | (boundary ? kCpIdle : 0));
}

// The consumer may lag behind: the game learns of idleness and breakpoints only when it has caught
// up and stands between two packets.
u16 StatusOfConsumerThread() {
  // The earlier state comes from its own flag, since the status register falls back to 0 while the
  // consumer is busy.
  bool reached = ControlHas(kCpBreakpointEnable) && g_kelvaneBreakpointReached.load(kRelaxed) &&
                 AtBreakpoint();
  if (ControlHas(kCpReadEnable | kCpLink) && !reached) CatchUpWithWriter();
  if (ControlHas(kCpReadEnable | kCpBreakpointEnable)) reached = reached || AtBreakpoint();
  // Stored before the test for idleness, so KelvaneGpuCpReadBlocked knows of the breakpoint while
  // the status still hides it.
  g_kelvaneBreakpointReached.store(reached, kRelaxed);
  if (!GxGpuThread::Idle() || !GX_HLE_KelvaneFifoAtBoundary()) return 0;
  if (!reached) return kCpIdle;
  // The register still holds the previous status here, so this is noted when the bit turns on and
  // not at every look.
  if ((Load(kCpStatus) & kCpBreakpointReached) == 0) GxGpuThread::NoteBreakpointReported();
  return kCpIdle | kCpBreakpointReached;
}

void TraceArmedBreakpoint(u16 control) {
  static TraceBudget trace(16);
  if (!trace.Take()) return;
  std::fprintf(stderr,
               "[gx] [kelvane-cp-arm] control=0x%x read=0x%x write=0x%x breakpoint=0x%x "
               "pi_write=0x%x status=0x%x gather=%x boundary=%d\n",
               control, KelvaneCpPair(kCpReadPointer), KelvaneCpPair(kCpWritePointer),
               KelvaneCpPair(kCpBreakpoint), KelvanePiFifo(PiFifoRegister::WritePointer),
               Load(kCpStatus), KelvaneCpuFifoPendingBytes(),
               GX_HLE_KelvaneFifoAtBoundary() ? 1 : 0);
}

}  // namespace

// 0x5678 at the offset and 0x8012 two bytes further give 0x80125678.
u32 KelvaneCpPair(u32 byteOffset) { return u32{Load(byteOffset + 2)} << 16 | Load(byteOffset); }

void KelvaneCpUpdateStatus() {
  const u16 status = GxGpuThread::Enabled() ? StatusOfConsumerThread() : StatusOfInlineDecoding();
  KelvaneCpRegister(kCpStatus).store(status, std::memory_order_release);
}

// Other registers come back as the last update left them: reading the pointer does not move it.
u16 ReadKelvaneCp(u32 byteOffset) {
  if (byteOffset == kCpStatus) KelvaneCpUpdateStatus();
  return Load(byteOffset);
}

void WriteKelvaneCp(u32 byteOffset, u16 value) {
  switch (byteOffset) {
    // The status is computed, so a value written to it is dropped, but the update below still
    // runs.
    case kCpStatus:
    case kIgnored: break;
    case kCpControl: KelvaneCpRegister(kCpControl).store(value & 0x3F, kRelaxed); break;
    case kClear:
      KelvaneCpRegister(kCpStatus).fetch_and(static_cast<u16>(~(value & 3)), kRelaxed);
      break;
    default: KelvaneCpRegister(byteOffset).store(value, kRelaxed); break;
  }
  KelvaneCpUpdateStatus();
  if (byteOffset != kCpControl) return;
  if ((value & kCpReadEnable) != 0 && (Load(kCpStatus) & kCpBreakpointReached) == 0) {
    GX_HLE_KelvaneResumeFifo();
    // Resuming may have decoded commands, which can change whether the reader stands between
    // packets.
    KelvaneCpUpdateStatus();
  }
  constexpr u16 kArmed = kCpReadEnable | kCpBreakpointEnable | kCpBreakpointInterrupt;
  if ((value & kArmed) == kArmed) TraceArmedBreakpoint(value);
}

bool KelvaneGpuCpReadBlocked() {
  const bool reached = GxGpuThread::Enabled() ? g_kelvaneBreakpointReached.load(kRelaxed)
                                              : (Load(kCpStatus) & kCpBreakpointReached) != 0;
  return reached && ControlHas(kCpBreakpointEnable);
}

bool KelvaneGpuCpInterruptPending() {
  KelvaneCpUpdateStatus();
  return (Load(kCpStatus) & kCpBreakpointReached) != 0 &&
         ControlHas(kCpReadEnable | kCpBreakpointInterrupt);
}

bool MemoryKelvaneCpBreakpointPollReady() {
  // When decoding happens at once, an armed breakpoint is enough for a yes;
  // KelvaneGpuCpInterruptPending gives the exact answer.
  if (!ControlHas(kCpReadEnable | kCpBreakpointEnable | kCpBreakpointInterrupt)) return false;
  return !GxGpuThread::Enabled() || g_kelvaneBreakpointReached.load(kRelaxed);
}

bool KelvaneCpBreakpointOnItsWay() {
  if (!ControlHas(kCpReadEnable | kCpBreakpointEnable | kCpBreakpointInterrupt)) return false;
  return KelvaneGpuCpInterruptPending() || (GxGpuThread::Enabled() && !GxGpuThread::Idle());
}
