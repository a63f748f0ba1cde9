#include "start/interrupt_watch.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_init.h>

#include <chrono>
#include <iostream>
#include <thread>

#include "diagnostics/fatal_report.h"
#include "diagnostics/stack_profiler.h"
#include "diagnostics/transcript.h"
#include "ochre.h"
#include "overlay/captures.h"
#include "platform/interrupt_signals.h"
#include "platform/own_program.h"
#include "platform/process.h"
#include "platform/thread.h"
#include "postmortem/broken_process.h"
#include "video/frame_presentation.h"

namespace {

constexpr int kPatienceMilliseconds = 5000;
constexpr int kWritingMilliseconds = 30'000;  // for a game that ends, but has much to write
constexpr int kInterruptedCode = 130;         // what shells expect of an interrupted program

// False when there is no window yet whose closing the game would notice.
bool CloseWindow() {
  if (!SDL_WasInit(SDL_INIT_VIDEO)) return false;
  SDL_Event quit{};
  quit.type = SDL_EVENT_QUIT;
  return SDL_PushEvent(&quit);
}

void Watch() {
  platform::NameCurrentThread("Interrupt watch");
  platform::WaitForInterrupt(-1);
  // With a message on the screen nobody plays any more.
  if (!platform::OwnProgramRuns()) {
    std::cerr << "[runtime] interrupted: closing the game" << std::endl;
    if (CloseWindow()) {
      // Or until the user has lost his.
      const bool asked = platform::WaitForInterrupt(kPatienceMilliseconds);
      if (!asked && GameIsEnding()) platform::WaitForInterrupt(kWritingMilliseconds);
      std::cerr << "[runtime] the game does not react: ending it" << std::endl;
      RuntimeCrash::StartReportTime();
      StackProfiler::Finish();
      BrokenProcess::Report({.crashFile = "hang",
                             .popupReason = nullptr,
                             .details = "The game did not react to its end.",
                             .threads = settings_overlay::ProfiledThreads()});
    }
  }
  // Not EndProcessNow: that would wait while a report is on the screen.
  DrainProcessTranscript();
  platform::EndProcessImmediately(kInterruptedCode);
}

// A thread of its own, because a hanging window system would hold it.
void WatchCloseButton() {
  platform::NameCurrentThread("Close button");
  // Twice: after the whole process stood still, the game may be about to take it.
  for (int seen = 0; seen < 2;) {
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    // With a report or a question on the screen, that is what the player has to close.
    const bool ignored = !platform::OwnProgramRuns() && ochre_close_request_ignored();
    seen = ignored ? seen + 1 : 0;
  }
  RuntimeCrash::WaitForOtherFatalReport();
  std::cerr << "[runtime] the window was closed, but the game takes no notice" << std::endl;
  platform::RequestInterrupt();
}

}  // namespace

void StartInterruptWatch() {
  platform::CatchInterrupts();
  // Never joined: they hold nothing, and the process may end at any moment.
  std::thread(Watch).detach();
  std::thread(WatchCloseButton).detach();
}
