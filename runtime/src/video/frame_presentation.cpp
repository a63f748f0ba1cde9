#include "video/frame_presentation.h"

#include <algorithm>
#include <cstdio>

#include "bridge/guest_pointer.h"
#include "bridge/gx_gpu_thread.h"
#include "bridge/input_latency.h"
#include "config/window_placement.h"
#include "cpu/game_clock.h"
#include "diagnostics/fatal_report.h"
#include "diagnostics/trace_budget.h"
#include "gx/gx_copy.h"
#include "input/keyboard_mouse.h"
#include "input/mouse_look.h"
#include "memory/system_registers.h"
#include "ochre.h"
#include "overlay/settings_overlay.h"
#include "platform/environment.h"
#include "platform/precise_sleep.h"
#include "platform/scoped_flag.h"
#include "video/vi_state.h"

std::atomic<bool> g_ochreFrameActive{false};
std::atomic<bool> g_ochreFrameHadWork{false};

namespace {

constexpr s64 kMillisecond = 1'000'000;

std::atomic<bool> s_presentSequenceActive{false};
bool g_windowPaused = false;  // main thread

// The newest copy, for presentation right after it. The address is written first.
std::atomic<u32> g_kelvaneEarlyPresentFb{0};
std::atomic<bool> g_kelvaneEarlyPresentPending{false};

bool KelvanePresentOnCopyEnabled() {
  static const bool enabled = platform::IsSwitchedOn("OXBARROW_KELVANE_PRESENT_ON_COPY");
  return enabled;
}

bool OpenFrame() {
  if (!ochre_begin_frame()) return false;
  g_ochreFrameActive = true;
  return true;
}

// Makes the newest copy into this buffer the picture of the open frame.
bool SelectFrameBuffer(u32 frameBuffer) {
  if (!g_ochreFrameActive || !GXSelectTrackedDisplayCopy(GuestToHostPtr(frameBuffer, 1)))
    return false;
  const std::lock_guard lock(g_viMutex);
  g_vi.selectedXfb = frameBuffer;
  g_vi.selectedXfbGeneration = g_vi.xfbReady.Generation(frameBuffer);
  return true;
}

void ShowSelected() {
  settings_overlay::Draw();
  KelvaneInputLatency::NoteHandoff();
  VI_HLE_PresentFrame();
}

void ForgetPresentedCopy() {
  const std::lock_guard lock(g_viMutex);
  g_vi.xfbReady.Presented(g_vi.selectedXfb, g_vi.selectedXfbGeneration);
}

// While the window can't be seen, this waits and no time passes for the game.
void ServiceWindow() {
  ProcessOchreEvents(ochre_update());
  if (!g_windowPaused) return;
  const GamePause pause;
  while (g_windowPaused) ProcessOchreEvents(ochre_update());
}

void StartNextFrame() {
  settings_overlay::AdvancePresentedFrame();
  g_ochreFrameActive = false;
  g_ochreFrameHadWork = false;
  ForgetPresentedCopy();
  ServiceWindow();
  OpenFrame();
}

void NotePlacement(const OchreEvent& event) {
  if (ochre_get_display_mode() != OCHRE_DISPLAY_WINDOWED) return;
  if (event.type == OCHRE_WINDOW_MOVED) {
    WindowPlacementPersistence::NoteMoved(event.windowPos.x, event.windowPos.y);
  } else {
    WindowPlacementPersistence::NoteResized(event.windowSize.width, event.windowSize.height);
  }
}

}  // namespace

void PrepareFrameAtRetrace() {
  const GxGpuThread::Lock lock;
  ServiceWindow();
  if (!g_ochreFrameActive) OpenFrame();
}

void PresentAtRetrace(u32 frameBuffer, bool blank, bool ready) {
  const GxGpuThread::Lock lock;
  if (frameBuffer != 0 && ready && !blank && SelectFrameBuffer(frameBuffer)) {
    static TraceBudget trace(24);
    if (trace.Take()) {
      const std::lock_guard viLock(g_viMutex);
      std::fprintf(stderr, "[gx] [kelvane-vi-xfb-selected] framebuffer=0x%x retrace=%u\n",
                   frameBuffer, g_vi.retraceCount);
    }
    ShowSelected();
  } else if (!blank && g_ochreFrameHadWork) {
    ServiceWindow();
  }
}

void PresentNotedCopy() {
  if (!g_kelvaneEarlyPresentPending.load(std::memory_order_acquire) || s_presentSequenceActive)
    return;
  g_kelvaneEarlyPresentPending = false;
  const u32 frameBuffer = g_kelvaneEarlyPresentFb;
  if (frameBuffer == 0 || !KelvaneVideoShowsPicture()) return;
  const GxGpuThread::Lock lock;
  {
    const std::lock_guard viLock(g_viMutex);
    if (g_vi.xfbReady.Generation(frameBuffer) == 0) return;
  }
  if (SelectFrameBuffer(frameBuffer)) ShowSelected();
}

bool PresentSequenceActive() { return s_presentSequenceActive; }

void VI_HLE_SetXfbReady(u32 frameBuffer) {
  const std::lock_guard lock(g_viMutex);
  if (frameBuffer != 0) g_vi.xfbReady.Announce(frameBuffer, ++g_vi.readyGeneration);
}

void VI_HLE_NoteKelvaneXfbCopied(u32 frameBuffer) {
  if (!KelvanePresentOnCopyEnabled()) return;
  g_kelvaneEarlyPresentFb = frameBuffer;
  g_kelvaneEarlyPresentPending.store(true, std::memory_order_release);
}

void VI_HLE_PresentFrame() {
  if (s_presentSequenceActive.exchange(true)) return;
  const ScopedFlag presenting(s_presentSequenceActive);
  ochre_set_present_schedule(0, 0);  // the retrace clock gives the pace
  const GxGpuThread::Lock lock;
  ochre_end_frame();
  StartNextFrame();
}

void EnsureOchreFrameActive() {
  if (g_ochreFrameActive) return;
  ochre_stream_sync();
  BeginNextOchreFrameWithRetry(100);
}

void BeginNextOchreFrameWithRetry(u32 timeoutMilliseconds) {
  const s64 deadline = platform::SteadyNanos() + timeoutMilliseconds * kMillisecond;
  u32 attempts = 0;
  for (s64 now = 0; now < deadline; now = platform::SteadyNanos()) {
    // The consumer has no business with the window.
    if (!GxGpuThread::OnGpuThread()) ServiceWindow();
    if (OpenFrame()) return;
    ++attempts;
    platform::SleepUntil(platform::SteadyNanos() + kMillisecond);
  }
  static std::atomic<u32> s_beginExpiredLogCount{0};
  const u32 expired = s_beginExpiredLogCount++;
  if (expired < 256 || (expired & 0xFF) == 0) {
    std::fprintf(
        stderr,
        "[gx] BeginOchreFrame retry EXPIRED after %u attempts; frame remains inactive (n=%u)\n",
        attempts, expired + 1);
  }
}

void ProcessOchreEvents(const OchreEvent* events) {
  if (events == nullptr) return;
  KelvaneMouseLook::ServiceHost();
  for (const OchreEvent* event = events; event->type != OCHRE_NONE; ++event) {
    switch (event->type) {
      case OCHRE_EXIT: ExitForOchreWindowClose();
      case OCHRE_SDL_EVENT: KelvaneKeyboardMouseHandleEvent(event->sdl); break;
      case OCHRE_WINDOW_MOVED:
      case OCHRE_WINDOW_RESIZED: NotePlacement(*event); break;
      case OCHRE_PAUSED:
      case OCHRE_UNPAUSED: g_windowPaused = event->type == OCHRE_PAUSED; break;
      default: break;
    }
  }
  WindowPlacementPersistence::Flush(false);
  settings_overlay::HandleEvents(events);
}

void ExitForOchreWindowClose() {
  settings_overlay::ReleaseControllers();
  WindowPlacementPersistence::Flush(true);
  // Not through exit: its destructors would run under threads that still draw and play.
  RuntimeCrash::EndProcessNow(0);
}
