#include "platform/local_service.h"

#include <errno.h>
#include <poll.h>
#include <stdlib.h>
#include <string.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>

#include "platform/precise_sleep.h"
#include "platform/standard_streams.h"

namespace platform {
namespace {

s64 Deadline(int milliseconds) { return SteadyNanos() + s64{milliseconds} * 1'000'000; }

bool IsTemporary(int error) { return error == EAGAIN || error == EWOULDBLOCK || error == EINTR; }

}  // namespace

std::filesystem::path ServiceFolder() {
  for (const char* variable : {"XDG_RUNTIME_DIR", "TMPDIR", "TMP", "TEMP"}) {
    const char* const value = getenv(variable);
    if (value && *value) return value;
  }
  return "/tmp";
}

LocalService::LocalService() : interrupt_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

LocalService::~LocalService() {
  Close();
  CloseDescriptor(interrupt_);
}

bool LocalService::Open(const std::filesystem::path& socket) {
  Close();
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  const std::string& path = socket.native();
  if (path.size() >= sizeof address.sun_path) return false;
  memcpy(address.sun_path, path.c_str(), path.size());
  socket_ = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (socket_ == -1) return false;
  // A service too busy to take the call counts as none: this never waits.
  if (connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) Close();
  return IsOpen();
}

void LocalService::Close() { CloseDescriptor(socket_); }

bool LocalService::Wait(short events, s64 deadlineNanos) const {
  const s64 left = std::max<s64>(0, deadlineNanos - SteadyNanos());
  pollfd watched[] = {{socket_, events, 0}, {interrupt_, POLLIN, 0}};
  const int ready = poll(watched, 2, static_cast<int>((left + 999'999) / 1'000'000));
  if (watched[1].revents != 0) return false;
  return ready > 0 || (ready < 0 && errno == EINTR);
}

bool LocalService::Send(const void* bytes, u64 count, int milliseconds) {
  const s64 deadline = Deadline(milliseconds);
  const u8* at = static_cast<const u8*>(bytes);
  while (count > 0) {
    const ssize_t sent = send(socket_, at, count, MSG_NOSIGNAL);
    if (sent > 0) {
      at += sent;
      count -= static_cast<u64>(sent);
    } else if (sent == 0 || !IsTemporary(errno) || !Wait(POLLOUT, deadline)) {
      return false;
    }
  }
  return true;
}

bool LocalService::Receive(void* bytes, u64 count, int milliseconds) {
  const s64 deadline = Deadline(milliseconds);
  u8* at = static_cast<u8*>(bytes);
  while (count > 0) {
    const ssize_t received = recv(socket_, at, count, 0);
    if (received > 0) {
      at += received;
      count -= static_cast<u64>(received);
    } else if (received == 0 || !IsTemporary(errno)) {
      return false;
    }
    if (count > 0 && (SteadyNanos() >= deadline || !Wait(POLLIN, deadline))) return false;
  }
  return true;
}

void LocalService::Drain() {
  char ignored[4096];
  while (recv(socket_, ignored, sizeof ignored, 0) > 0) {
  }
}

void LocalService::Interrupt() { eventfd_write(interrupt_, 1); }

}  // namespace platform
