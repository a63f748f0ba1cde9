/*
 * Runs the work in a forked child that lets itself be traced, and steps it from one system call
 * stop to the next. KillAt kills the child after a given number of steps; KillAtEachSystemCall
 * raises that number by one per run until the work ends first.
 */
#include "tests/support/killed_process.h"

#include <signal.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr int kUnwatched = 3;

[[noreturn]] void RunWatched(const std::function<void()>& work) {
  if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) _exit(kUnwatched);
  // Stops before the work begins, so that the parent's first waitpid returns and the steps count
  // from here.
  raise(SIGSTOP);
  work();
  _exit(0);
}

enum class End { kKilled, kFinished, kUnwatched };

End KillAt(int moment, const std::function<void()>& work) {
  const pid_t process = fork();
  if (process == 0) RunWatched(work);
  int status = 0;
  waitpid(process, &status, 0);
  for (int i = 0; i < moment && WIFSTOPPED(status); ++i) {
    ptrace(PTRACE_SYSCALL, process, nullptr, nullptr);
    waitpid(process, &status, 0);
  }
  if (WIFEXITED(status)) return WEXITSTATUS(status) == 0 ? End::kFinished : End::kUnwatched;
  kill(process, SIGKILL);
  waitpid(process, &status, 0);
  return End::kKilled;
}

}  // namespace

int KillAtEachSystemCall(const std::function<void()>& prepare, const std::function<void()>& work,
                         const std::function<void(int moment)>& check) {
  for (int moment = 1;; ++moment) {
    prepare();
    const End end = KillAt(moment, work);
    if (end == End::kUnwatched) return -1;
    check(moment);
    if (end == End::kFinished) return moment - 1;
  }
}
