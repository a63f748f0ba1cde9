/*
 * Starts a server as a child process and reads what it prints through a pipe. The constructor
 * forks, the child turns itself into the command, and the parent waits in OutputWith until the
 * line with the port has come. OutputWith adds all it reads to text_, so later calls still find
 * what earlier ones took from the pipe.
 */
#include "tests/support/server_process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <stdexcept>

namespace {

// Runs in the child only, which must leave by exec or _exit and never go back into the test's
// code.
[[noreturn]] void Become(const std::vector<std::string>& command, int output,
                         const std::filesystem::path& folder) {
  // It outlasts the exec. The kernel sends it when the thread that forked ends, so that thread has
  // to live as long as the server is needed.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  dup2(open("/dev/null", O_RDONLY), 0);
  // The copies that dup2 makes lack O_CLOEXEC: they stay open in the program, while the pipe's own
  // ends close.
  dup2(output, 1);
  dup2(output, 2);
  if (chdir(folder.c_str()) != 0) _exit(126);
  std::vector<char*> arguments;
  for (const std::string& text : command) arguments.push_back(const_cast<char*>(text.c_str()));
  arguments.push_back(nullptr);
  execvp(arguments[0], arguments.data());
  _exit(127);
}

}  // namespace

ServerProcess::ServerProcess(const std::vector<std::string>& command, const std::string& beforePort,
                             const std::filesystem::path& folder) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
  process_ = fork();
  if (process_ == 0) Become(command, ends[1], folder);
  // While the parent held a writing end, read couldn't report the end of the output after the
  // child is gone.
  close(ends[1]);
  output_ = ends[0];
  const std::string& text = OutputWith(beforePort);
  const size_t at = text.find(beforePort);
  if (at == text.npos) throw std::runtime_error(command[0] + " doesn't serve: " + text);
  // stoi stops at the first character that isn't a digit, so the rest of the line does no harm.
  port_ = static_cast<u16>(std::stoi(text.substr(at + beforePort.size())));
}

ServerProcess::~ServerProcess() {
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
  close(output_);
}

const std::string& ServerProcess::OutputWith(const std::string& part) {
  using Clock = std::chrono::steady_clock;
  const auto deadline = Clock::now() + std::chrono::seconds(10);
  // The port's digits may come after the words before them, so a whole line must be there.
  while (text_.find(part) == text_.npos || text_.find('\n', text_.find(part)) == text_.npos) {
    const auto left =
        std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now()).count();
    pollfd waiting{output_, POLLIN, 0};
    // Each wait gets only what is left of the ten seconds, so a server that keeps printing can't
    // stretch them.
    if (left <= 0 || poll(&waiting, 1, static_cast<int>(left)) <= 0) break;
    char bytes[4096];
    const ssize_t count = read(output_, bytes, sizeof bytes);
    if (count <= 0) break;
    text_.append(bytes, static_cast<size_t>(count));
  }
  return text_;
}
