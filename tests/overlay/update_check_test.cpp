// The release check against small servers on this machine.
#include "overlay/update_check.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "platform/https.h"
#include "tests/support/server_process.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_certificates.h"

namespace {

using namespace std::chrono_literals;
using UpdateCheck::Status;
namespace fs = std::filesystem;

// As the program does at its start: the certificates below use cryptography as well.
[[maybe_unused]] const bool kPrepared = (platform::PrepareHttps(), true);

// Addresses in the results start with this page, while the requests go to the server named in Use.
// Its "owner/game" returns in the path that Ask writes to.
constexpr const char* kPage = "https://github.com/owner/game";

// Gives up after 30 seconds and returns the status as it is, still kChecking, so a stuck check
// fails the caller's expectation instead of hanging the test.
Status Finish() {
  const auto deadline = std::chrono::steady_clock::now() + 30s;
  Status status = UpdateCheck::Get();
  while (status.state == UpdateCheck::kChecking) {
    if (std::chrono::steady_clock::now() > deadline) break;
    std::this_thread::sleep_for(5ms);
    status = UpdateCheck::Get();
  }
  return status;
}

// Finish looks at the state right after CheckNow, so this counts on kChecking being set by then;
// otherwise the result of the check before would be taken for the new one.
Status CheckAgain() {
  std::this_thread::sleep_for(10ms);  // the check before has told its result and still has to end
  UpdateCheck::CheckNow();
  return Finish();
}

// Serves "<folder>/repos/owner/game/releases?per_page=30" as it stands: status line, body and all.
class ReleaseServer : public testing::Test {
 protected:
  // The order is fixed: the authority signs the server's certificate, both files must exist before
  // openssl starts, and only the running server knows its port.
  ReleaseServer() {
    const TestCertificate authority({.name = "Test authority", .isAuthority = true});
    authority.Write(folder_ / "authority.pem");
    TestCertificate({.name = "localhost", .issuer = &authority})
        .WriteWithKey(folder_ / "server.pem");
    server_.emplace(std::vector<std::string>{"openssl", "s_server", "-accept", "127.0.0.1:0",
                                             "-HTTP", "-cert", "server.pem"},
                    "ACCEPT 127.0.0.1:", folder_.Path());
    Use(server_->Port(), folder_ / "authority.pem");
  }

  void Use(u16 port, const std::string& authority) {
    UpdateCheck::UseService({kPage, "localhost:" + std::to_string(port), authority});
  }

  // The query is part of the file's name because openssl takes the whole request path for one. The
  // reply has no length: in HTTP/1.0 the body ends where the connection closes.
  Status Ask(const std::string& body, const std::string& status = "200 OK") {
    WriteFile(folder_ / "repos/owner/game/releases?per_page=30",
              "HTTP/1.0 " + status + "\r\n\r\n" + body);
    return CheckAgain();
  }

  TemporaryFolder folder_;
  // Declared after the folder and so destroyed before it: the server is gone when its files are.
  // It is optional because it can start only after the constructor has written the certificates.
  std::optional<ServerProcess> server_;
};

// A single release without the list around it; some cases send it bare. The space after the colon
// is deliberate variety against the compact "id" before it.
std::string Release(const std::string& tag) { return R"({"id":1,"tag_name": ")" + tag + "\"}"; }

TEST_F(ReleaseServer, JudgesWhatTheServiceLists) {
  const std::string releases = std::string(kPage) + "/releases";
  // The running build counts as 0.1.2. Parts compare as numbers, so 0.1.10 beats it, and the order
  // of the list doesn't matter; of two equal versions the first gives the address. A small "v" is
  // dropped from the version but stays in the address, a capital one stays in both. A number too
  // long for an integer still counts as newer. Control characters vanish, and "/", "$" or "&" are
  // escaped in the address.
  const struct {
    std::string body, status;
    Status wanted;
  } cases[] = {
      {"[" + Release("v0.1.3") + "," + Release("v0.1.1") + "]",
       "200 OK",
       {UpdateCheck::kNewerExists, "0.1.3", releases + "/tag/v0.1.3",
        "A newer build is available"}},
      {"[" + Release("v0.1.1") + "," + Release("v0.1.10") + "," + Release("0.1.10") + "]",
       "200 OK",
       {UpdateCheck::kNewerExists, "0.1.10", releases + "/tag/v0.1.10",
        "A newer build is available"}},
      {Release("0.1.2"),
       "200 OK",
       {UpdateCheck::kUpToDate, "0.1.2", releases + "/tag/0.1.2", "This is the latest build"}},
      {Release("1.0.0-rc1"),
       "200 OK",
       {UpdateCheck::kNewerExists, "1.0.0-rc1", releases + "/tag/1.0.0-rc1",
        "A newer build is available"}},
      {Release("V0.1.3"),
       "200 OK",
       {UpdateCheck::kNewerExists, "V0.1.3", releases + "/tag/V0.1.3",
        "A newer build is available"}},
      {Release("99999999999999999999.0/../$(id)&\x01"),
       "200 OK",
       {UpdateCheck::kNewerExists, "99999999999999999999.0/../$(id)&",
        releases + "/tag/99999999999999999999.0%2F..%2F%24%28id%29%26",
        "A newer build is available"}},
      {"[]", "200 OK", {UpdateCheck::kFailed, "", releases, "no release published yet"}},
      {"no list \"tag_name\": \"cut",
       "200 OK",
       {UpdateCheck::kFailed, "", releases, "unexpected reply from GitHub"}},
      {"[]", "404 Not Found", {UpdateCheck::kFailed, "", "", "HTTP 404 (repository not found)"}},
      {"[]", "403 Forbidden", {UpdateCheck::kFailed, "", "", "HTTP 403"}},
      // Only the first megabyte counts.
      {Release("0.2") + std::string(5 << 20, ' ') + Release("0.3"),
       "200 OK",
       {UpdateCheck::kNewerExists, "0.2", releases + "/tag/0.2", "A newer build is available"}},
  };
  for (const auto& [body, status, wanted] : cases) {
    const Status got = Ask(body, status);
    // One body is over five megabytes long, so a failure shows only its start.
    SCOPED_TRACE(body.substr(0, 60));
    EXPECT_EQ(got.state, wanted.state);
    EXPECT_EQ(got.latestVersion, wanted.latestVersion);
    EXPECT_EQ(got.releaseUrl, wanted.releaseUrl);
    EXPECT_EQ(got.detail, wanted.detail);
  }
}

TEST_F(ReleaseServer, BelievesNoStranger) {
  Use(server_->Port(), "");  // nobody vouches for it among the system's authorities
  // The server would offer 9.9 as a newer release; the failure shows that its reply didn't count.
  EXPECT_EQ(Ask(Release("9.9")).detail, "request failed (error 60, offline?)");
  UpdateCheck::UseService({"", "localhost:1", ""});
  EXPECT_EQ(CheckAgain().detail, "repository URL not configured");
}

// It takes the call and says nothing, or says too little.
TEST_F(ReleaseServer, NobodyWaitsForASilentService) {
  // Non-blocking, so that the counting loop at the end stops at an empty queue instead of waiting
  // for another caller.
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  // The port is still zero here, so the system chooses one, and getsockname fetches it.
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
  // The system completes connections by itself and queues them. The client gets through although
  // nobody accepts, and further calls would wait in the queue to be counted.
  ASSERT_EQ(listen(listener, 4), 0);
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  Use(ntohs(address.sin_port), folder_ / "authority.pem");

  std::this_thread::sleep_for(10ms);
  setenv("OXBARROW_KELVANE_CHECK_UPDATES", "1", 1);
  const auto start = std::chrono::steady_clock::now();
  UpdateCheck::Start();
  for (int i = 0; i < 100; ++i) {
    UpdateCheck::CheckNow();  // no second one beside the first
    UpdateCheck::Get();
  }
  // Neither starting nor asking may wait for the network, or the game would stand still with it.
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
  EXPECT_EQ(Finish().detail, "request failed (error 28, offline?)");
  const auto took = std::chrono::steady_clock::now() - start;
  // The lower limit shows that the check really waited for an answer, the upper one that it gives
  // up by itself.
  EXPECT_GT(took, 7s);
  EXPECT_LT(took, 12s);
  int calls = 0;
  while (accept4(listener, nullptr, nullptr, SOCK_CLOEXEC) >= 0) ++calls;
  EXPECT_EQ(calls, 1);
  close(listener);
}

// At whatever point of the conversation the player leaves the game.
TEST_F(ReleaseServer, DoesNotDisturbTheEndOfTheProgram) {
  // Also leaves the reply in the folder, which the requests of the child processes below then get.
  Ask(Release("0.2"));
  // Each round runs in a child process that exits 0, 0.5, 1 and so on up to 19.5 milliseconds
  // after the check began. std::exit runs the static destructors while the check may still be
  // busy; a crash there would change the exit code.
  for (int i = 0; i < 40; ++i) {
    EXPECT_EXIT(
        {
          UpdateCheck::CheckNow();
          std::this_thread::sleep_for(std::chrono::microseconds(500 * i));
          std::exit(0);
        },
        testing::ExitedWithCode(0), "")
        << i;
  }
}

TEST_F(ReleaseServer, AsksNobodyWhenSwitchedOff) {
  setenv("OXBARROW_KELVANE_CHECK_UPDATES", "0", 1);
  UpdateCheck::Start();
  const Status status = UpdateCheck::Get();
  EXPECT_EQ(status.state, UpdateCheck::kDisabled);
  EXPECT_EQ(status.detail, "disabled in Config.toml ([kelvane] check_updates)");
  // The switch only governs Start; a check that is asked for still runs.
  EXPECT_EQ(Ask(Release("0.2")).state, UpdateCheck::kNewerExists);
}

// The system's opener is called without a shell, with the address as one word.
TEST_F(ReleaseServer, OpensThePageOfTheRelease) {
  // Every argument is followed by a bar, so a split address would show more than one. The file
  // gets its final name only when complete, because the loop below waits for nothing but its
  // existence.
  WriteFile(folder_ / "bin/xdg-open", "#!/bin/sh\nprintf '%s|' \"$@\" > \"" +
                                          (folder_ / "opened").string() + ".new\"\nmv \"" +
                                          (folder_ / "opened").string() + ".new\" \"" +
                                          (folder_ / "opened").string() + "\"\n");
  fs::permissions(folder_ / "bin/xdg-open", fs::perms::owner_all);
  // The script's folder comes first and hides a real xdg-open; the rest of the path stays, since
  // the script needs mv.
  setenv("PATH", ((folder_ / "bin").string() + ":" + getenv("PATH")).c_str(), 1);
  Ask(Release("v0.3 beta"));
  UpdateCheck::OpenDownloadPage();
  for (int i = 0; i < 500 && !fs::exists(folder_ / "opened"); ++i)
    std::this_thread::sleep_for(10ms);
  EXPECT_EQ(ReadFile(folder_ / "opened"), std::string(kPage) + "/releases/tag/v0.3%20beta|");
}

}  // namespace
