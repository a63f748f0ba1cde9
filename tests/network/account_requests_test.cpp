// Requests to the account server are sent in one piece, however the game writes them.
#include "network/account_requests.h"

#include <gtest/gtest.h>

namespace {

using namespace NetworkHle;

// Writes the pieces. What went out, with "|" behind each write, and "+" for a piece that was held.
std::string Write(const std::vector<std::string>& pieces) {
  WiiSocket socket;
  // The port matters: the same bytes to another port are not held, as the next test shows. The
  // socket is used for all pieces because what was held must be found again at the next call;
  // gathered is read only after Replaced.
  socket.peer = {0x7F000001, 80};
  std::string sent, gathered;
  for (const std::string& piece : pieces) {
    switch (PreparePlainNasTcpWrite(socket, AsBytes(piece), gathered)) {
      case AccountWrite::Unchanged: sent += piece + "|"; break;
      case AccountWrite::Held: sent += "+"; break;
      case AccountWrite::Replaced: sent += gathered + "|"; break;
    }
  }
  return sent;
}

TEST(AccountRequests, LeaveWhole) {
  const std::string begin = "POST /ac HTTP/1.0\r\n";
  const std::string end = "\r\n\r\n";
  // The first piece decides: "POST /ac" without its space is passed on, and so is the space that
  // follows. A held request goes out once its head and the stated body are there: 010 means ten,
  // so five and five bytes complete it, and the extra x goes along. Without a length, the empty
  // line ends it. Contradicting, malformed or overflowing lengths are sent at once. 2^64-1 still
  // fits 64 bits, so that request is held, but goes out incomplete after 16384 more bytes.
  const struct {
    std::vector<std::string> pieces;
    std::string sent;
  } cases[] = {
      {{"GET /ac ", "x"}, "GET /ac |x|"},
      {{"POST /ac", " "}, "POST /ac| |"},
      {{begin, "\r\n", "next"}, "+" + begin + "\r\n|next|"},
      {{begin + "Content-Length: 010", end + "12345", "67890x", "y"},
       "++" + begin + "Content-Length: 010" + end + "1234567890x|y|"},
      {{begin + "content-length:1\r\nCONTENT-LENGTH:\t1 ", end, "a"},
       "++" + begin + "content-length:1\r\nCONTENT-LENGTH:\t1 " + end + "a|"},
      // Whatever is wrong with it, the server shall say so.
      {{begin + "content-length: 9z" + end}, begin + "content-length: 9z" + end + "|"},
      {{begin + "content-length: 5\r\ncontent-length: 6" + end},
       begin + "content-length: 5\r\ncontent-length: 6" + end + "|"},
      {{begin + "content-length: 99999999999999999999" + end},
       begin + "content-length: 99999999999999999999" + end + "|"},
      {{begin + "content-length: 18446744073709551615" + end, std::string(16384, 'b')},
       "+" + begin + "content-length: 18446744073709551615" + end + std::string(16384, 'b') + "|"},
  };
  for (const auto& [pieces, sent] : cases) EXPECT_EQ(Write(pieces), sent) << pieces[0];
}

TEST(AccountRequests, GoToTheAccountServerOnly) {
  std::string pending, gathered;
  // The account server's connection would hold these bytes, so Unchanged can come only from the
  // host name, the missing peer or the port. Upper case in the host name makes no difference.
  const auto data = AsBytes("POST /ac x");
  EXPECT_EQ(PrepareNasSslWrite("other.example", pending, data, gathered), AccountWrite::Unchanged);
  EXPECT_EQ(PrepareNasSslWrite("NAS.example", pending, data, gathered), AccountWrite::Held);
  WiiSocket socket;
  EXPECT_EQ(PreparePlainNasTcpWrite(socket, data, gathered), AccountWrite::Unchanged);
  socket.peer = {0x7F000001, 8080};
  EXPECT_EQ(PreparePlainNasTcpWrite(socket, data, gathered), AccountWrite::Unchanged);
  EXPECT_FALSE(IsTinselbackPlaintextSslHost("nas.example"));
}

}  // namespace
