#include "drifmoor/vi/retraces.h"

#include <utility>

#include "bridge/vi_state.h"
#include "drifmoor/guest_call.h"
#include "drifmoor/guest_field.h"
#include "drifmoor/os/sleep.h"
#include "drifmoor/vi/functions.h"
#include "drifmoor/vi/video_state.h"
#include "guest_dispatch.h"
#include "interrupts/retrace_clock.h"

namespace {

constexpr GuestList kWaitingThreads{0x80386BC0};

u32 RetraceCount() {
  const std::lock_guard lock(g_viMutex);
  return g_vi.retraceCount;
}

void ApplySettings(VideoState& video) {
  if (!video.flushRequested) return;
  video.flushRequested = false;
  video.settings = video.pending;
  const std::lock_guard lock(g_viMutex);
  g_vi.retracePeriodUs = video.settings.PeriodMicros();
}

void CallBack(CpuContext* context, u32 callback) {
  if (callback == 0) return;
  context->gpr[3] = RetraceCount();
  InvokeIndirectCpu(callback, context);
}

// Answers with the callback before.
void ExchangeCallback(CpuContext* context, u32& callback) {
  const GuestCall call(context);
  call.Return(std::exchange(callback, call.Argument(0)));
  PublishVideoState();
}

}  // namespace

void AtRetrace(CpuContext* context) {
  // What follows the pictures' frame buffers in the game: until it exists there is nothing to do.
  constexpr Field<u32> kPictureManager{0x80386F60};
  VideoState& video = Video();
  ApplySettings(video);
  video.field ^= 1;
  PublishVideoState();
  if (context) {
    CallBack(context, video.preRetraceCallback);
    if (kPictureManager != 0) CallBack(context, video.postRetraceCallback);
  }
  WakeupThreadQueue(kWaitingThreads, false);
}

void VISetPreRetraceCallback_HLE_801b90f4(CpuContext* context) {
  ExchangeCallback(context, Video().preRetraceCallback);
}

void VISetPostRetraceCallback_HLE_801b9138(CpuContext* context) {
  ExchangeCallback(context, Video().postRetraceCallback);
}

void VIWaitForRetrace_HLE_801b99ec(CpuContext* context) {
  const GuestCall call(context);
  Video();
  const u32 before = RetraceCount();
  // Inside of a retrace there is no other to wait for.
  while (RetraceCount() == before && !VI_HLE_IsAdvancingRetrace()) {
    SleepOnQueue(kWaitingThreads);
    if (RetraceCount() != before) break;
    // There are no threads yet, or they can't be switched now.
    VI_HLE_WaitForNextRetracePoll();
    GuestInterruptCallbackContext interrupted;
    VI_HLE_PollRetrace(interrupted.Context());
  }
  call.Return(0);
}
