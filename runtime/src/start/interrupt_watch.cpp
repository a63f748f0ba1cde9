#include "start/interrupt_watch.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_init.h>

#include <iostream>
#include <thread>

#include "diagnostics/transcript.h"
#include "platform/interrupt_signals.h"
#include "platform/process.h"
#include "platform/thread.h"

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
  std::cerr << "[runtime] interrupted: closing the game" << std::endl;
  if (CloseWindow() && !platform::WaitForInterrupt(kPatienceMilliseconds)) {
    std::cerr << "[runtime] the game does not react: ending it" << std::endl;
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
