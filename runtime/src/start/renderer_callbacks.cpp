/*
 * Receives the renderer's calls: log messages go to standard error, and waits for a frame are used
 * to run guest timing. A fatal message leaves its text for the abort handler, unless the window
 * system has ended; then the settings are written and the process ends.
 */
#include "start/renderer_callbacks.h"

#include <iostream>
#include <string_view>

#include "config/setting_writer.h"
#include "diagnostics/fatal_report.h"
#include "interrupts/alarms.h"
#include "interrupts/audio_dma.h"
#include "interrupts/retrace_clock.h"
#include "ochre.h"
#include "platform/window_system.h"

namespace {

// False until a thread calls MarkGuestCpuThread, so other threads skip the guest's timing work.
constinit thread_local bool t_guestCpuThread = false;

}  // namespace

void RuntimeOchreLogCallback(u32 level, const char* module, const char* message, u32 length) {
  const std::string_view text = message ? std::string_view(message, length) : "";
  std::cerr << "[ochre] [" << level << "] [" << (module ? module : "") << "] " << text << std::endl;
  if (level != OCHRE_LOG_FATAL) return;
  if (platform::WindowSystemEnded()) {  // the player has logged out, or so; nothing is broken
    RuntimeConfigFile::FinishWritingSettings();
    RuntimeCrash::EndProcessNow(1);
  }
  NoteReasonOfAbort("Ochre reported a fatal renderer error", text);  // and then it aborts
}

void MarkGuestCpuThread() { t_guestCpuThread = true; }

void ServiceGuestTimingDuringOchreFrameWait() {
  if (!t_guestCpuThread) return;
  // Bounds retraces and alarms separately, so that a backlog is spread over several calls.
  constexpr int kMostAtOnce = 8;
  VI_HLE_ProcessRetracesDeferred(kMostAtOnce);
  OS_HLE_ProcessAlarmsDeferred(kMostAtOnce);
  Audio_HLE_PollDeferred();
}
