/*
 * Keeps the game's sockets in a fixed array whose index is the number that the game uses. A slot
 * is taken as long as its host socket is open, so opening and closing that socket is all the
 * bookkeeping there is. Operations report through SocketResult, which also sets the one last error
 * that all sockets share.
 */
#include "network/socket_table.h"

#include <array>
#include <cerrno>

#include "network/ssl_sessions.h"

namespace NetworkHle {
namespace {

using platform::InternetAddress;
using platform::Socket;

std::array<WiiSocket, 24>& Sockets() {
  // Never freed, so no destructor runs over it when the program ends.
  static auto& sockets = *new std::array<WiiSocket, 24>;
  return sockets;
}

constinit s32 g_lastSocketError = 0;

// How an attempt has ended that the system went on with.
int ErrorOfSettledConnect(const Socket& socket) {
  s32 error = 0;
  InternetAddress ignored;
  // A socket also becomes writable when its attempt fails, so the pending error is asked for
  // first. Without one, asking for the peer still fails if there is no connection.
  if (const int failure = socket.GetOption(platform::SocketOption::Error, error)) return failure;
  return error != 0 ? error : socket.PeerAddress(ignored);
}

}  // namespace

s32 AddWiiSocket(Socket native, int type) {
  static u32 s_lastId = 0;
  for (size_t i = 0; i < Sockets().size(); ++i) {
    WiiSocket& slot = Sockets()[i];
    if (slot.native.IsOpen()) continue;
    if (type == platform::kDatagramSocket) native.SetOption(platform::SocketOption::Broadcast, 1);
    slot = WiiSocket{};
    slot.native = std::move(native);
    // Number 0, closed and opened again, comes back with a higher id.
    slot.id = ++s_lastId;
    slot.type = type;
    return static_cast<s32>(i);
  }
  return kNoSocketLeft;
}

WiiSocket* GetWiiSocket(u32 fd) {
  if (fd < Sockets().size() && Sockets()[fd].native.IsOpen()) return &Sockets()[fd];
  SetLastSocketError(kBadSocket);
  return nullptr;
}

s32 DeleteWiiSocket(u32 fd) {
  WiiSocket* const socket = GetWiiSocket(fd);
  if (!socket) return kBadSocket;
  // Sessions know their socket by number only, and that number may soon belong to another socket.
  ClearSslSessionsForSocket(fd);
  *socket = WiiSocket{};
  return 0;
}

void CleanupAllWiiSockets() {
  for (u32 fd = 0; fd < Sockets().size(); ++fd) {
    if (Sockets()[fd].native.IsOpen()) DeleteWiiSocket(fd);
  }
}

s32 ConnectWiiSocket(WiiSocket& socket, const InternetAddress& address) {
  int error = socket.native.Connect(address);
  // The system reports the end of an attempt as a success, once; the console never does.
  if (error == 0 && socket.connecting) error = EISCONN;
  // Start: EINPROGRESS, so true. Later a success, turned into EISCONN above, so false.
  socket.connecting = error == EINPROGRESS || error == EALREADY;
  if (error == 0) socket.peer = address;
  return SocketResult(error);
}

s32 ReconnectWiiSocket(WiiSocket& socket, u16 port) {
  constexpr int kPatience = 10'000;
  if (!socket.peer || socket.type != platform::kStreamSocket) return kBadRequest;
  const InternetAddress address{socket.peer->host, port};
  int error = 0;
  Socket fresh(platform::SocketFamily::IPv4, platform::kStreamSocket, 0, error);
  if (error == 0) error = fresh.Connect(address);
  if (error == EINPROGRESS) {
    if (!fresh.WaitFor(Socket::kWriteNormal, kPatience)) return SetLastSocketError(kTimedOut);
    error = ErrorOfSettledConnect(fresh);
  }
  if (error == 0) {
    // The old connection is replaced only now, so a failed attempt leaves it in place.
    socket.native = std::move(fresh);
    socket.peer = address;
    socket.guestNonBlocking = false;
  }
  return SocketResult(error);
}

s32 LastSocketError() { return g_lastSocketError; }

s32 SetLastSocketError(s32 code) { return g_lastSocketError = code; }

s32 SocketResult(int error, s32 value, bool transfer) {
  SetLastSocketError(error == 0 ? 0 : TranslateSocketError(error, transfer));
  return error == 0 ? value : g_lastSocketError;
}

}  // namespace NetworkHle
