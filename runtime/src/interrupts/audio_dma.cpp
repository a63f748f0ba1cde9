/*
 * Emulates the audio DMA as a budget of time. A tick scales the elapsed host time by the audio
 * clock and adds it to pendingMicros; TakeBlock then pays for one block at a time, Play hands it
 * to the sound output, and the end of a buffer loads the next one and interrupts the game. The
 * register functions change the same g_dma state. Its mutex is held for short steps only and never
 * across a guest handler, because handlers write these registers and the mutex can't be locked
 * twice by one thread.
 */
#include "interrupts/audio_dma.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>
#include <optional>
#include <utility>

#include "audio/audio_backend.h"
#include "audio/audio_clock.h"
#include "audio/ax_dsp_hle.h"
#include "audio/dsp_registers.h"
#include "cpu/game_clock.h"
#include "cpu_context_scope.h"
#include "guest_memory.h"
#include "interrupts/interrupts.h"
#include "os/guest_handlers.h"
#include "platform/precise_sleep.h"
#include "platform/scoped_flag.h"

namespace {

constexpr u32 kControlRegister = 0xCC005036;
constexpr u16 kEnable = 0x8000;
constexpr u32 kBlockBytes = 32;
constexpr u64 kBlockMicros = 250;
// Bounds one tick to 128 ms of sound. Time beyond that stays in pendingMicros for the next tick.
constexpr int kMostBlocksPerTick = 512;
// What the output usually has queued. After a longer pause it has run dry, and what it would have
// played meanwhile is over: made up for, it would leave everything later by as much.
constexpr s64 kLongestPollMicros = kSoundDelayMilliseconds * 1000;
constexpr u32 kRate = 32000;

struct DmaState {
  u16 startLow = 0, startHigh = 0;
  u16 control = 0;  // enable bit, and the buffer's length in blocks
  u16 unused34 = 0, unused38 = 0;
  u32 current = 0;
  u32 blocksLeft = 0;
  u64 pendingMicros = 0;  // not played yet

  bool Enabled() const { return (control & kEnable) != 0; }
  // Copies the registers, so that the game can already write the next buffer's address while this
  // one plays.
  void TakeBuffer() {
    current = u32{startHigh} << 16 | startLow;
    blocksLeft = control & 0x7FFF;
  }
};

std::mutex g_dmaMutex;
DmaState g_dma;      // under g_dmaMutex
AudioClock g_clock;  // main thread

constinit thread_local bool t_tickActive = false;

struct Block {
  u32 address;
  bool endsBuffer;
};

// The block to play now, if its time has come.
std::optional<Block> TakeBlock() {
  const std::lock_guard lock(g_dmaMutex);
  if (!g_dma.Enabled() || g_dma.pendingMicros < kBlockMicros) return std::nullopt;
  // What is left over counts for later: 600 pending microseconds pay for two blocks and leave 100.
  g_dma.pendingMicros -= kBlockMicros;
  // Turns the physical address from the registers into the cached address by which guest memory is
  // read.
  Block block{g_dma.current | 0x80000000, false};
  // With a length of 0 the address doesn't advance: one block plays from the start of the buffer,
  // and each one ends it. With a length of 2 the first call leaves 1, and the second reaches 0 and
  // loads the registers again.
  if (g_dma.blocksLeft != 0) {
    --g_dma.blocksLeft;
    g_dma.current += kBlockBytes;
  }
  block.endsBuffer = g_dma.blocksLeft == 0;
  if (block.endsBuffer) g_dma.TakeBuffer();
  return block;
}

// Without a sound output the block passes in silence.
void Play(const u8* samples, u32 address) {
  AudioBackend& backend = AudioBackend::Instance();
  if (!backend.Init(kRate, 2) || !backend.PushWiiAiSamplesBE16(samples, kBlockBytes)) return;
  static std::atomic<bool> reported{false};
  if (reported.exchange(true)) return;
  std::fprintf(stderr,
               "[audio] [kelvane-dsp-audio-dma] first PCM block guest=0x%x bytes=32 rate=32000 "
               "channels=2\n",
               address);
}

void StopAtInvalidSource(u32 address) {
  static std::atomic<bool> reported{false};
  if (!reported.exchange(true)) {
    std::fprintf(stderr, "[audio] [kelvane-dsp-audio-dma] invalid source guest=0x%x\n", address);
  }
  // Goes through the register path, so the enable bit, the pending time and the remaining blocks
  // are cleared together. The log line comes once, the stop each time.
  Audio_HLE_KelvaneDspDmaWrite(kControlRegister, 0);
}

void DispatchSoundInterrupts() {
  OS_HLE_DispatchPendingKelvaneAidInterrupt();
  OS_HLE_DispatchPendingKelvaneDspInterrupt();
}

void PlayDueBlocks() {
  for (int i = 0; i < kMostBlocksPerTick; ++i) {
    const std::optional<Block> block = TakeBlock();
    if (!block) return;
    // The mix worker may still be writing these bytes, so this has to come before they are read.
    AxDspHle::JoinMixWorkerIfWriting(block->address, kBlockBytes);
    if (!Memory::Contains(block->address, kBlockBytes)) return StopAtInvalidSource(block->address);
    Play(Memory::GetPointer(block->address, kBlockBytes), block->address);
    if (!block->endsBuffer) continue;
    // The handler below may go on to the next mix, so the worker has to be done first.
    AxDspHle::JoinMixWorker();
    // Raised before the dispatch, which looks at the control register. If the handler may not run
    // now, the next tick dispatches again before it plays anything.
    MemoryKelvaneDspRaiseAIDInterrupt();
    DispatchSoundInterrupts();
  }
}

// Since this thread's last call.
u32 ConsumeAudioPollDeltaMicros() {
  static thread_local s64 lastPoll = GameNanos();
  static thread_local s64 pauses = SteadyNanosAt(0);
  const s64 now = GameNanos();
  const s64 micros = (now - lastPoll) / 1000;
  lastPoll = now;
  const s64 pausesNow = SteadyNanosAt(0);
  // A moved origin of the game clock means that it stood still for a while. The exchange stores
  // the new origin, so the output is resumed once for each such move.
  if (std::exchange(pauses, pausesNow) != pausesNow) AudioBackend::Instance().Resume();
  // Clamped while still 64 bits wide: a negative difference becomes 0 and doesn't wrap to a huge
  // u32.
  return static_cast<u32>(std::clamp<s64>(micros, 0, kLongestPollMicros));
}

void WriteControl(u16 value) {
  bool enabled = false;
  DmaState state;
  {
    const std::lock_guard lock(g_dmaMutex);
    const bool before = g_dma.Enabled();
    g_dma.control = value;
    // Only a change of the enable bit starts or stops playback. A new length written while the DMA
    // runs takes effect when the next buffer is loaded.
    if (before != g_dma.Enabled()) {
      enabled = g_dma.Enabled();
      g_dma.pendingMicros = 0;
      g_dma.blocksLeft = 0;
      if (enabled) g_dma.TakeBuffer();
    }
    // A copy, so that the log line and the interrupt need no lock.
    state = g_dma;
  }
  if (!enabled) return;
  std::fprintf(stderr, "[audio] [kelvane-dsp-audio-dma] enabled start=0x%x blocks=%u\n",
               state.current, state.blocksLeft);
  // The registers have just been copied, so the game may fill in the next buffer right away, as at
  // the end of a buffer.
  MemoryKelvaneDspRaiseAIDInterrupt();
}

}  // namespace

void Audio_HLE_KelvaneDspDmaTick(CpuContext* context, u32 elapsedMicros) {
  g_clock.Follow(platform::SteadyNanos(), [] { return AudioBackend::Instance().QueuedSeconds(); });
  const u64 micros = g_clock.Scale(elapsedMicros);
  // Called ahead of the enable check, so the hook also gets the time that passes while the DMA is
  // off.
  if (g_audioTickHook) g_audioTickHook(context, micros);
  {
    const std::lock_guard lock(g_dmaMutex);
    // Time while the DMA is off is dropped; otherwise enabling it would play a burst of blocks at
    // once.
    g_dma.pendingMicros = g_dma.Enabled() ? g_dma.pendingMicros + micros : 0;
    if (!g_dma.Enabled()) return;
  }
  // A handler that was called below polled again: the outer call plays the time.
  if (t_tickActive) return;
  const ScopedFlag ticking(t_tickActive);
  const CpuContextScope scope(context ? context : GetPersistentCpuContext());
  DispatchSoundInterrupts();
  PlayDueBlocks();
}

void Audio_HLE_Poll(CpuContext* context) {
  Audio_HLE_KelvaneDspDmaTick(context, ConsumeAudioPollDeltaMicros());
}

void Audio_HLE_PollDeferred() {
  if (!OS_HLE_InterruptsEnabled()) return;
  GuestInterruptCallbackContext callback;
  const DeferredGuestCallbacks deferred;
  Audio_HLE_Poll(callback.Context());
}

u16 Audio_HLE_KelvaneDspDmaRead(u32 address) {
  const std::lock_guard lock(g_dmaMutex);
  switch (address) {
    case 0xCC005030: return g_dma.startHigh;
    case 0xCC005032: return g_dma.startLow;
    case 0xCC005034: return g_dma.unused34;
    case kControlRegister: return g_dma.control;
    case 0xCC005038: return g_dma.unused38;
    // Reads one less than the count: 3 right after a buffer of 4 blocks was loaded.
    case 0xCC00503A: return static_cast<u16>(g_dma.blocksLeft != 0 ? g_dma.blocksLeft - 1 : 0);
    default: return 0;
  }
}

void Audio_HLE_KelvaneDspDmaWrite(u32 address, u16 value) {
  if (address == kControlRegister) return WriteControl(value);
  const std::lock_guard lock(g_dmaMutex);
  switch (address) {
    // The masks keep the address within 29 bits and on a 32-byte boundary, the size of a block.
    case 0xCC005030: g_dma.startHigh = value & 0x1FFF; break;
    case 0xCC005032: g_dma.startLow = value & 0xFFE0; break;
    case 0xCC005034: g_dma.unused34 = value; break;
    case 0xCC005038: g_dma.unused38 = value; break;
    default: break;
  }
}

void Audio_HLE_KelvaneDspDmaReset() {
  const std::lock_guard lock(g_dmaMutex);
  g_dma = {};
}
