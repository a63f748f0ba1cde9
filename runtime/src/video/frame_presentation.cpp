/*
 * Ends the renderer's open frame with a picture that the game has copied, then opens the next.
 * PresentAtRetrace and PresentNotedCopy choose a buffer with SelectFrameBuffer and reach
 * VI_HLE_PresentFrame through ShowSelected. The chosen buffer and its generation wait in g_vi,
 * under g_viMutex, until StartNextFrame marks them as presented. ServiceWindow takes in window
 * events between frames, and a request to close ends the process from there.
 */
#include "video/frame_presentation.h"

#include <algorithm>
#include <cstdio>

#include "bridge/gx_gpu_thread.h"
#include "bridge/input_latency.h"
#include "bridge/renderer_frame.h"
#include "bridge/vi_state.h"
#include "config/setting_writer.h"
#include "config/window_placement.h"
#include "cpu/game_clock.h"
#include "diagnostics/fatal_report.h"
#include "diagnostics/stack_profiler.h"
#include "diagnostics/trace_budget.h"
#include "gx/gx_copy.h"
#include "input/keyboard_mouse.h"
#include "input/mouse_look.h"
#include "memory/guest_pointer.h"
#include "memory/system_registers.h"
#include "ochre.h"
#include "overlay/settings_overlay.h"
#include "platform/scoped_flag.h"

namespace {

std::atomic<bool> s_presentSequenceActive{false};
std::atomic<bool> s_ending{false};
// Main thread, as the next: when the game finished its last frame.
u32 g_lastFrameRetrace = 0;
bool g_windowPaused = false;

// Makes the newest copy into this buffer the picture of the open frame.
bool SelectFrameBuffer(u32 frameBuffer) {
  // The copy is selected only while a frame is open. On false, g_vi keeps its earlier choice.
  if (!g_ochreFrameActive || !GXSelectTrackedDisplayCopy(GuestToHostPtr(frameBuffer, 1)))
    return false;
  const std::lock_guard lock(g_viMutex);
  g_vi.selectedXfb = frameBuffer;
  // Kept with the address so that ForgetPresentedCopy names this very copy, not just the buffer,
  // which the game may fill again.
  g_vi.selectedXfbGeneration = g_vi.xfbReady.Generation(frameBuffer);
  return true;
}

// The overlay must be drawn first, while the frame is still open; VI_HLE_PresentFrame ends it.
void ShowSelected() {
  settings_overlay::Draw();
  KelvaneInputLatency::NoteHandoff();
  VI_HLE_PresentFrame();
}

u32 RetraceCount() {
  const std::lock_guard lock(g_viMutex);
  return g_vi.retraceCount;
}

void ForgetPresentedCopy() {
  const std::lock_guard lock(g_viMutex);
  g_vi.xfbReady.Presented(g_vi.selectedXfb, g_vi.selectedXfbGeneration);
}

// The old frame is marked closed before ServiceWindow, which may stay in its pause loop for long.
// The new one opens only after that.
void StartNextFrame() {
  settings_overlay::AdvancePresentedFrame();
  g_ochreFrameActive = false;
  g_ochreFrameHadWork = false;
  ForgetPresentedCopy();
  ServiceWindow();
  OpenOchreFrame();
}

void NotePlacement(const OchreEvent& event) {
  // Only a window's own place is remembered; positions and sizes from other display modes would
  // overwrite it.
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
  if (!g_ochreFrameActive) OpenOchreFrame();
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
  // Leaves before TakeNotedCopy, so that a copy isn't taken and then dropped while another
  // presentation runs.
  if (s_presentSequenceActive) return;
  const u32 frameBuffer = TakeNotedCopy();
  if (frameBuffer == 0 || !KelvaneVideoShowsPicture()) return;
  const GxGpuThread::Lock lock;
  {
    // The inner block releases the mutex before SelectFrameBuffer, which locks it again.
    const std::lock_guard viLock(g_viMutex);
    if (g_vi.xfbReady.Generation(frameBuffer) == 0) return;
  }
  if (SelectFrameBuffer(frameBuffer)) ShowSelected();
}

bool PresentSequenceActive() { return s_presentSequenceActive; }

void VI_HLE_PresentFrame(void (*waitForRetrace)()) {
  // The exchange tests and sets in one step. A nested call leaves before the ScopedFlag exists, so
  // it can't clear the flag of the outer call.
  if (s_presentSequenceActive.exchange(true)) return;
  const ScopedFlag presenting(s_presentSequenceActive);
  const GxGpuThread::Lock lock;
  // Before the frame ends: the time for which its drawing holds the game up counts for the next.
  const u32 passed = RetraceCount() - g_lastFrameRetrace;
  // The unsigned difference stays right when the counter wraps: from 0xFFFFFFFF to 1 is 2.
  g_lastFrameRetrace += passed;
  // 0 or 1 retraces since the last frame count as keeping up, 2 or more as late.
  ochre_report_producer_paced(passed < 2);
  ochre_end_frame();
  if (waitForRetrace != nullptr && passed == 0) {
    waitForRetrace();
    // Read again because the wait moved the counter. If a frame at 100 waits until 101 and the
    // next ends at 102, 1 has passed; with the old 100 it would be 2 and count as late.
    g_lastFrameRetrace = RetraceCount();
  }
  StartNextFrame();
}

void ServiceWindow() {
  ProcessOchreEvents(ochre_update());
  if (!g_windowPaused) return;
  // Holds the game until an event clears the flag, so events must still be processed in the loop.
  // A request to close also works here.
  const GamePause pause;
  while (g_windowPaused) ProcessOchreEvents(ochre_update());
}

void ProcessOchreEvents(const OchreEvent* events) {
  if (events == nullptr) return;
  KelvaneMouseLook::ServiceHost();
  for (const OchreEvent* event = events; event->type != OCHRE_NONE; ++event) {
    switch (event->type) {
      // Needs no break, since the call never returns.
      case OCHRE_EXIT: ExitForOchreWindowClose();
      case OCHRE_SDL_EVENT: KelvaneKeyboardMouseHandleEvent(event->sdl); break;
      case OCHRE_WINDOW_MOVED:
      case OCHRE_WINDOW_RESIZED: NotePlacement(*event); break;
      case OCHRE_PAUSED:
      // The last event of a list decides: a pause that is lifted in the same list never starts the
      // loop in ServiceWindow.
      case OCHRE_UNPAUSED: g_windowPaused = event->type == OCHRE_PAUSED; break;
      default: break;
    }
  }
  WindowPlacementPersistence::Flush(false);
  settings_overlay::HandleEvents(events);
}

bool GameIsEnding() { return s_ending; }

void ExitForOchreWindowClose() {
  // Set before the slow steps, so that other threads can see the end coming while files are still
  // being written.
  s_ending = true;
  std::fputs("[runtime] asked to close: the game ends\n", stderr);
  settings_overlay::ReleaseControllers();
  WindowPlacementPersistence::Flush(true);
  RuntimeConfigFile::FinishWritingSettings();
  StackProfiler::Finish();
  // Not through exit: its destructors would run under threads that still draw and play.
  RuntimeCrash::EndProcessNow(0);
}
