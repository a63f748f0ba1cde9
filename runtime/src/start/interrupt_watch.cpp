#include "start/interrupt_watch.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_init.h>

#include <iostream>
#include <thread>

#include "diagnostics/fatal_report.h"
#include "diagnostics/transcript.h"
#include "platform/interrupt_signals.h"
#include "platform/own_program.h"
#include "platform/process.h"
#include "platform/thread.h"
#include "postmortem/broken_process.h"

namespace {

constexpr int kPatienceMilliseconds = 5000;
constexpr int kInterruptedCode = 130;  // what shells expect of an interrupted program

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
      platform::WaitForInterrupt(kPatienceMilliseconds);  // or until the user has lost his
      std::cerr << "[runtime] the game does not react: ending it" << std::endl;
      RuntimeCrash::StartReportTime();
      BrokenProcess::Report({"hang", nullptr, "The game did not react to its end."});
    }
  }
  // Not EndProcessNow: that would wait while a report is on the screen.
  DrainProcessTranscript();
  platform::EndProcessImmediately(kInterruptedCode);
}

}  // namespace

void StartInterruptWatch() {
  platform::CatchInterrupts();
  // Never joined: it holds nothing, and the process may end at any moment.
  std::thread(Watch).detach();
}
