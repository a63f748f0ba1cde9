// The client's end of one encrypted connection over a socket.
//
// The server must show a certificate for the host's name, from an issuer that the system trusts. A
// server that falls silent costs 15 seconds, one that shakes hands for ever 30. Main thread.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "platform/socket.h"

struct ssl_st;

namespace NetworkHle {

// The codes in which the console's own library answers. Positive: a number of bytes.
enum TlsCode : s32 {
  kTlsFailed = -1,
  kTlsReceiveFailed = -2,
  kTlsNoConnection = -5,  // no socket, or sending failed
  kTlsClosed = -6,        // by the server
  kTlsWrongName = -9,     // no host name, or the certificate is another host's
};

class TlsClient {
 public:
  explicit TlsClient(const std::string& hostName);

  s32 ShakeHands(platform::Socket& socket);  // 0, also when that is done already
  s32 Read(platform::Socket& socket, std::span<u8> bytes);
  s32 Write(platform::Socket& socket, std::span<const u8> bytes);  // all of them

 private:
  struct Deleter {
    void operator()(ssl_st* connection) const;
  };
  bool SendPending(platform::Socket& socket, s64 deadline);
  s32 ReceiveMore(platform::Socket& socket, s64 deadline);

  std::unique_ptr<ssl_st, Deleter> connection_;
  std::string outgoing_;  // encrypted and not yet sent
  bool ready_ = false;
};

// Plain data under the same rules of patience.
platform::Transfer SendAll(platform::Socket& socket, std::span<const u8> bytes);
s32 ReceiveSome(platform::Socket& socket, std::span<u8> bytes);

}  // namespace NetworkHle
