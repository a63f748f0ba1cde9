#include "platform/own_program.h"

#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "platform/standard_streams.h"

extern char** environ;

namespace platform {
namespace {

constexpr const char* kMark = "--own-task";
constexpr int kNotStarted = 127;  // as shells have it

std::atomic<bool> g_allowed{false};
std::atomic<pid_t> g_running{0};  // also the number of its process group

// In the new process, between fork and exec.
[[noreturn]] void Become(const char* task, int data, pid_t parent) {
  // A group of its own: an interrupt from the terminal goes to the parent, which ends the group.
  setpgid(0, 0);
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (getppid() != parent) _exit(kNotStarted);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);  // a fault handler blocks signals
  alarm(0);
  char descriptor[12];
  char* digit = descriptor + sizeof descriptor - 1;
  *digit = 0;
  do {
    *--digit = static_cast<char>('0' + data % 10);
  } while ((data /= 10) != 0);
  char name[4096] = "";  // stack traces show it
  [[maybe_unused]] const ssize_t length = readlink("/proc/self/exe", name, sizeof name - 1);
  char* const arguments[] = {name, const_cast<char*>(kMark), const_cast<char*>(task), digit,
                             nullptr};
  execve("/proc/self/exe", arguments, environ);
  _exit(kNotStarted);
}

}  // namespace

void AllowOwnProgram() { g_allowed = true; }

int RunOwnProgram(const char* task, const void* data, u64 size) noexcept {
  if (!g_allowed) return -1;
  const int file = memfd_create("task", 0);
  if (file == -1) return -1;
  const pid_t parent = getpid();
  pid_t child = -1;
  if (WriteDescriptor(file, data, size) && lseek(file, 0, SEEK_SET) == 0) {
    child = _Fork();  // the plain one waits for the allocator's locks
    if (child == 0) Become(task, file, parent);
  }
  close(file);
  if (child == -1) return -1;
  setpgid(child, child);  // whoever of the two comes first
  g_running = child;
  int status = 0;
  pid_t ended;
  do {
    ended = waitpid(child, &status, 0);
  } while (ended == -1 && errno == EINTR);
  g_running = 0;
  if (ended == child && WIFEXITED(status) && WEXITSTATUS(status) == kNotStarted) return -1;
  return ended == child && WIFEXITED(status) ? WEXITSTATUS(status) : -2;
}

bool OwnProgramRuns() noexcept { return g_running != 0; }

void EndOwnProgram() noexcept {
  if (const pid_t group = g_running) kill(-group, SIGKILL);
}

OwnTask ReadOwnTask(int argc, char** argv) {
  OwnTask task;
  if (argc != 4 || std::string_view(argv[1]) != kMark) return task;
  task.name = argv[2];
  const int data = std::atoi(argv[3]);
  char bytes[4096];
  for (s64 count; (count = ReadDescriptor(data, bytes, sizeof bytes)) > 0;) {
    task.data.append(bytes, static_cast<size_t>(count));
  }
  close(data);
  return task;
}

}  // namespace platform
