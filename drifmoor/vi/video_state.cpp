/*
 * Holds the one VideoState and mirrors it into fixed words of the game's memory. The first call of
 * Video() hooks up AtRetrace and publishes; later calls just return the state. PublishVideoState
 * reads the retrace count under g_viMutex and releases the lock before StoreForGame writes.
 */
#include "drifmoor/vi/video_state.h"

#include "bridge/vi_state.h"
#include "diagnostics/memory_error_log.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/vi/retraces.h"
#include "interrupts/retrace_clock.h"

namespace {

VideoState g_video;

void StoreForGame(u32 retraceCount) {
  constexpr Field<u8> kInitialised{0x80386B38}, kClockRuns{0x80386B44};
  constexpr Field<u16> kDisplayWidth{0x80350864}, kDisplayHeight{0x80350866},
      kFrameBufferWidth{0x80350872}, kFrameBufferHeight{0x8035087C};
  constexpr Field<u32> kFormat{0x80386BA8}, kRetraceCount{0x80386BE4}, kPreRetrace{0x80386BB8},
      kPostRetrace{0x80386BB4};
  kInitialised = 1;
  kClockRuns = 1;
  kFormat = g_video.settings.format;
  kDisplayWidth = static_cast<u16>(g_video.settings.displayWidth);
  kDisplayHeight = static_cast<u16>(g_video.settings.displayHeight);
  kFrameBufferWidth = static_cast<u16>(g_video.settings.frameBufferWidth);
  kFrameBufferHeight = static_cast<u16>(g_video.settings.frameBufferHeight);
  kRetraceCount = retraceCount;
  kPreRetrace = g_video.preRetraceCallback;
  kPostRetrace = g_video.postRetraceCallback;
  for (const Field<u32>& word : kFrameBufferWords) word = g_video.nextFrameBuffer;
}

}  // namespace

VideoState& Video() {
  // The hook doubles as the mark that setup is done. It is set first because AtRetrace itself
  // calls Video().
  if (!g_retraceHook) {
    g_retraceHook = AtRetrace;
    VI_HLE_NextRetraceDue();
    PublishVideoState();
  }
  return g_video;
}

void PublishVideoState() {
  u32 retraceCount;
  {
    const std::lock_guard lock(g_viMutex);
    retraceCount = g_vi.retraceCount;
  }
  // A failed store skips the ones after it and is logged, not passed on to the caller.
  try {
    StoreForGame(retraceCount);
  } catch (const Memory::AccessViolation& violation) {
    LogMemoryError("vi", "WriteGuestStateLocked", violation);
  }
}
