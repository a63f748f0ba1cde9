/*
 * Serves up to four secure sessions, each found by the number in the first io buffer and tied to a
 * game socket by its connect request. Reading and writing complete the handshake themselves if the
 * game hasn't asked for it, then go through the TLS client, or straight to the socket when the
 * session was rerouted to plain text. Results land in the first input buffer. A session lasts
 * until the game shuts it down or its socket is closed.
 */
#include "network/ssl_sessions.h"

#include <array>

#include "guest_memory.h"
#include "network/account_requests.h"
#include "network/socket_table.h"
#include "network/tls_client.h"

namespace NetworkHle {
namespace {

using RuntimeHle::IoVector;

constexpr s32 kBadSession = -8;

struct SslSession {
  bool inUse = false;
  bool plaintext = false;  // over a connection without encryption
  std::string hostName;
  std::optional<u32> socket;  // the game's
  std::optional<TlsClient> tls;
  std::string accountRequest;  // gathered until it is whole
  bool failureLogged = false;
  s32 lastLoggedReadError = 0;
  s32 lastLoggedWriteError = 0;

  const char* Host() const { return hostName.empty() ? "?" : hostName.c_str(); }
};

// The game counts them from 1.
std::array<SslSession, 4>& Sessions() {
  static auto& sessions = *new std::array<SslSession, 4>;
  return sessions;
}

// ---- Over the session's socket

s32 Shake(SslSession& session, platform::Socket& socket) {
  // Without encryption there is nothing to agree on. Otherwise this may be called again and again:
  // a client whose handshake is complete gives 0 at once.
  if (session.plaintext) return 0;
  if (session.hostName.empty()) return kTlsWrongName;
  if (!session.tls) session.tls.emplace(session.hostName);
  const s32 result = session.tls->ShakeHands(socket);
  if (result != 0) session.tls.reset();  // the next attempt starts afresh
  return result;
}

// Gives 0 only when the socket is there and the session is either plain or has a finished client.
// SslRead and SslWrite rely on that. A failure is logged once in a session's life.
s32 SslHandshake(SslSession& session) {
  WiiSocket* const socket = session.socket ? GetWiiSocket(*session.socket) : nullptr;
  const s32 result = socket ? Shake(session, socket->native)
                            : s32{session.hostName.empty() ? kTlsWrongName : kTlsNoConnection};
  if (result != 0 && !session.failureLogged) {
    session.failureLogged = true;
    NetFail("ssl handshake FAILED host=%s ssl_err=%d", session.Host(), result);
  }
  return result;
}

s32 SslRead(SslSession& session, std::span<u8> bytes) {
  // The handshake isn't tried for an empty buffer.
  if (bytes.empty()) return kTlsClosed;
  if (const s32 failure = SslHandshake(session)) return failure;
  // No test for null is needed: the handshake just found this socket.
  platform::Socket& socket = GetWiiSocket(*session.socket)->native;
  return session.plaintext ? ReceiveSome(socket, bytes) : session.tls->Read(socket, bytes);
}

s32 SslWrite(SslSession& session, std::span<const u8> bytes) {
  if (bytes.empty()) return kTlsClosed;
  if (const s32 failure = SslHandshake(session)) return failure;
  platform::Socket& socket = GetWiiSocket(*session.socket)->native;
  if (!session.plaintext) return session.tls->Write(socket, bytes);
  // All or nothing for the caller: a part that went out before an error isn't reported.
  return SendAll(socket, bytes).error == 0 ? static_cast<s32>(bytes.size()) : s32{kTlsNoConnection};
}

// ---- The game's requests

s32 NewSession(const GuestVectors& vectors) {
  const IoVector name = VectorAt(vectors.io, 1);
  const std::string hostName = ReadGuestCString(name.address, name.length);
  for (size_t i = 0; i < Sessions().size(); ++i) {
    if (Sessions()[i].inUse) continue;
    // Clears the slot before use, so that nothing of an earlier session carries over.
    Sessions()[i] = SslSession{};
    Sessions()[i].inUse = true;
    Sessions()[i].hostName = hostName;
    // Slot 0 is session 1, which keeps 0 free to mean no session.
    return static_cast<s32>(i + 1);
  }
  NetFail("SSL_NEW host=%s FAILED: all %zu session slots in use",
          hostName.empty() ? "?" : hostName.c_str(), Sessions().size());
  return kTlsFailed;
}

// A product may have services without certificates.
s32 RerouteToPlaintext(SslSession& session, WiiSocket& socket) {
  constexpr u16 kSecurePort = 443, kPlainPort = 80;
  // Encryption is the rule. It is dropped only if the peer is known, its port is 443, the host
  // name is on the list, and a new connection to port 80 of the same host succeeds.
  session.plaintext = false;
  if (!socket.peer || socket.peer->port != kSecurePort ||
      !IsTinselbackPlaintextSslHost(session.hostName)) {
    return 0;
  }
  if (const s32 failure = ReconnectWiiSocket(socket, kPlainPort)) {
    NetFail("SSL_CONNECT host=%s 443->80 plaintext reroute FAILED wii=%d", session.Host(), failure);
    return kTlsNoConnection;
  }
  session.plaintext = true;
  return 0;
}

s32 Connect(SslSession& session, const GuestVectors& vectors) {
  const IoVector number = VectorAt(vectors.io, 1);
  if (!Accepts(number, 4)) return kTlsFailed;
  const u32 fd = WordAt(number, 0);
  WiiSocket* const socket = GetWiiSocket(fd);
  if (!socket) return kTlsNoConnection;
  session.socket = fd;
  // A TLS state belongs to one connection, so a new socket needs a new client.
  session.tls.reset();
  // From here on the socket counts as blocking for the game.
  socket->guestNonBlocking = false;
  return RerouteToPlaintext(session, *socket);
}

s32 Handshake(SslSession& session, const GuestVectors&) { return SslHandshake(session); }

s32 Read(SslSession& session, const GuestVectors& vectors) {
  // The buffer to fill comes second among the input buffers, as the first takes the result.
  const IoVector output = VectorAt(vectors.in, 1);
  if (!Accepts(output, output.length)) return kTlsFailed;
  const s32 result =
      SslRead(session, {Memory::GetPointer(output.address, output.length), output.length});
  // kTlsReceiveFailed gives no line, since a wait that ends without data comes back as that too.
  // Other codes are logged when they differ from the last one logged.
  if (result < 0 && result != kTlsReceiveFailed && result != session.lastLoggedReadError) {
    session.lastLoggedReadError = result;
    NetFail("SSL_READ host=%s FAILED ssl_err=%d%s", session.Host(), result,
            result == kTlsClosed ? " (peer closed)" : "");
  }
  return result;
}

s32 Write(SslSession& session, const GuestVectors& vectors) {
  const IoVector input = VectorAt(vectors.in, 1);
  if (!Accepts(input, input.length)) return kTlsFailed;
  std::span<const u8> bytes(Memory::GetPointer(input.address, input.length), input.length);
  std::string gathered;
  const AccountWrite plan =
      PrepareNasSslWrite(session.hostName, session.accountRequest, bytes, gathered);
  // Held bytes count as written, or the game would send them again.
  if (plan == AccountWrite::Held) return static_cast<s32>(input.length);
  if (plan == AccountWrite::Replaced) bytes = AsBytes(gathered);

  const s32 result = SslWrite(session, bytes);
  if (result < 0 && result != session.lastLoggedWriteError) {
    session.lastLoggedWriteError = result;
    NetFail("SSL_WRITE host=%s size=%zu FAILED ssl_err=%d", session.Host(), bytes.size(), result);
  }
  // The game is told the size of its own buffer, even if other bytes went out: 700 gathered bytes
  // for a write of 100 give 100.
  return result < 0 ? result : static_cast<s32>(input.length);
}

s32 ShutDown(SslSession& session, const GuestVectors&) {
  // Frees the slot only; the game's socket stays open.
  session = SslSession{};
  return 0;
}

s32 Accept(SslSession&, const GuestVectors&) { return 0; }

struct Request {
  u32 first, last;  // codes
  s32 (*answer)(SslSession& session, const GuestVectors& vectors);
};
// The ranges answered by Accept do nothing, yet they still need a valid session. Code 12 acts like
// code 3.
constexpr Request kRequests[] = {
    {2, 2, Connect},  {3, 3, Handshake}, {4, 4, Read},        {5, 5, Write},
    {6, 6, ShutDown}, {7, 11, Accept},   {12, 12, Handshake}, {13, 15, Accept},
};

s32 Answer(u32 code, const GuestVectors& vectors) {
  // Handled before the table, since no session exists yet that could be checked.
  if (code == 1) return NewSession(vectors);
  if (code == 20 || code == 21) return 0;
  for (const Request& known : kRequests) {
    if (code < known.first || code > known.last) continue;
    const IoVector number = VectorAt(vectors.io, 0);
    const u32 session = Accepts(number, 4) ? WordAt(number, 0) : 0;
    // The test for 0 must come before the subtraction. With four slots, 4 leads to index 3, while
    // 0 and 5 are refused.
    if (session == 0 || session > Sessions().size() || !Sessions()[session - 1].inUse) {
      return kBadSession;
    }
    return known.answer(Sessions()[session - 1], vectors);
  }
  return kTlsFailed;
}

}  // namespace

void HandleSslIoctlv(u32 code, const GuestVectors& vectors) {
  const s32 result = Answer(code, vectors);
  WriteWord(VectorAt(vectors.in, 0), 0, static_cast<u32>(result));
}

void ClearSslSessionsForSocket(u32 fd) {
  for (SslSession& session : Sessions()) {
    // A session that was never connected has no socket and so matches no number.
    if (session.inUse && session.socket == fd) session = SslSession{};
  }
}

}  // namespace NetworkHle
