/*
 * Plays the game's sound buffer over and over at the pace of passing time and calls the game after
 * each round. AIInitDMA names the buffer and AIStartDMA installs PassTime as the tick hook. Each
 * tick turns elapsed time into bytes owed, hands over a buffer for each full length owed and runs
 * the game's callback, which may name the next one. Pace and position are in g_interface; the
 * callback's address and the library's flags are in the game's memory.
 */
#include "drifmoor/audio/audio_interface.h"

#include <cstdio>
#include <utility>

#include "audio/audio_backend.h"
#include "drifmoor/audio/functions.h"
#include "drifmoor/audio/sound_words.h"
#include "drifmoor/audio/start.h"
#include "drifmoor/audio/task_mails.h"
#include "guest_dispatch.h"
#include "interrupts/audio_dma.h"
#include "os/guest_handlers.h"
#include "platform/scoped_flag.h"

namespace {

constexpr u32 kFrameBytes = 4;  // both channels, 16 bits each

struct Buffer {
  u32 start = 0, length = 0;
};

struct Interface {
  Buffer next;  // as the game wants it
  u32 bytesLeft = 0;
  u32 rate = 32000;
  bool started = false;
  // Time that has passed and was not played yet, in bytes of sound times a million.
  u64 due = 0;
  bool ticking = false;
  bool reportedCallback = false, reportedBuffer = false;
};
Interface g_interface;

void ReportOnce(bool& reported, const char* text) {
  if (!std::exchange(reported, true)) std::fprintf(stderr, "[audio] Audio: %s\n", text);
}

// False: there is no such memory. Without a sound output the buffer passes in silence.
bool Play(const Buffer& buffer) {
  // Checked before the output is opened, so that a bad address is noticed even where there is no
  // sound.
  if (!Memory::Contains(buffer.start, buffer.length)) return false;
  AudioBackend& output = AudioBackend::Instance();
  if (output.Init(g_interface.rate, 2)) {
    output.PushWiiAiSamplesBE16(Memory::GetPointer(buffer.start, buffer.length), buffer.length);
  }
  return true;
}

// The flag in the game's memory is set for just the length of the callback, and the callbacks of
// finished command lists follow it. Without a callback neither happens, and those lists stay due.
void TellGame(CpuContext* context) {
  const u32 callback = kBufferCallback;
  if (callback == 0 || !ResolveCpuTargetInfo(callback)) {
    return ReportOnce(g_interface.reportedCallback, "AI DMA callback not registered; skipping");
  }
  kInsideCallback = 1;
  InvokeIndirectCpu(callback, context);
  kInsideCallback = 0;
  TaskMails::ServiceDeferredCallbacks(context);
}

void PassTime(CpuContext* context, u64 elapsedMicros) {
  constexpr int kMostBuffers = 4;
  constexpr u64 kMicrosPerSecond = 1'000'000;
  Interface& ai = g_interface;
  // Time that passes while stopped, or without a buffer, is dropped and not made up for later.
  if (!ai.started || ai.next.length == 0) return;
  // At 32000 Hz a millisecond adds 1000 * 32000 * 4 = 128000000, which is 128 bytes.
  ai.due += elapsedMicros * ai.rate * kFrameBytes;
  if (ai.ticking) return;  // the callback has come here again: the outer call plays the time
  const ScopedFlag ticking(ai.ticking);
  const CpuContextScope scope(context ? context : GetPersistentCpuContext());
  const DeferredGuestCallbacks deferred;
  // After a long pause at most four buffers go out in one tick. The rest stays in due for the next
  // ones.
  for (int i = 0; i < kMostBuffers && ai.started; ++i) {
    // Read anew in each turn, since the callback may have named another buffer or stopped the
    // interface.
    const Buffer buffer = ai.next;
    if (buffer.length == 0 || ai.due < buffer.length * kMicrosPerSecond) break;
    // Taken off before the callback runs, so that time added by a nested call is kept.
    ai.due -= buffer.length * kMicrosPerSecond;
    ai.bytesLeft = 0;
    if (!Play(buffer)) {
      ReportOnce(ai.reportedBuffer, "failed to read DMA buffer; disabling audio DMA");
      ai.started = false;
      return;
    }
    TellGame(g_currentCpuContext);
  }
  // What is still owed counts as the played part of the current buffer. If that is a whole buffer
  // or more, nothing is left of it.
  const u64 played = ai.due / kMicrosPerSecond;
  ai.bytesLeft = played < ai.next.length ? ai.next.length - static_cast<u32>(played) : 0;
}

}  // namespace

u32 InterfaceSampleRate() { return g_interface.rate; }

// The buffer's length and the rate stay as they are; only the start, the position and the time
// owed are cleared.
void StopInterface() {
  g_interface.started = false;
  g_interface.next.start = 0;
  g_interface.bytesLeft = 0;
  g_interface.due = 0;
}

void AIInit_801240b0(u32 stack) {
  g_interface.rate = 32000;
  // A second call leaves the game's callback in place, but still resets the rate and opens the
  // output.
  if (kInterfaceInitialised != 1) {
    g_interface.reportedCallback = g_interface.reportedBuffer = false;
    kBufferCallback = 0;
    kInsideCallback = 0;
    kCallbackStack = stack;
    kInterfaceInitialised = 1;
  }
  if (OpenSoundOutput("AIInit", g_interface.rate)) {
    std::fputs("[audio] AIInit_801240b0 called: Audio subsystem initialized (HLE)\n", stderr);
  }
}

u32 AICheckInit_80124094() { return kInterfaceInitialised; }

void AIInitDMA_80123fcc(u32 start, u32 length) {
  // Rounds down to 32 bytes and keeps the length below 1 MiB: 0x1234 becomes 0x1220.
  g_interface.next = {start, length & 0xFFFE0};
  g_interface.bytesLeft = g_interface.next.length;
}

u32 AIRegisterDMACallback_80123f88(u32 callback) {
  const u32 before = kBufferCallback;
  kBufferCallback = callback;
  // A new callback that can't be found deserves its own message.
  g_interface.reportedCallback = false;
  return before;
}

void AIStartDMA_80124048() {
  g_audioTickHook = PassTime;
  g_interface.rate = 32000;
  g_interface.started = true;
  g_interface.bytesLeft = g_interface.next.length;
  OpenSoundOutput("AIStartDMA", g_interface.rate);
}

u32 AIGetDMABytesLeft_8012405c() { return g_interface.bytesLeft; }
// Drops the upper address bits: 0x80400020 gives 0x00400020.
u32 AIGetDMAStartAddr_8012406c() { return g_interface.next.start & 0x1FFFFFE0; }
u32 AIGetDMALength_80124084() { return g_interface.next.length; }
u32 AIGetDSPSampleRate_8012409c() { return g_interface.rate == 48000; }
