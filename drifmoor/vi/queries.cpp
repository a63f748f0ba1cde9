// What the game asks about the picture that is being shown.
#include <algorithm>

#include "bridge/vi_state.h"
#include "cpu/game_clock.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/os/passing_time.h"
#include "drifmoor/vi/functions.h"
#include "drifmoor/vi/video_state.h"
#include "interrupts/retrace_clock.h"
#include "os/guest_handlers.h"
#include "os_hooks.h"

namespace {

// A game may ask again and again until the answer changes, so due retraces happen here. On
// registers of their own: callbacks use them as they like.
void Answer(CpuContext* context, u32 (*ask)()) {
  const GuestCall call(context);
  Video();
  {
    GuestInterruptCallbackContext interrupted;
    VI_HLE_PollRetrace(interrupted.Context());
  }
  RunWokenThreads();
  call.Return(ask());
}

u32 CurrentLine() {
  const u32 lines = Video().settings.frameBufferHeight;
  const std::lock_guard lock(g_viMutex);
  const s64 micros = std::max<s64>(GameNanos() - g_vi.lastRetrace, 0) / 1000;
  if (lines == 0) return 0;
  return static_cast<u32>(std::min<s64>(micros * lines / g_vi.retracePeriodUs, lines - 1));
}

}  // namespace

void VIGetNextFrameBuffer_HLE_801bab24(CpuContext* context) {
  Answer(context, [] { return Video().nextFrameBuffer; });
}

void VIGetRetraceCount_HLE_801baba4(CpuContext* context) {
  Answer(context, [] {
    const std::lock_guard lock(g_viMutex);
    return g_vi.retraceCount;
  });
}

void VIGetNextField_HLE_801babac(CpuContext* context) {
  Answer(context, [] { return Video().field; });
}

void VIGetCurrentLine_HLE_801bac48(CpuContext* context) { Answer(context, CurrentLine); }

void VIGetDTVStatus_HLE_801bad38(CpuContext* context) { GuestCall(context).Return(0); }
