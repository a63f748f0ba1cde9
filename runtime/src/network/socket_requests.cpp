/*
 * Answers the game's socket requests by code. Requests with one buffer each way are looked up in a
 * table that also holds the least buffer sizes, so an answering function can read its fixed words
 * without checking again; requests with lists of buffers go through a switch. A request on a
 * socket finds it by number in the socket table. Where the host is asked, its error passes through
 * SocketResult, which translates it and remembers it for the request that asks for the last error.
 */
#include "network/socket_requests.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "guest_memory.h"
#include "network/interface_options.h"
#include "network/socket_address.h"
#include "network/socket_options.h"
#include "network/socket_poll.h"
#include "network/socket_table.h"
#include "network/socket_transfers.h"

namespace NetworkHle {
namespace {

using RuntimeHle::IoVector;

// The buffers of a request with one of each.
struct Buffers {
  IoVector in;
  IoVector out;
  u32 Word(u32 offset) const { return WordAt(in, offset); }
};

s32 Bind(const Buffers& buffers) {
  WiiSocket* const socket = GetWiiSocket(buffers.Word(0));
  // The address begins at byte 8, here and in Connect, within the 16 bytes that the table demands.
  return socket ? SocketResult(socket->native.Bind(ReadWiiSockAddr(buffers.in, 8))) : kBadSocket;
}

s32 Close(const Buffers& buffers) { return DeleteWiiSocket(buffers.Word(0)); }

s32 Connect(const Buffers& buffers) {
  WiiSocket* const socket = GetWiiSocket(buffers.Word(0));
  return socket ? ConnectWiiSocket(*socket, ReadWiiSockAddr(buffers.in, 8)) : kBadSocket;
}

// The flag is only remembered and never handed to the host, whose socket doesn't wait by itself.
// Setting a word of 4 makes a later query give 4, setting 0 makes it give 0. Other commands are
// answered with 0.
s32 Control(const Buffers& buffers) {
  constexpr u32 kGetFlags = 3, kSetFlags = 4, kNonBlocking = 4;
  WiiSocket* const socket = GetWiiSocket(buffers.Word(0));
  if (!socket) return kBadSocket;
  const u32 command = buffers.Word(4);
  if (command == kSetFlags) socket->guestNonBlocking = (buffers.Word(8) & kNonBlocking) != 0;
  return command == kGetFlags && socket->guestNonBlocking ? s32{kNonBlocking} : 0;
}

// One body for both addresses of a socket, its own and the peer's: the table entry fixes which
// member function is asked. The output stays untouched when the host gives an error.
template <int (platform::Socket::*kAsk)(platform::InternetAddress&) const>
s32 GetName(const Buffers& buffers) {
  WiiSocket* const socket = GetWiiSocket(buffers.Word(0));
  if (!socket) return kBadSocket;
  platform::InternetAddress address;
  const int error = (socket->native.*kAsk)(address);
  if (error == 0) WriteWiiSockAddr(buffers.out, address);
  return SocketResult(error);
}

// The question lies in the output buffer too: socket, level and option at 0, 4 and 8. The value's
// size and the value go behind them at 12 and 16, hence 20 bytes of output in the table and none
// of input.
s32 GetOption(const Buffers& buffers) {
  WiiSocket* const socket = GetWiiSocket(WordAt(buffers.out, 0));
  if (!socket) return kBadSocket;
  s32 value = 0;
  const int error = GetSocketOption(*socket, WordAt(buffers.out, 4), WordAt(buffers.out, 8), value);
  WriteWord(buffers.out, 12, sizeof value);
  WriteWord(buffers.out, 16, static_cast<u32>(value));
  return SocketResult(error);
}

s32 SetOption(const Buffers& buffers) {
  WiiSocket* const socket = GetWiiSocket(buffers.Word(0));
  if (!socket) return kBadSocket;
  // Word 12 is the value's length. The table vouches for 16 bytes only, so the value at 16 to 19
  // needs a check of its own.
  if (buffers.Word(12) < 4 || !Accepts(buffers.in, 20)) return SocketResult(EINVAL);
  return SocketResult(SetSocketOption(*socket, buffers.Word(4), buffers.Word(8),
                                      static_cast<s32>(buffers.Word(16))));
}

s32 Listen(const Buffers& buffers) {
  WiiSocket* const socket = GetWiiSocket(buffers.Word(0));
  return socket ? SocketResult(socket->native.Listen(static_cast<s32>(buffers.Word(4))))
                : kBadSocket;
}

s32 ShutDown(const Buffers& buffers) {
  const u32 direction = buffers.Word(4);
  // Comes before the lookup, so a wrong direction leaves the last error as it was.
  if (direction > 2) return kBadRequest;
  WiiSocket* const socket = GetWiiSocket(buffers.Word(0));
  if (!socket) return kBadSocket;
  if (socket->type == platform::kDatagramSocket) return 0;
  if (socket->type != platform::kStreamSocket) return kBadSocket;
  // Directions 1 and 2 end sending. Holders of the old flag see it turn true, while the socket
  // gets a fresh false one, so that later attempts don't count as ended.
  if (direction != 0) *std::exchange(socket->attemptsEnded, std::make_shared<bool>(false)) = true;
  return SocketResult(socket->native.ShutDown(static_cast<int>(direction)));
}

s32 Create(const Buffers& buffers) {
  constexpr u32 kIPv4 = 2, kIPv6 = 23, kTypes = 6;
  const u32 family = buffers.Word(0), type = buffers.Word(4), protocol = buffers.Word(8);
  // Only the two known families and the types 0 to 5 get as far as the host.
  if ((family != kIPv4 && family != kIPv6) || type >= kTypes) return kBadRequest;
  int error = 0;
  platform::Socket native(
      family == kIPv4 ? platform::SocketFamily::IPv4 : platform::SocketFamily::IPv6,
      static_cast<int>(type), static_cast<int>(protocol), error);
  const s32 result =
      error == 0 ? AddWiiSocket(std::move(native), static_cast<int>(type)) : SocketResult(error);
  if (result < 0) {
    NetFail("SO_SOCKET af=%u type=%u proto=%u failed host=%d wii=%d", family, type, protocol, error,
            result);
  }
  return result;
}

s32 GetHostId(const Buffers&) { return static_cast<s32>(ResolveDefaultInterfaceIp()); }

s32 GetHostByName(const Buffers&) {
  NetFail(
      "SO_GETHOSTBYNAME took the direct path (deferred boundary bypassed); name resolution "
      "failed");
  return -1;
}

s32 GetLastError(const Buffers&) { return LastSocketError(); }

// The address goes to `place` in the answer. 1: the text is one.
template <u32 kPlace>
s32 ParseAddress(const Buffers& buffers) {
  constexpr u32 kLongest = 256;
  // An unusable buffer counts as text that is no address, so the answer is 0 and not kBadRequest.
  // That is why the table gives no least sizes for these requests.
  if (buffers.in.address == 0 || !Accepts(buffers.out, kPlace + 4)) return 0;
  // A length of 0 reads up to 256 characters, 300 is cut to 256, and 12 stays 12.
  const u32 length = buffers.in.length == 0 ? kLongest : std::min(buffers.in.length, kLongest);
  const auto host = platform::ParseInternetHost(ReadGuestCString(buffers.in.address, length));
  if (host) WriteWord(buffers.out, kPlace, *host);
  return host ? 1 : 0;
}

s32 FormatAddress(const Buffers& buffers) {
  if (!Accepts(buffers.in, 12) || buffers.out.length == 0) return 0;
  const u32 host = buffers.Word(8);
  char text[16];
  // The highest byte comes first: 0xC0A80001 becomes 192.168.0.1. The longest text has 15
  // characters, which fits with its closing 0.
  const int size = std::snprintf(text, sizeof text, "%u.%u.%u.%u", host >> 24, host >> 16 & 0xFF,
                                 host >> 8 & 0xFF, host & 0xFF);
  const u32 kept = std::min(static_cast<u32>(size), buffers.out.length - 1);
  text[kept] = 0;
  WriteGuestBytes(buffers.out.address, buffers.out.length, text, kept + 1);
  return 0;
}

s32 Accept(const Buffers&) { return 0; }

struct Request {
  u32 code;
  u32 input, output;  // the least sizes
  s32 (*answer)(const Buffers& buffers);
};
// A size of 0 means no check here, so such a function has to test that buffer itself or leave it
// alone.
constexpr Request kRequests[] = {
    {2, 16, 0, Bind},
    {3, 4, 0, Close},
    {4, 16, 0, Connect},
    {5, 12, 0, Control},
    {6, 4, kSocketAddressSize, GetName<&platform::Socket::PeerAddress>},
    {7, 4, kSocketAddressSize, GetName<&platform::Socket::LocalAddress>},
    {8, 0, 20, GetOption},
    {9, 16, 0, SetOption},
    {10, 8, 0, Listen},
    {11, 8, 12, [](const Buffers& buffers) { return PollWiiSockets(buffers.out); }},
    {14, 8, 0, ShutDown},
    {15, 12, 0, Create},
    {16, 0, 0, GetHostId},
    {17, 0, 0, GetHostByName},
    {20, 0, 0, GetLastError},
    {21, 0, 0, ParseAddress<0>},
    {22, 0, 0, ParseAddress<4>},
    {23, 0, 0, FormatAddress},
    {30, 0, 0, Accept},
    {31, 0, 0, Accept},
};

s32 AskForInterfaceOption(const GuestVectors& vectors) {
  const IoVector question = VectorAt(vectors.in, 0);
  // The option is the second word, so the question needs 8 bytes.
  if (vectors.io.empty() || !Accepts(question, 8)) return kBadRequest;
  GetInterfaceOption(WordAt(question, 4), vectors.io);
  return 0;
}

}  // namespace

s32 HandleIpTopIoctl(const IosScalarRequest& request) {
  const Buffers buffers{{request.input, request.inputLength},
                        {request.output, request.outputLength}};
  for (const Request& known : kRequests) {
    if (request.code != known.code) continue;
    if ((known.input != 0 && !Accepts(buffers.in, known.input)) ||
        (known.output != 0 && !Accepts(buffers.out, known.output))) {
      return kBadRequest;
    }
    return known.answer(buffers);
  }
  return kBadRequest;
}

s32 HandleIpTopIoctlv(u32 code, const GuestVectors& vectors) {
  constexpr s32 kNoAddressInfo = -305;
  switch (code) {
    case 12: return ReceiveFrom(vectors);
    case 13: return SendTo(vectors);
    case 24:
      NetFail(
          "SO_GETADDRINFO took the direct path (deferred boundary bypassed); name resolution "
          "failed");
      return kNoAddressInfo;
    case 27: CleanupAllWiiSockets(); return 0;
    case 28: return AskForInterfaceOption(vectors);
    case 26:
    case 29: return 0;
    default: return kBadRequest;
  }
}

}  // namespace NetworkHle
