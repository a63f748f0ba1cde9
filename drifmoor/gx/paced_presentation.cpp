/*
 * Plans a retrace for each finished frame, tells the renderer, and presents with WaitForRetrace as
 * the way to wait.
 */
#include "drifmoor/gx/paced_presentation.h"

#include <algorithm>

#include "bridge/vi_state.h"
#include "cpu/game_clock.h"
#include "interrupts/alarms.h"
#include "interrupts/audio_dma.h"
#include "interrupts/retrace_clock.h"
#include "ochre.h"
#include "platform/precise_sleep.h"
#include "video/frame_presentation.h"

namespace {

constexpr s64 kMillisecond = 1'000'000;

void WaitForRetrace() {
  constexpr s32 kMostAlarms = 8;
  const s64 due = VI_HLE_NextRetraceDue();
  // Stops 1.5 ms early, leaving room for a 1 ms sleep and the alarms after it.
  while (GameNanos() < due - 3 * kMillisecond / 2) {
    platform::SleepUntil(platform::SteadyNanos() + kMillisecond);
    OS_HLE_ProcessAlarmsDeferred(kMostAlarms);
    Audio_HLE_PollDeferred();
  }
  platform::SleepThenSpinUntil(SteadyNanosAt(due), kMillisecond / 2);
  VI_HLE_ProcessRetracesDeferred(1);
}

}  // namespace

void PresentPaced() {
  // With 100 ms here, the next retrace still at 100 ms and a 16 ms period, the new frame is
  // planned for 116 ms.
  static s64 s_lastDue = 0;
  const s64 nextRetrace = VI_HLE_NextRetraceDue();
  s64 period;
  {
    const std::lock_guard lock(g_viMutex);
    period = g_vi.retracePeriodUs * 1000;
  }
  // A second frame is meant for the retrace after.
  s_lastDue = s_lastDue < nextRetrace ? nextRetrace : nextRetrace + period;
  ochre_set_present_schedule(static_cast<u64>(SteadyNanosAt(s_lastDue)), static_cast<u64>(period));
  VI_HLE_PresentFrame(WaitForRetrace);
}
