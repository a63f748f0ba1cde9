/*
 * Puts the standard streams in order and wraps the basic operations on descriptors. Interrupted
 * calls are repeated, and -1 stands for no descriptor.
 */
#include "platform/standard_streams.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>

namespace platform {

void RepairStandardStreams() {
  // Writing to a pipe that nobody reads now fails with EPIPE and doesn't end the program.
  signal(SIGPIPE, SIG_IGN);
  // Were one of these numbers left free, the next file opened would get it, and with it whatever
  // is printed to that stream.
  for (int descriptor = 0; descriptor <= kStandardError; ++descriptor) {
    if (fcntl(descriptor, F_GETFD) != -1 || errno != EBADF) continue;
    // Takes the lowest free number: this one, since those below it are open by now.
    [[maybe_unused]] const int opened = open("/dev/null", O_RDWR);
  }
}

Pipe OpenPipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return {};
  return {ends[0], ends[1]};
}

// From 3 upwards, so the copy never takes the place of a standard stream.
int DuplicateDescriptor(int descriptor) { return fcntl(descriptor, F_DUPFD_CLOEXEC, 3); }

bool ReplaceDescriptor(int source, int target) {
  int result;
  do {
    result = dup2(source, target);
  } while (result == -1 && errno == EINTR);
  return result != -1;
}

void CloseDescriptor(int& descriptor) {
  if (descriptor != -1) close(descriptor);
  descriptor = -1;
}

// False if only `stop` has something. A closed writing end counts as input, so the reader gets to
// see the end.
bool WaitForInput(int descriptor, int stop) {
  for (;;) {
    pollfd waiting[] = {{descriptor, POLLIN, 0}, {stop, POLLIN, 0}};
    if (poll(waiting, 2, -1) == -1 && errno == EINTR) continue;
    return waiting[0].revents != 0;
  }
}

s64 ReadDescriptor(int descriptor, void* bytes, u64 size) {
  for (;;) {
    const ssize_t count = read(descriptor, bytes, size);
    if (count != -1 || errno != EINTR) return count;
  }
}

bool WriteDescriptor(int descriptor, const void* bytes, u64 size) {
  const char* next = static_cast<const char*>(bytes);
  while (size != 0) {
    const ssize_t count = write(descriptor, next, size);
    if (count == -1 && errno == EINTR) continue;
    // A write may take only a part; the loop goes on behind it.
    if (count < 1) return false;
    next += count;
    size -= static_cast<u64>(count);
  }
  return true;
}

}  // namespace platform
