/*
 * Runs a program in a child process with both of its outputs on one pipe, and collects what
 * arrives until the pipe ends or the time is up. Become turns the fork into the program, while
 * RunToEnd reads, shows `watch` the output so far and reaps the child.
 */
#include "tests/support/program_run.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>

namespace {

[[noreturn]] void Become(const ProgramSetup& setup, int output) {
  dup2(output, 1);
  dup2(output, 2);
  for (const std::string& variable : setup.environment) {
    const size_t equals = variable.find('=');
    if (equals == std::string::npos) {
      // An entry without an equals sign removes the variable.
      unsetenv(variable.c_str());
    } else {
      setenv(variable.substr(0, equals).c_str(), variable.c_str() + equals + 1, 1);
    }
  }
  std::vector<char*> arguments{const_cast<char*>(setup.program.c_str())};
  for (const std::string& text : setup.arguments)
    arguments.push_back(const_cast<char*>(text.c_str()));
  arguments.push_back(nullptr);
  execv(setup.program.c_str(), arguments.data());
  _exit(127);
}

}  // namespace

ProgramRun RunToEnd(const ProgramSetup& setup) {
  int ends[2];
  // Close-on-exec keeps the pipe's own descriptors out of the program; the copies that dup2 makes
  // don't inherit the flag.
  if (pipe2(ends, O_CLOEXEC) != 0) return {};
  const pid_t child = fork();
  if (child == 0) Become(setup, ends[1]);
  // While the parent held this end open, read would never report the end of the output.
  close(ends[1]);

  ProgramRun run;
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(setup.seconds);
  bool killed = false;
  for (;;) {
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(
        deadline - std::chrono::steady_clock::now());
    pollfd waiting{ends[0], POLLIN, 0};
    if (left.count() <= 0 || poll(&waiting, 1, static_cast<int>(left.count())) == 0) {
      kill(child, SIGKILL);
      killed = true;
      break;
    }
    char bytes[4096];
    const ssize_t count = read(ends[0], bytes, sizeof bytes);
    if (count <= 0) break;
    run.output.append(bytes, static_cast<size_t>(count));
    if (setup.watch) setup.watch(child, run.output);
  }
  close(ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  // -2 means out of time, -1 ended by a signal.
  run.exitCode = killed ? -2 : WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  return run;
}
