// Internet sockets of the host. They never wait; WaitFor does, for as long as it is told to.
//
// Errors are the numbers of <cerrno>, 0 for none. A peer that is gone is an error, never a signal.
// One thread at a time.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "platform/types.h"

namespace platform {

struct InternetAddress {
  u32 host = 0;  // 127.0.0.1 is 0x7F000001
  u16 port = 0;
};

// "127.0.0.1" and the like; names aren't looked up.
std::optional<u32> ParseInternetHost(const std::string& text);

enum class SocketFamily { IPv4, IPv6 };
enum SocketType : int { kStreamSocket = 1, kDatagramSocket = 2 };  // others are passed on

enum class SocketOption {
  ReuseAddress,
  KeepAlive,
  Broadcast,
  OutOfBandInline,
  SendBuffer,
  ReceiveBuffer,
  Error,  // of a connection attempt, read once
  Type,
  NoDelay,
};

struct Transfer {
  u64 count = 0;
  int error = 0;
};

struct TransferFlags {
  bool outOfBand = false;
  bool peek = false;  // leave what is read
};

class Socket {
 public:
  Socket() = default;
  Socket(SocketFamily family, int type, int protocol, int& error);
  ~Socket() { Close(); }
  Socket(Socket&& other) noexcept;
  Socket& operator=(Socket&& other) noexcept;

  bool IsOpen() const { return descriptor_ != -1; }
  void Close();

  int Bind(const InternetAddress& address);
  // EINPROGRESS: it goes on, and the socket can be written to when it has ended.
  int Connect(const InternetAddress& address);
  int Listen(int backlog);
  int ShutDown(int direction);  // 0 receiving, 1 sending, 2 both
  int LocalAddress(InternetAddress& address) const;
  int PeerAddress(InternetAddress& address) const;
  int GetOption(SocketOption option, s32& value) const;
  int SetOption(SocketOption option, s32 value);

  Transfer Send(std::span<const u8> bytes, TransferFlags flags = {},
                const InternetAddress* to = nullptr);
  // `from` gets the sender's address.
  Transfer Receive(std::span<u8> bytes, TransferFlags flags = {}, InternetAddress* from = nullptr);

  // What can happen to a socket, as PollSockets tells it.
  enum Event : u32 {
    kReadNormal = 0x01,
    kReadBand = 0x02,
    kReadPriority = 0x04,
    kWriteNormal = 0x08,
    kWriteBand = 0x10,
    kError = 0x20,
    kHangUp = 0x40,
  };
  // True once one of the events, an error or the end of the connection is there.
  bool WaitFor(u32 events, int milliseconds) const;

 private:
  friend int PollSockets(std::span<struct PolledSocket> sockets, int& ready);
  int descriptor_ = -1;
};

struct PolledSocket {
  const Socket* socket;
  u32 wanted;  // Socket::Event
  u32 happened = 0;
};
// Looks at all of them at once, without waiting. `ready`: how many have something to tell.
int PollSockets(std::span<PolledSocket> sockets, int& ready);

}  // namespace platform
