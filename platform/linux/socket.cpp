/*
 * Wraps non-blocking system sockets, with hosts and ports in host byte order. The ToSystem and
 * FromSystem overloads translate addresses, event sets and flags on the way in and out. Errors
 * come back as errno values, 0 for none, and that includes the case where a call would have to
 * wait. WaitFor sleeps until one socket is ready, while PollSockets looks at many without waiting.
 */
#include "platform/socket.h"

#include <arpa/inet.h>
#include <errno.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <utility>
#include <vector>

#include "platform/precise_sleep.h"
#include "platform/standard_streams.h"

namespace platform {
namespace {

// Wrapped right around the system calls, so that nothing in between can change errno.
int ErrorOf(int result) { return result < 0 ? errno : 0; }

// Host 0x7F000001 becomes the bytes 127, 0, 0, 1 in memory, whatever the processor's byte order.
sockaddr_in ToSystem(const InternetAddress& address) {
  sockaddr_in native{};
  native.sin_family = AF_INET;
  native.sin_port = htons(address.port);
  native.sin_addr.s_addr = htonl(address.host);
  return native;
}

// Of an IPv6 socket only the port means something here.
InternetAddress FromSystem(const sockaddr_storage& native) {
  if (native.ss_family == AF_INET6) {
    return {0, ntohs(reinterpret_cast<const sockaddr_in6&>(native).sin6_port)};
  }
  const auto& address = reinterpret_cast<const sockaddr_in&>(native);
  return {ntohl(address.sin_addr.s_addr), ntohs(address.sin_port)};
}

struct OptionNumber {
  int level, name;
};
OptionNumber NumberOf(SocketOption option) {
  switch (option) {
    case SocketOption::ReuseAddress: return {SOL_SOCKET, SO_REUSEADDR};
    case SocketOption::KeepAlive: return {SOL_SOCKET, SO_KEEPALIVE};
    case SocketOption::Broadcast: return {SOL_SOCKET, SO_BROADCAST};
    case SocketOption::OutOfBandInline: return {SOL_SOCKET, SO_OOBINLINE};
    case SocketOption::SendBuffer: return {SOL_SOCKET, SO_SNDBUF};
    case SocketOption::ReceiveBuffer: return {SOL_SOCKET, SO_RCVBUF};
    case SocketOption::Error: return {SOL_SOCKET, SO_ERROR};
    case SocketOption::Type: return {SOL_SOCKET, SO_TYPE};
    case SocketOption::NoDelay: return {IPPROTO_TCP, TCP_NODELAY};
  }
  // For a value that no case names. No protocol has level -1, so the option call fails and its
  // error reaches the caller.
  return {-1, -1};
}

struct EventNumber {
  u32 event;
  short native;
};
// Serves both directions, so a new event needs one entry here. Bits that aren't listed are
// dropped.
constexpr EventNumber kEvents[] = {
    {Socket::kReadNormal, POLLRDNORM}, {Socket::kReadBand, POLLRDBAND},
    {Socket::kReadPriority, POLLPRI},  {Socket::kWriteNormal, POLLWRNORM},
    {Socket::kWriteBand, POLLWRBAND},  {Socket::kError, POLLERR},
    {Socket::kHangUp, POLLHUP},
};

short ToSystem(u32 events) {
  short native = 0;
  for (const EventNumber& known : kEvents) {
    if ((events & known.event) != 0) native |= known.native;
  }
  return native;
}

u32 FromSystem(short native) {
  u32 events = 0;
  for (const EventNumber& known : kEvents) {
    if ((native & known.native) != 0) events |= known.event;
  }
  return events;
}

int ToSystem(TransferFlags flags) {
  return (flags.outOfBand ? MSG_OOB : 0) | (flags.peek ? MSG_PEEK : 0);
}

}  // namespace

std::optional<u32> ParseInternetHost(const std::string& text) {
  in_addr address;
  if (inet_pton(AF_INET, text.c_str(), &address) != 1) return std::nullopt;
  return ntohl(address.s_addr);
}

Socket::Socket(SocketFamily family, int type, int protocol, int& error)
    : descriptor_(::socket(family == SocketFamily::IPv4 ? AF_INET : AF_INET6,
                           type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol)) {
  error = ErrorOf(descriptor_);
}

Socket::Socket(Socket&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}

Socket& Socket::operator=(Socket&& other) noexcept {
  // Without this check, moving a socket to itself would close the descriptor it is meant to keep.
  if (this != &other) {
    Close();
    descriptor_ = std::exchange(other.descriptor_, -1);
  }
  return *this;
}

// CloseDescriptor sets the member to -1, so closing twice does no harm to a descriptor opened
// since under the same number.
void Socket::Close() { CloseDescriptor(descriptor_); }

int Socket::Bind(const InternetAddress& address) {
  const sockaddr_in native = ToSystem(address);
  return ErrorOf(bind(descriptor_, reinterpret_cast<const sockaddr*>(&native), sizeof native));
}

// A TCP connection usually isn't made at once: the result is then EINPROGRESS and the attempt goes
// on. When the socket becomes writable, SocketOption::Error tells how it ended.
int Socket::Connect(const InternetAddress& address) {
  const sockaddr_in native = ToSystem(address);
  return ErrorOf(connect(descriptor_, reinterpret_cast<const sockaddr*>(&native), sizeof native));
}

int Socket::Listen(int backlog) { return ErrorOf(listen(descriptor_, backlog)); }

int Socket::ShutDown(int direction) { return ErrorOf(shutdown(descriptor_, direction)); }

int Socket::LocalAddress(InternetAddress& address) const {
  sockaddr_storage native{};
  socklen_t size = sizeof native;
  const int result = getsockname(descriptor_, reinterpret_cast<sockaddr*>(&native), &size);
  // Runs after a failed call too: the zeroed storage then gives host 0 and port 0. It leaves errno
  // alone, which ErrorOf still has to read.
  address = FromSystem(native);
  return ErrorOf(result);
}

int Socket::PeerAddress(InternetAddress& address) const {
  sockaddr_storage native{};
  socklen_t size = sizeof native;
  const int result = getpeername(descriptor_, reinterpret_cast<sockaddr*>(&native), &size);
  address = FromSystem(native);
  return ErrorOf(result);
}

int Socket::GetOption(SocketOption option, s32& value) const {
  const OptionNumber number = NumberOf(option);
  socklen_t size = sizeof value;
  return ErrorOf(getsockopt(descriptor_, number.level, number.name, &value, &size));
}

int Socket::SetOption(SocketOption option, s32 value) {
  const OptionNumber number = NumberOf(option);
  // Linux keeps twice the buffer size asked for, within its limits, so GetOption may return
  // another number than was set.
  return ErrorOf(setsockopt(descriptor_, number.level, number.name, &value, sizeof value));
}

Transfer Socket::Send(std::span<const u8> bytes, TransferFlags flags, const InternetAddress* to) {
  const sockaddr_in native = to ? ToSystem(*to) : sockaddr_in{};
  // MSG_NOSIGNAL turns the SIGPIPE of a closed connection into the error EPIPE. Without `to`, the
  // bytes go to the connected peer.
  const ssize_t count =
      sendto(descriptor_, bytes.data(), bytes.size(), ToSystem(flags) | MSG_NOSIGNAL,
             to ? reinterpret_cast<const sockaddr*>(&native) : nullptr, to ? sizeof native : 0);
  return count < 0 ? Transfer{0, errno} : Transfer{static_cast<u64>(count)};
}

// A count of 0 without an error is the end of a stream or an empty datagram. For a TCP stream the
// system fills in no sender, so `from` gets host 0 and port 0.
Transfer Socket::Receive(std::span<u8> bytes, TransferFlags flags, InternetAddress* from) {
  sockaddr_storage native{};
  socklen_t size = sizeof native;
  const ssize_t count = recvfrom(descriptor_, bytes.data(), bytes.size(), ToSystem(flags),
                                 reinterpret_cast<sockaddr*>(&native), &size);
  if (count < 0) return {0, errno};
  if (from) *from = FromSystem(native);
  return {static_cast<u64>(count)};
}

// Also true for an error or a hang-up, which poll reports unasked. A negative time doesn't wait
// forever, it looks once.
bool Socket::WaitFor(u32 events, int milliseconds) const {
  const s64 deadline = SteadyNanos() + s64{milliseconds} * 1'000'000;
  for (;;) {
    // Worked out anew after each interruption, so signals can't stretch the wait. Rounded up, or
    // the last fraction would be cut: 200'000 ns left give 1 ms.
    const s64 left = (deadline - SteadyNanos() + 999'999) / 1'000'000;
    pollfd watched{descriptor_, ToSystem(events), 0};
    const int ready = poll(&watched, 1, left > 0 ? static_cast<int>(left) : 0);
    if (ready >= 0 || errno != EINTR) return ready > 0;
  }
}

int PollSockets(std::span<PolledSocket> sockets, int& ready) {
  std::vector<pollfd> watched;
  for (const PolledSocket& polled : sockets) {
    watched.push_back({polled.socket->descriptor_, ToSystem(polled.wanted), 0});
  }
  ready = poll(watched.data(), watched.size(), 0);
  if (ready < 0) return errno;
  // Entries match by position. `happened` may hold errors and hang-ups that weren't in `wanted`;
  // if poll fails, it keeps its old value.
  for (size_t i = 0; i < sockets.size(); ++i) sockets[i].happened = FromSystem(watched[i].revents);
  return 0;
}

}  // namespace platform
