// Requests to sockets that take long: the game's thread waits, or its callback hears the answer.
#include <chrono>

#include "drifmoor/ios/entries.h"
#include "ios/guest_completions.h"
#include "tests/drifmoor/guest/program.h"
#include "tests/network/network_console.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// What each call of the callback got: the result from r3 and the caller's argument from r4. It is
// global because the callback is a plain function and can't capture anything.
std::vector<std::pair<s32, u32>> g_heard;
const GuestFunction kCallback(0x8040B000, "answer", [](CpuContext* context) {
  g_heard.emplace_back(static_cast<s32>(context->gpr[3]), context->gpr[4]);
});

// Opens the device for each test and sends it requests in two ways. Ask and AskName return the
// answer themselves; requests through func_80194158 name the callback at 0x8040B000, and Heard
// then waits for its answer.
class LongRequests : public NetworkConsole {
 protected:
  void SetUp() override {
    NetworkConsole::SetUp();
    PutText(kInput, "/dev/net/ip/top");
    device_ = static_cast<u32>(func_801938F8(kInput, 0));
  }
  s32 Ask(u32 code, std::initializer_list<u32> input, u32 outputSize = 0) {
    const u32 size = PutWords(kInput, input);
    return static_cast<s32>(
        Call(func_80194290, {device_, code, kInput, size, kOutput, outputSize}));
  }
  s32 AskName(u32 code, const char* name, u32 outputSize) {
    // The request gives 0 as the size of its input, so only the zero byte stored here marks the
    // end of the name.
    StoreText(kInput, name);
    return static_cast<s32>(Call(func_80194290, {device_, code, kInput, 0, kOutput, outputSize}));
  }
  // What the callback hears within five seconds.
  s32 Heard(u32 argument) {
    // Forgets earlier answers, so that only one that arrives from now on counts.
    g_heard.clear();
    for (int i = 0; i < 5000 && g_heard.empty(); ++i) {
      Network_HLE_ProcessCompletions(&registers_);
      NandProcessPendingCallbacks(&registers_, 1);
      usleep(1000);
    }
    EXPECT_EQ(g_heard.size(), 1u);
    // A result that no test expects, so the caller's check fails as well, and the empty list is
    // not read.
    if (g_heard.empty()) return 12345;
    EXPECT_EQ(g_heard[0].second, argument);
    return g_heard[0].first;
  }

  u32 device_ = 0;
  CpuContext registers_{};
  // Declared after the registers it points to, so it is destroyed before them.
  const CpuContextScope scope_{&registers_};
};

TEST_F(LongRequests, AConnectionIsThereWhenItsRequestEnds) {
  const u32 listener = NewSocket();
  // Port 0 lets the system choose a free one, which PortOf then finds out.
  Bind(listener, 0);
  Socket(10, {listener, 4});
  const u16 port = PortOf(listener);
  const u32 fd = NewSocket();
  // The port fills the lower half of the third word: port 80 would give 0x08020050.
  EXPECT_EQ(Ask(4, {fd, 0, 0x08020000u | port, kLoopback}), 0);
  EXPECT_EQ(Send(fd, "hello"), 5);

  const u32 other = NewSocket();
  PutWords(kInput, {other, 0, 0x08020000u | port, kLoopback});
  // The 0 only says that the request was accepted. Its result comes through the callback, together
  // with the 7.
  EXPECT_EQ(Call(func_80194158, {device_, 4, kInput, 16, 0, 0, 0x8040B000, 7}), 0u);
  EXPECT_EQ(Heard(7), 0);
  EXPECT_EQ(Send(other, "hello"), 5);

  // From here on nobody listens at the port, which the next connection needs in order to be
  // refused.
  EXPECT_EQ(Socket(3, {listener}), 0);
  const u32 late = NewSocket();
  EXPECT_EQ(Ask(4, {late, 0, 0x08020000u | port, kLoopback}), -14);  // refused
  // 23 is no socket that this test has opened.
  EXPECT_EQ(Ask(4, {23, 0, 0x08020000u | port, kLoopback}), -8);
  // Two words instead of four: the address is missing.
  EXPECT_EQ(Ask(4, {late, 0}), -28);
}

// Also when the socket is closed right after.
TEST_F(LongRequests, ShuttingDownEndsAConnectionThatIsNotThereYet) {
  const u32 listener = NewSocket();
  Bind(listener, 0);
  // Nobody accepts and the queue is as short as possible, so a few connections are enough to keep
  // later ones waiting.
  Socket(10, {listener, 0});
  const u16 port = PortOf(listener);
  for (int i = 0; i < 3; ++i) Connect(NewSocket(), port);  // its queue is full
  const auto wait = [&](u32 fd) {
    PutWords(kInput, {fd, 0, 0x08020000u | port, kLoopback});
    EXPECT_EQ(Call(func_80194158, {device_, 4, kInput, 16, 0, 0, 0x8040B000, 9}), 0u);
    // No answer yet, which shows that the connection really is pending.
    EXPECT_FALSE(Network_HLE_ProcessCompletions(&registers_));
  };
  for (const bool closes : {false, true}) {
    const u32 fd = NewSocket();
    wait(fd);
    Socket(14, {fd, 0});  // for receiving alone
    EXPECT_FALSE(Network_HLE_ProcessCompletions(&registers_));
    // Only shutting down the sending side ends the attempt.
    Socket(14, {fd, 1});
    // Closing must not change the answer: it stays -40, not the -56 of a socket that is closed
    // without a shutdown.
    if (closes) Socket(3, {fd});
    EXPECT_EQ(Heard(9), -40) << closes;
  }
  const u32 closed = NewSocket();
  wait(closed);
  Socket(3, {closed});
  EXPECT_EQ(Heard(9), -56);
}

TEST_F(LongRequests, WaitingEndsWithDataOrInTime) {
  const u32 here = NewSocket(2), there = NewSocket(2);
  Bind(here, 0);
  Bind(there, 0);
  const auto wait = [&](s64 milliseconds) {
    // The third word is where the events are returned. It starts with leftovers, which must not
    // make the socket count as ready.
    PutWords(kOutput, {there, 1, 0xEE});
    const auto start = Clock::now();
    // The time is a 64-bit number in two words, upper half first: 200 becomes 0 and 200, and -1
    // becomes twice 0xFFFFFFFF, which waits without limit.
    const s32 ready =
        Ask(11, {static_cast<u32>(milliseconds >> 32), static_cast<u32>(milliseconds)}, 12);
    return std::pair(ready, Clock::now() - start);
  };
  const auto [none, passed] = wait(200);
  EXPECT_EQ(none, 0);
  // Leaves 10 ms for inexact clocks below, and far more above for a busy machine.
  EXPECT_GT(passed, 190ms);
  EXPECT_LT(passed, 2000ms);
  EXPECT_LT(wait(0).second, 100ms);

  PutWords(kOutput, {there, 1, 0});
  PutWords(kInput, {~0u, ~0u});  // for ever
  EXPECT_EQ(Call(func_80194158, {device_, 11, kInput, 8, kOutput, 12, 0x8040B000, 8}), 0u);
  EXPECT_FALSE(Network_HLE_ProcessCompletions(&registers_));
  PutText(kData, "hello");
  PutWords(kHow, {here, 0, 1, 0x08020000u | PortOf(there), kLoopback});
  PutWords(kOutput, {there, 1, 0});  // where the port was asked for
  EXPECT_EQ(AskSockets(13, 2, {{kData, 5}, {kHow, 20}}), 5);
  EXPECT_EQ(Heard(8), 1);
  EXPECT_EQ(Memory::Read32(kOutput + 8), 1u);
  // The datagram has not been read, so even a wait without limit returns at once.
  EXPECT_EQ(wait(-1).first, 1);
}

TEST_F(LongRequests, NamesHaveAddresses) {
  ASSERT_EQ(AskName(17, "localhost", 1120), 0);
  // The length of 10 includes the zero byte in the comparison.
  EXPECT_EQ(Text(Memory::Read32(kOutput), 10), std::string("localhost\0", 10));
  EXPECT_EQ(Memory::Read32(Memory::Read32(kOutput + 4)), 0u);  // no other names
  // Two halves in one word: address family 2 and an address length of 4 bytes.
  EXPECT_EQ(Memory::Read32(kOutput + 8), 0x00020004u);
  const u32 addresses = Memory::Read32(kOutput + 12);
  // A list of pointers, so the address itself is two steps away; a zero pointer ends the list.
  EXPECT_EQ(Memory::Read32(Memory::Read32(addresses)), kLoopback);
  EXPECT_EQ(Memory::Read32(addresses + 4), 0u);  // once

  EXPECT_EQ(AskName(21, "localhost", 4), 1);
  EXPECT_EQ(Memory::Read32(kOutput), kLoopback);
  EXPECT_EQ(AskName(21, "10.1.2.3", 4), 1);
  EXPECT_EQ(Memory::Read32(kOutput), 0x0A010203u);
  // The two requests report failure differently: 17 answers -1 where success is 0, and 21 answers
  // 0 where success is 1.
  for (const char* wrong : {"", "no.such.name.invalid"}) {
    EXPECT_EQ(AskName(17, wrong, 1120), -1) << wrong;
    EXPECT_EQ(AskName(21, wrong, 4), 0) << wrong;
  }
  // One byte less than the size that was enough above.
  EXPECT_EQ(AskName(17, "localhost", 1119), -1);

  StoreText(kInput, "localhost");
  StoreText(kInput + 0x40, "80");
  PutWords(kHow, {0, 2, 1, 0});
  // Three vectors of input and one of output, as the 3 and 1 in the calls say. The sizes of both
  // texts include their zero bytes.
  const u32 vectors = Vectors({{kInput, 10}, {kInput + 0x40, 3}, {kHow, 16}, {kOutput, 1200}});
  ASSERT_EQ(Call(func_801945E0, {device_, 24, 3, 1, vectors}), 0u);
  EXPECT_EQ(Memory::Read32(kOutput + 4), 2u);
  const u32 address = Memory::Read32(kOutput + 24);
  // Holds port 80 as 0x0050 in the middle and the loopback address in the lower half.
  EXPECT_EQ(Memory::Read64(address), 0x100200507F000001u);
  for (const u32 type : {0u, 2u}) {  // any, datagrams
    PutWords(kHow, {0, 2, type, 0});
    ASSERT_EQ(Call(func_801945E0, {device_, 24, 3, 1, vectors}), 0u);
    // Asked for any type, the answer is a single entry of type 1.
    EXPECT_EQ(Memory::Read32(kOutput + 8), type == 0 ? 1 : type);
    EXPECT_EQ(Memory::Read32(kOutput + 28), 0u) << "no second entry";
  }
  // Changes only the family; the rest of the request stays as the loop left it.
  Memory::Write32(kHow + 4, 23);
  EXPECT_EQ(static_cast<s32>(Call(func_801945E0, {device_, 24, 3, 1, vectors})), -305);
}

}  // namespace
