/*
 * Starts an Xvfb server as a child process and points this process to it. The server picks a free
 * display number itself and reports it through a pipe, so parallel tests do not collide.
 */
#include "tests/ochre/support/virtual_display.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>
#include <string>

namespace test {
namespace {

[[noreturn]] void RunDisplay(int numberPipe) {
  // Gone with the test, however that ends.
  prctl(PR_SET_PDEATHSIG, SIGTERM);
  const int nothing = open("/dev/null", O_RDWR);
  dup2(nothing, STDOUT_FILENO);
  dup2(nothing, STDERR_FILENO);
  const std::string number = std::to_string(numberPipe);
  execlp("Xvfb", "Xvfb", "-displayfd", number.c_str(), "-screen", "0", "1920x1200x24", "-noreset",
         "-nolisten", "tcp", nullptr);
  // Reached only if Xvfb could not be executed. The pipe then closes without a number, which the
  // parent takes as the failure.
  _exit(127);
}

std::string StartDisplay() {
  int ends[2];
  if (pipe(ends) != 0) throw std::runtime_error("no pipe for the virtual display");
  const pid_t child = fork();
  if (child == 0) {
    close(ends[0]);
    RunDisplay(ends[1]);
  }
  // While the parent held this end open, the read below would never see the end of the pipe if the
  // child died.
  close(ends[1]);
  std::string number;
  // The number arrives once the server is ready, so this also waits for the start. "99" and a
  // newline become ":99".
  for (char c; read(ends[0], &c, 1) == 1 && c != '\n';) number += c;
  close(ends[0]);
  if (child < 0 || number.empty()) throw std::runtime_error("Xvfb did not start");
  return ":" + number;
}

}  // namespace

void UseVirtualDisplay() {
  static const std::string display = StartDisplay();
  setenv("DISPLAY", display.c_str(), 1);
  setenv("SDL_VIDEO_DRIVER", "x11", 1);
  unsetenv("WAYLAND_DISPLAY");
}

}  // namespace test
