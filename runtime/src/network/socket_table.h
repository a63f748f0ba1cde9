// The game's sockets. The console numbers them from 0; each stands for one of the host's.
//
// Main thread, as everything that the game asks of the network.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>

#include "network/console_errors.h"
#include "platform/socket.h"

namespace NetworkHle {

struct WiiSocket {
  platform::Socket native;
  u32 id = 0;  // tells it from later ones of the same number
  int type = platform::kStreamSocket;
  bool guestNonBlocking = false;     // as the game sees it; the host's never waits by itself
  bool connecting = false;           // an attempt is under way
  std::array<s32, 4> keptOptions{};  // set by the game, without effect here
  // Who waits for a connection keeps a copy: true when the game has shut down sending meanwhile.
  std::shared_ptr<bool> attemptsEnded = std::make_shared<bool>(false);
  std::optional<platform::InternetAddress> peer;  // of a connection that was there at once
  std::string accountRequest;                     // gathered until it is whole
  s32 lastLoggedSendError = 0;
  s32 lastLoggedReceiveError = 0;
};

// The lowest free number, or kNoSocketLeft.
s32 AddWiiSocket(platform::Socket native, int type);
// Null, and the last error says so, when the game has no such socket.
WiiSocket* GetWiiSocket(u32 fd);
// Closes it, and the secure session over it. 0 or kBadSocket.
s32 DeleteWiiSocket(u32 fd);
void CleanupAllWiiSockets();

s32 ConnectWiiSocket(WiiSocket& socket, const platform::InternetAddress& address);
// A new connection to the same host takes the place of the old one. Waits up to ten seconds.
s32 ReconnectWiiSocket(WiiSocket& socket, u16 port);

// The code of the last operation on a socket, which the game can ask for afterwards.
s32 LastSocketError();
s32 SetLastSocketError(s32 code);  // gives it back
// Turns the host's error into the answer, and remembers it. `value` when there is none.
s32 SocketResult(int error, s32 value = 0, bool transfer = false);

}  // namespace NetworkHle
