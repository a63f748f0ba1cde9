// The game's encrypted connections to real servers, honest ones and others.
#include <chrono>
#include <optional>

#include "tests/network/network_console.h"
#include "tests/support/server_process.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_certificates.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// These tests run the game's session calls against openssl server processes started on the local
// machine, and check both the answers and the text that passes. A test calls Serve() to start a
// server with a given certificate, then Call() to make a session and attach a connected socket.
// The handshake follows, either asked for outright or brought about by the first send. The suite
// shares one folder and one authority, and the environment must name that authority before the
// process first connects.
class Tls : public NetworkConsole {
 protected:
  // Who is trusted is decided at the process's first connection.
  static void SetUpTestSuite() {
    // Function-local statics are destroyed in reverse order of construction, so building the
    // folder before the authority lets it outlive the authority.
    Folder();
    Authority().Write(Folder() / "trusted.pem");
    setenv("SSL_CERT_FILE", (Folder() / "trusted.pem").c_str(), 1);
  }
  static TemporaryFolder& Folder() {
    static TemporaryFolder folder;
    return folder;
  }
  static const TestCertificate& Authority() {
    static const TestCertificate authority({.name = "Trusted authority", .isAuthority = true});
    return authority;
  }

  // Turns every line round that it gets.
  void Serve(const TestCertificate& certificate, std::vector<std::string> more = {}) {
    certificate.WriteWithKey(Folder() / "server.pem");
    // Port 0 lets the system choose, so the real port is known only from Port() once the server
    // runs. The relative "server.pem" resolves because the process starts in Folder().
    std::vector<std::string> command{"openssl", "s_server",   "-accept", "127.0.0.1:0",
                                     "-cert",   "server.pem", "-rev"};
    command.insert(command.end(), more.begin(), more.end());
    server_.emplace(command, "ACCEPT 127.0.0.1:", Folder().Path());
  }
  // The session's number, its connection open and the hands not yet shaken.
  u32 Call(const std::string& host) {
    const u32 session = static_cast<u32>(NewSession(host));
    EXPECT_EQ(AskSession(2, session, ConnectedTo(server_->Port())), 0);
    return session;
  }

  // Each Serve() replaces the previous server. Call() dereferences this, so Serve() must come
  // first.
  std::optional<ServerProcess> server_;
};

TEST_F(Tls, Talk) {
  Serve(TestCertificate({.name = "game.example", .issuer = &Authority()}));
  const u32 session = Call("game.example");
  EXPECT_EQ(AskSession(3, session), 0);
  EXPECT_EQ(SecureSend(session, "lantern\n"), 8);
  EXPECT_EQ(SecureReceive(session, 4), 4);
  EXPECT_EQ(Text(kData, 4), "nret");
  // The reversed line is "nretnal\n", of which four bytes are left. Asking for 100 returns those
  // four instead of waiting for more.
  EXPECT_EQ(SecureReceive(session, 100), 4);
  EXPECT_EQ(Text(kData, 4), "nal\n");

  // More than a record holds, in both directions.
  const std::string line(40'000, 'x');
  EXPECT_EQ(SecureSend(session, line + "\n"), 40'001);
  s32 total = 0;
  while (total < 40'001) {
    // A TLS record carries at most 16,384 bytes of plain text, so the line needs several, and one
    // receive may return less than was asked for.
    const s32 count = SecureReceive(session, 30'000);
    ASSERT_GT(count, 0);
    total += count;
  }

  EXPECT_EQ(SecureSend(session, "CLOSE\n"), 6);  // which the server understands
  testing::internal::CaptureStderr();
  EXPECT_EQ(SecureReceive(session, 4), -6);
  EXPECT_EQ(SecureReceive(session, 4), -6);
  const std::string log = testing::internal::GetCapturedStderr();
  const std::string closed = "[net] SSL_READ host=game.example FAILED ssl_err=-6 (peer closed)\n";
  EXPECT_NE(log.find(closed), std::string::npos) << log;
  // The first and last match coincide, so the second failing receive repeats the answer -6 but not
  // the log line.
  EXPECT_EQ(log.find(closed), log.rfind(closed));
}

TEST_F(Tls, TrustNobodyWithoutReason) {
  const TestCertificate stranger({.name = "Strange authority", .isAuthority = true});
  const TestCertificate between({.name = "Middle", .issuer = &Authority(), .isAuthority = true});
  const struct {
    const char* what;
    TestCertificate certificate;
    s32 answer;
  } cases[] = {
      {"right", TestCertificate({.name = "game.example", .issuer = &Authority()}), 0},
      {"wrong name", TestCertificate({.name = "gama.example", .issuer = &Authority()}), -9},
      {"expired", TestCertificate({.name = "game.example", .issuer = &Authority(), .daysLeft = -1}),
       -1},
      {"unknown issuer", TestCertificate({.name = "game.example", .issuer = &stranger}), -1},
      {"its own issuer", TestCertificate({.name = "game.example"}), -1},
      {"broken chain", TestCertificate({.name = "game.example", .issuer = &between}), -1},
  };
  for (const auto& [what, certificate, answer] : cases) {
    SCOPED_TRACE(what);
    Serve(certificate);
    const u32 session = Call("game.example");
    // No handshake is asked for here, so the send performs it and returns the verdict on the
    // certificate. Only an accepted one yields the length, 7.
    EXPECT_EQ(SecureSend(session, "secret\n"), answer == 0 ? 7 : answer);
    // There are four session slots and six cases, so each session must end before the next round.
    EXPECT_EQ(AskSession(6, session), 0);
  }
  Serve(cases[0].certificate);
  EXPECT_EQ(AskSession(3, Call("")), -9);
  // Security level 0 makes the server itself willing to speak TLS 1.1, so the refusal comes from
  // the game's side.
  Serve(cases[0].certificate, {"-tls1_1", "-cipher", "ALL:@SECLEVEL=0"});
  EXPECT_EQ(AskSession(3, Call("game.example")), -1);
}

// The server gets the request in one record, the game hears of its own pieces.
TEST_F(Tls, GatherAccountRequests) {
  Serve(TestCertificate({.name = "nas.example", .issuer = &Authority()}), {"-msg", "-tls1_2"});
  const u32 session = Call("nas.example");
  EXPECT_EQ(AskSession(12, session), 0);
  // Each send answers with its own length, although 19 + 21 + 4 = 44 bytes leave together.
  EXPECT_EQ(SecureSend(session, "POST /ac HTTP/1.0\r\n"), 19);
  EXPECT_EQ(SecureSend(session, "content-length: 4\r\n\r\n"), 21);
  EXPECT_EQ(SecureSend(session, "abc\n"), 4);
  ASSERT_GT(SecureReceive(session, 100), 0);
  EXPECT_TRUE(Text(kData, 17).ends_with("ca/ TSOP")) << Text(kData, 17);
  // Of 44 bytes, and 24 that encryption adds.
  const std::string& log = server_->OutputWith("17 03 03 00 44");
  // The first application record in the log must be the one of 0x44 = 68 bytes, which rules out an
  // earlier, smaller one.
  EXPECT_EQ(log.find("17 03 03"), log.find("17 03 03 00 44")) << log;
}

TEST_F(Tls, ComeInFourSessions) {
  for (s32 i = 1; i <= 4; ++i) EXPECT_EQ(NewSession("a"), i);
  testing::internal::CaptureStderr();
  EXPECT_EQ(NewSession("b.example"), -1);
  EXPECT_NE(testing::internal::GetCapturedStderr().find(
                "[net] SSL_NEW host=b.example FAILED: all 4 session slots in use\n"),
            std::string::npos);
  EXPECT_EQ(AskSession(6, 2), 0);
  EXPECT_EQ(AskSession(7, 2), -8);
  EXPECT_EQ(NewSession("a"), 2);
  EXPECT_EQ(AskSession(7, 2), 0);
  EXPECT_EQ(AskSession(2, 2, 17), -5);
  EXPECT_EQ(Socket(20, {}), -8);
  EXPECT_EQ(AskSession(3, 0), -8);
  EXPECT_EQ(AskSession(3, 5), -8);
  // Slot 2 is taken again but has no connection, hence -5 and not the -8 of numbers without a
  // session.
  EXPECT_EQ(AskSession(3, 2), -5);
  EXPECT_EQ(AskSession(20, 0), 0);
  EXPECT_EQ(AskSession(16, 2), -1);

  // A session ends with its socket.
  const u32 fd = NewSocket();
  EXPECT_EQ(AskSession(2, 3, fd), 0);
  PutWords(kInput, {3});
  // Eight bytes from 0x97FFFFFC would end at 0x98000004, and the call is refused.
  EXPECT_EQ(AskSecure(4, {{0x97FFFFFC, 8}}, {{kInput, 4}}), -1);
  EXPECT_EQ(Socket(3, {fd}), 0);
  EXPECT_EQ(AskSession(7, 3), -8);
  for (const u32 session : {1, 2, 4}) EXPECT_EQ(AskSession(6, session), 0);
}

TEST_F(Tls, GiveASilentServerUp) {
  const u32 listener = NewSocket();
  Bind(listener, 0);
  // The system completes connections to a listening socket without an accept, so connecting
  // succeeds while nobody ever answers the handshake.
  Socket(10, {listener, 4});
  const u32 session = static_cast<u32>(NewSession("game.example"));
  EXPECT_EQ(AskSession(2, session, ConnectedTo(PortOf(listener))), 0);
  const auto start = Clock::now();
  EXPECT_EQ(AskSession(3, session), -2);
  const auto took = Clock::now() - start;
  EXPECT_GT(took, 14s);
  EXPECT_LT(took, 18s);
}

}  // namespace
