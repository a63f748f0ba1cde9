/*
 * Runs TLS with OpenSSL over a socket that never waits by itself. The library works on two memory
 * buffers and doesn't touch the socket: SendPending carries what it wrote to the socket, and
 * ReceiveMore feeds it what arrived. Handshake and reading repeat these steps until the library
 * has enough, within one deadline. The two functions at the end use the same sending and receiving
 * for connections without encryption.
 */
#include "network/tls_client.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <cerrno>

#include "platform/precise_sleep.h"

namespace NetworkHle {
namespace {

using platform::Socket;
using platform::Transfer;

constexpr int kPatience = 15'000;  // milliseconds for each piece
constexpr int kHandshakePatience = 30'000;
constexpr size_t kPieceSize = 16384;

// Widened before multiplying: 15'000 ms are 15'000'000'000 ns, too many for 32 bits.
s64 DeadlineIn(int milliseconds) { return platform::SteadyNanos() + s64{milliseconds} * 1'000'000; }

int PatienceUntil(s64 deadline) {
  const s64 left = (deadline - platform::SteadyNanos()) / 1'000'000;
  // One wait lasts 15 seconds at most, even with 30 left for a handshake. A deadline that has
  // passed gives 0, never a negative time.
  return static_cast<int>(std::clamp<s64>(left, 0, kPatience));
}

bool IsWaiting(int error) { return error == EAGAIN || error == EWOULDBLOCK; }

// What was sent before the socket failed or the time was over.
Transfer SendUntil(Socket& socket, std::span<const u8> bytes, s64 deadline) {
  Transfer total;
  while (total.count < bytes.size()) {
    const Transfer sent = socket.Send(bytes.subspan(total.count));
    total.count += sent.count;
    if (sent.error == 0) continue;
    // The host may take only a part, so the loop goes on behind it. If the wait runs out, the
    // waiting error itself is reported, next to the count that did go out.
    if (!IsWaiting(sent.error) || !socket.WaitFor(Socket::kWriteNormal, PatienceUntil(deadline))) {
      total.error = sent.error;
      break;
    }
  }
  return total;
}

s32 ReceiveUntil(Socket& socket, std::span<u8> bytes, s64 deadline) {
  Transfer received = socket.Receive(bytes);
  if (IsWaiting(received.error) && socket.WaitFor(Socket::kReadNormal, PatienceUntil(deadline))) {
    received = socket.Receive(bytes);
  }
  if (received.error != 0) return kTlsReceiveFailed;
  // No bytes and no error means that the other end has closed.
  return received.count == 0 ? s32{kTlsClosed} : static_cast<s32>(received.count);
}

SSL_CTX* Settings() {
  // Made on first use and shared by all connections. With SSL_VERIFY_PEER the handshake fails if
  // the server's certificate can't be verified.
  static SSL_CTX* const settings = [] {
    SSL_CTX* const made = SSL_CTX_new(TLS_client_method());
    SSL_CTX_set_min_proto_version(made, TLS1_2_VERSION);
    SSL_CTX_set_default_verify_paths(made);
    SSL_CTX_set_verify(made, SSL_VERIFY_PEER, nullptr);
    return made;
  }();
  return settings;
}

void ExpectHost(SSL* connection, const std::string& name) {
  // A numeric address is compared with the addresses in the certificate. It isn't sent as server
  // name, because that extension takes names only.
  if (platform::ParseInternetHost(name)) {
    X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(connection), name.c_str());
  } else {
    SSL_set1_host(connection, name.c_str());
    SSL_set_tlsext_host_name(connection, name.c_str());
  }
}

s32 ReasonOfRefusal(const SSL* connection) {
  const long reason = SSL_get_verify_result(connection);
  const bool wrongName =
      reason == X509_V_ERR_HOSTNAME_MISMATCH || reason == X509_V_ERR_IP_ADDRESS_MISMATCH;
  return wrongName ? kTlsWrongName : kTlsFailed;
}

}  // namespace

void TlsClient::Deleter::operator()(ssl_st* connection) const { SSL_free(connection); }

TlsClient::TlsClient(const std::string& hostName) : connection_(SSL_new(Settings())) {
  SSL* const connection = connection_.get();
  // The connection owns both buffers from here, the first for reading and the second for writing,
  // and SSL_free releases them with it.
  SSL_set_bio(connection, BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
  SSL_set_connect_state(connection);
  ExpectHost(connection, hostName);
}

s32 TlsClient::ShakeHands(Socket& socket) {
  constexpr int kMostPieces = 128;
  const s64 deadline = DeadlineIn(kHandshakePatience);
  for (int pieces = 0; !ready_; ++pieces) {
    // SSL_get_error also looks at the thread's error queue, so an old entry would distort its
    // answer.
    ERR_clear_error();
    const int result = SSL_do_handshake(connection_.get());
    const int reason = SSL_get_error(connection_.get(), result);
    // Also when it failed: the server learns why.
    const bool sent = SendPending(socket, deadline);
    ready_ = result == 1;
    // An empty read buffer shows up as SSL_ERROR_WANT_READ, the only reason to go on.
    if (!ready_ && reason != SSL_ERROR_WANT_READ) return ReasonOfRefusal(connection_.get());
    if (!sent) return kTlsNoConnection;
    if (ready_) break;
    // Ends a handshake that isn't done after 128 received pieces, even if time is left.
    if (pieces == kMostPieces) return kTlsFailed;
    if (const s32 received = ReceiveMore(socket, deadline); received < 0) return received;
  }
  return 0;
}

s32 TlsClient::Read(Socket& socket, std::span<u8> bytes) {
  const s64 deadline = DeadlineIn(kPatience);
  for (;;) {
    ERR_clear_error();
    size_t count = 0;
    const int result = SSL_read_ex(connection_.get(), bytes.data(), bytes.size(), &count);
    if (result == 1) return static_cast<s32>(count);
    const int reason = SSL_get_error(connection_.get(), result);
    if (reason == SSL_ERROR_ZERO_RETURN) return kTlsClosed;
    if (reason != SSL_ERROR_WANT_READ) return kTlsFailed;
    // Reading can produce answers of the protocol's own, which have to leave before more is
    // awaited.
    if (!SendPending(socket, deadline)) return kTlsNoConnection;
    if (const s32 received = ReceiveMore(socket, deadline); received < 0) return received;
  }
}

s32 TlsClient::Write(Socket& socket, std::span<const u8> bytes) {
  // 40000 bytes go out as 16384, 16384 and 7232, each with 15 seconds of its own.
  for (size_t at = 0; at < bytes.size(); at += kPieceSize) {
    const auto piece = bytes.subspan(at, std::min(kPieceSize, bytes.size() - at));
    ERR_clear_error();
    size_t count = 0;
    if (SSL_write_ex(connection_.get(), piece.data(), piece.size(), &count) != 1) {
      return kTlsFailed;
    }
    if (!SendPending(socket, DeadlineIn(kPatience))) return kTlsNoConnection;
  }
  return static_cast<s32>(bytes.size());
}

bool TlsClient::SendPending(Socket& socket, s64 deadline) {
  BIO* const written = SSL_get_wbio(connection_.get());
  char* bytes = nullptr;
  const long size = BIO_get_mem_data(written, &bytes);
  if (size > 0) outgoing_.append(bytes, static_cast<size_t>(size));
  (void)BIO_reset(written);
  const std::span<const u8> all(reinterpret_cast<const u8*>(outgoing_.data()), outgoing_.size());
  // What didn't go out stays at the front and later bytes queue behind it, since the other end
  // can't decrypt a stream with a gap.
  outgoing_.erase(0, SendUntil(socket, all, deadline).count);
  return outgoing_.empty();
}

s32 TlsClient::ReceiveMore(Socket& socket, s64 deadline) {
  u8 piece[kPieceSize];
  const s32 count = ReceiveUntil(socket, piece, deadline);
  // BIO_write copies, so the local buffer may go. Half a record stays with the library until the
  // rest arrives.
  if (count > 0) BIO_write(SSL_get_rbio(connection_.get()), piece, count);
  return count;
}

Transfer SendAll(Socket& socket, std::span<const u8> bytes) {
  return SendUntil(socket, bytes, DeadlineIn(kPatience));
}

s32 ReceiveSome(Socket& socket, std::span<u8> bytes) {
  return ReceiveUntil(socket, bytes, DeadlineIn(kPatience));
}

}  // namespace NetworkHle
