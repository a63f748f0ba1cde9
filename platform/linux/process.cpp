#include "platform/process.h"

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <atomic>

#include "platform/own_program.h"

namespace platform {
namespace {

std::atomic<int> g_deadlineCode{0};

void HandleDeadline(int) { EndProcessImmediately(g_deadlineCode.load()); }

}  // namespace

int ProcessId() { return getpid(); }
bool ProcessLives(int id) { return kill(id, 0) == 0 || errno != ESRCH; }

void EndProcessAfter(unsigned seconds, int code) noexcept {
  g_deadlineCode.store(code);
  struct sigaction action {};
  action.sa_handler = HandleDeadline;
  action.sa_flags = SA_ONSTACK;
  sigemptyset(&action.sa_mask);
  sigaction(SIGALRM, &action, nullptr);
  alarm(seconds);
}

void CallAtExit(void (*handler)(int code)) {
  on_exit([](int code, void* entry) { reinterpret_cast<void (*)(int)>(entry)(code); },
          reinterpret_cast<void*>(handler));
}

void EndProcessImmediately(int code) noexcept {
  EndOwnProgram();
  _exit(code);
}

}  // namespace platform
