#include "platform/process_stops.h"

#include <csignal>

namespace {

sigset_t ContinueSignal() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGCONT);
  return signals;
}

}  // namespace

// Threads inherit the mask. While all of them block the signal, it waits for the question, and it
// does so before any of them runs again; a handler might come too late. The process is continued
// all the same.
void platform::WatchForStops() {
  const sigset_t signals = ContinueSignal();
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

bool platform::WasStopped() {
  const sigset_t signals = ContinueSignal();
  constexpr timespec kAtOnce{};
  return sigtimedwait(&signals, nullptr, &kAtOnce) == SIGCONT;
}
