#include "platform/interrupt_signals.h"

#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "platform/standard_streams.h"

namespace platform {
namespace {

// Each signal becomes a byte here: a handler may do little more than write one.
Pipe g_requests;

std::atomic<bool> g_requested{false};

void HandleInterrupt(int signal) {
  // A closing terminal or session says it several times over. That isn't impatience.
  if (g_requested.exchange(true) && signal == SIGHUP) return;
  const int savedErrno = errno;
  [[maybe_unused]] const ssize_t written = write(g_requests.writeEnd, "", 1);
  errno = savedErrno;
}

}  // namespace

void CatchInterrupts() {
  g_requests = OpenPipe();
  struct sigaction action {};
  action.sa_handler = HandleInterrupt;
  action.sa_flags = SA_RESTART | SA_ONSTACK;
  sigemptyset(&action.sa_mask);
  sigaction(SIGINT, &action, nullptr);
  sigaction(SIGTERM, &action, nullptr);
  struct sigaction atStart {};
  sigaction(SIGHUP, nullptr, &atStart);
  if (atStart.sa_handler != SIG_IGN) sigaction(SIGHUP, &action, nullptr);  // else by nohup
}

void RequestInterrupt() { HandleInterrupt(SIGTERM); }

bool WaitForInterrupt(int milliseconds) {
  pollfd waiting{g_requests.readEnd, POLLIN, 0};
  int ready;
  do {
    ready = poll(&waiting, 1, milliseconds);
  } while (ready == -1 && errno == EINTR);
  char byte;
  return ready == 1 && ReadDescriptor(g_requests.readEnd, &byte, 1) == 1;
}

}  // namespace platform
