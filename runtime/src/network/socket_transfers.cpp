/*
 * Moves data between the game's buffers and the host's sockets. Both directions check the buffers,
 * find the socket, try the transfer at once and turn the outcome into a byte count or a code that
 * is also kept as the last error. Receiving may wait once for data. Sending without a destination
 * first goes through PreparePlainNasTcpWrite, which can hold the bytes back or put others in their
 * place.
 */
#include "network/socket_transfers.h"

#include <algorithm>
#include <cerrno>

#include "guest_memory.h"
#include "network/account_requests.h"
#include "network/socket_address.h"
#include "network/socket_table.h"
#include "network/tls_client.h"

namespace NetworkHle {
namespace {

using platform::Socket;
using platform::Transfer;
using RuntimeHle::IoVector;

// The words that tell how: socket and flags, and for sending a destination.
enum Offset : u32 { kSocket = 0, kFlags = 4, kHasDestination = 8, kDestination = 12 };
enum Flag : u32 { kOutOfBand = 1, kPeek = 2, kDontWait = 4 };

constexpr s32 kNothingThere = -6;

bool IsWaiting(const Transfer& transfer) {
  return transfer.error == EAGAIN || transfer.error == EWOULDBLOCK;
}

// An empty buffer passes whatever its address is, and Bytes doesn't look that address up either.
bool IsGuestData(const IoVector& data) { return data.length == 0 || Accepts(data, data.length); }

std::span<u8> Bytes(const IoVector& data) {
  if (data.length == 0) return {};
  return {Memory::GetPointer(data.address, data.length), data.length};
}

// A datagram socket isn't told that nobody listens at the other end. The system tells of it once,
// in place of the next transfer, so that one is tried again.
template <typename Try>
Transfer WithoutResets(const WiiSocket& socket, Try transfer) {
  // With ECONNREFUSED on a datagram socket the second result counts, whatever it is. Stream
  // sockets keep the first.
  const Transfer first = transfer();
  const bool isReset = socket.type == platform::kDatagramSocket && first.error == ECONNREFUSED;
  return isReset ? transfer() : first;
}

// Whether a failure deserves a line: a code that the last line didn't tell already.
bool IsNews(s32 code, s32& lastLogged) {
  // Only the latest logged code is remembered, so A, A, B, A gives three lines. kNothingThere
  // neither gives a line nor replaces that code.
  if (code == kNothingThere || code == lastLogged) return false;
  lastLogged = code;
  return true;
}

}  // namespace

s32 ReceiveFrom(const GuestVectors& vectors) {
  constexpr int kPatience = 1000;
  const IoVector how = VectorAt(vectors.in, 0);
  const IoVector data = VectorAt(vectors.io, 0), source = VectorAt(vectors.io, 1);
  if (vectors.io.empty() || !Accepts(how, 8) || !IsGuestData(data)) return kBadRequest;
  const u32 fd = WordAt(how, kSocket), flags = WordAt(how, kFlags);
  WiiSocket* const socket = GetWiiSocket(fd);
  if (!socket) return kBadSocket;

  const platform::TransferFlags native{(flags & kOutOfBand) != 0, (flags & kPeek) != 0};
  // The second buffer is optional; one that can't hold an address means that the game doesn't ask
  // for the sender.
  const bool wantsSource = Accepts(source, kSocketAddressSize);
  platform::InternetAddress from;
  Transfer received =
      WithoutResets(*socket, [&] { return socket->native.Receive(Bytes(data), native, &from); });
  // The host's socket doesn't wait, so a blocking receive is imitated here, for streams only.
  // After a second without data the first result stands, and the game gets its code.
  const bool mayWait = !wantsSource && socket->type == platform::kStreamSocket &&
                       !socket->guestNonBlocking && (flags & kDontWait) == 0;
  if (IsWaiting(received) && mayWait && socket->native.WaitFor(Socket::kReadNormal, kPatience)) {
    // Needs no sender's address, as waiting is ruled out when the game wants one.
    received = socket->native.Receive(Bytes(data), native);
  }
  const s32 result = SocketResult(received.error, static_cast<s32>(received.count), true);
  if (received.error == 0) {
    if (wantsSource) WriteWiiSockAddr(source, from);
  } else if (IsNews(result, socket->lastLoggedReceiveError)) {
    NetFail("recv failed fd=%u host=%d wii=%d", fd, received.error, result);
  }
  return result;
}

s32 SendTo(const GuestVectors& vectors) {
  const IoVector data = VectorAt(vectors.in, 0), how = VectorAt(vectors.in, 1);
  // The first 12 bytes are needed in any case. The destination behind them is checked only once
  // the word at 8 says that there is one.
  if (!Accepts(how, kDestination) || !IsGuestData(data)) return kBadRequest;
  const bool hasDestination = WordAt(how, kHasDestination) != 0;
  if (hasDestination && !Accepts(how, kDestination + kSocketAddressSize)) return kBadRequest;
  const u32 fd = WordAt(how, kSocket);
  WiiSocket* const socket = GetWiiSocket(fd);
  if (!socket) return kBadSocket;

  const platform::TransferFlags flags{.outOfBand = (WordAt(how, kFlags) & kOutOfBand) != 0};
  std::span<const u8> bytes = Bytes(data);
  // Declared out here because `bytes` may point into it until the log line below.
  std::string gathered;
  Transfer sent;
  if (hasDestination) {
    const platform::InternetAddress destination = ReadWiiSockAddr(how, kDestination);
    sent = WithoutResets(*socket, [&] { return socket->native.Send(bytes, flags, &destination); });
  } else {
    const AccountWrite plan = PreparePlainNasTcpWrite(*socket, bytes, gathered);
    // The game hears that everything went out, though nothing has been sent yet. The last error
    // isn't touched on this path.
    if (plan == AccountWrite::Held) return static_cast<s32>(data.length);
    if (plan == AccountWrite::Replaced) {
      // Most of it counts as sent already, so the rest may not get lost on the way.
      bytes = AsBytes(gathered);
      sent = SendAll(socket->native, bytes);
    } else {
      sent = WithoutResets(*socket, [&] { return socket->native.Send(bytes, flags); });
    }
  }
  // Gathered bytes can outnumber those of this request: if 700 go out for a request of 100, the
  // game is told 100.
  const u64 count = std::min<u64>(sent.count, data.length);
  const s32 result = SocketResult(sent.error, static_cast<s32>(count), true);
  if (sent.error != 0 && IsNews(result, socket->lastLoggedSendError)) {
    NetFail("send failed fd=%u size=%zu host=%d wii=%d", fd, bytes.size(), sent.error, result);
  }
  return result;
}

}  // namespace NetworkHle
