// The game's sockets against other programs, and against each other.
#include <cerrno>
#include <chrono>

#include "network/console_errors.h"
#include "platform/socket.h"
#include "tests/network/network_console.h"
#include "tests/support/server_process.h"
#include "tests/support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Adds a listener to the requests of the base. No test accepts a connection: the host completes it
// as long as the listener's queue has room, and that is enough for the calling side.
class Sockets : public NetworkConsole {
 protected:
  // A listener on a port that the system chose.
  u32 Listener(u32 backlog) {
    const u32 fd = NewSocket();
    EXPECT_EQ(Bind(fd, 0), 0);
    EXPECT_EQ(Socket(10, {fd, backlog}), 0);
    return fd;
  }
};

TEST_F(Sockets, FetchAPage) {
  const TemporaryFolder folder;
  // Far more than the 4096 bytes of one Receive, so the reply comes in many parts until 0 tells
  // that the server has closed the connection.
  const std::string page(100'000, 'p');
  WriteFile(folder / "page.txt", page);
  const ServerProcess server({"python3", "-u", "-m", "http.server", "--bind", "127.0.0.1", "0"},
                             "port ", folder.Path());
  const u32 fd = ConnectedTo(server.Port());
  // Code 6 names the other end, here the server; PortOf uses code 7 for the socket's own end.
  EXPECT_EQ(Socket(6, {fd}, 8), 0);
  EXPECT_EQ(Text(kOutput, 2), "\x08\x02");
  EXPECT_EQ(Memory::Read16(kOutput + 2), server.Port());
  EXPECT_EQ(Memory::Read32(kOutput + 4), kLoopback);

  const std::string request = "GET /page.txt HTTP/1.0\r\n\r\n";
  EXPECT_EQ(Send(fd, request), static_cast<s32>(request.size()));
  std::string reply;
  s32 count = 0;
  while ((count = Receive(fd, 4096)) > 0) reply += Text(kData, static_cast<u32>(count));
  EXPECT_EQ(count, 0);
  EXPECT_TRUE(reply.starts_with("HTTP/1.0 200 OK"));
  EXPECT_TRUE(reply.ends_with("\r\n\r\n" + page));
}

TEST_F(Sockets, ExchangeDatagrams) {
  const u32 here = NewSocket(2), there = NewSocket(2);
  Bind(here, 0);
  Bind(there, 0);
  const u16 port = PortOf(there), ownPort = PortOf(here);
  PutText(kData, "hello");
  PutWords(kHow, {here, 0, 1, 0x08020000u | port, kLoopback});
  EXPECT_EQ(AskSockets(13, 2, {{kData, 5}, {kHow, 20}}), 5);
  EXPECT_EQ(WaitFor(there, 1), 1u);
  PutWords(kHow, {there, 2});  // only looks
  EXPECT_EQ(AskSockets(12, 1, {{kHow, 8}, {kData + 0x40, 3}}), 3);
  // The look above took three of the five bytes and left the datagram in the queue, so all five
  // come now. The third buffer receives the sender: an own port of 0x1388 would read
  // 0x080213887F000001.
  PutWords(kHow, {there, 0});
  EXPECT_EQ(AskSockets(12, 1, {{kHow, 8}, {kData + 0x40, 16}, {kOutput, 8}}), 5);
  EXPECT_EQ(Text(kData + 0x40, 5), "hello");
  EXPECT_EQ(Memory::Read64(kOutput), 0x0802000000000000u | u64{ownPort} << 32 | kLoopback);
  EXPECT_EQ(Socket(14, {there, 1}), 0);  // without effect here
  const auto start = Clock::now();
  // An empty datagram socket gives -6 at once although nothing made it non-blocking; a stream
  // socket waits about a second.
  EXPECT_EQ(Receive(there, 4), -6);
  EXPECT_LT(Clock::now() - start, 500ms);
}

// A connected datagram socket goes on when nobody listens, and hears whoever comes later.
TEST_F(Sockets, SendDatagramsToAClosedPort) {
  const u32 here = NewSocket(2), there = NewSocket(2);
  Bind(here, 0);
  Bind(there, 0);
  const u16 port = PortOf(there), ownPort = PortOf(here);
  // Frees the port while its number is kept, so that nobody listens there.
  Socket(3, {there});
  EXPECT_EQ(Connect(here, port), 0);
  const auto sendAndWait = [&] {
    EXPECT_EQ(Send(here, "hello"), 5);
    usleep(1000);  // the answer of the closed port may take its time
  };
  // The host reports a closed port as an error on a later call for the sending socket. Each round
  // gives it the chance to show in the poll, in a send and in the receive; none may let it
  // through, and the poll must replace 0xEE by 0.
  for (int i = 0; i < 5; ++i) {
    sendAndWait();
    PutWords(kOutput, {here, 1, 0xEE});
    EXPECT_EQ(Request(kIoctl, sockets_, {11, kInput, 8, kOutput, 12}), 0);
    EXPECT_EQ(Memory::Read32(kOutput + 8), 0u);
    sendAndWait();
    EXPECT_EQ(Receive(here, 16), -6);
  }
  // A new socket takes the old port. The first one is not connected again, so the exchange shows
  // that its connection outlived the errors.
  const u32 late = NewSocket(2);
  EXPECT_EQ(Bind(late, port), 0);
  EXPECT_EQ(Connect(late, ownPort), 0);
  EXPECT_EQ(Send(here, "hello"), 5);
  EXPECT_EQ(WaitFor(late, 1), 1u);
  EXPECT_EQ(Send(late, "hi"), 2);
  EXPECT_EQ(WaitFor(here, 1), 1u);
  EXPECT_EQ(Receive(here, 16), 2);
}

TEST_F(Sockets, WaitASecondAtMost) {
  const u32 fd = ConnectedTo(PortOf(Listener(4)));
  const auto timed = [&](u32 flags) {
    const auto start = Clock::now();
    EXPECT_EQ(Receive(fd, 4, flags), -6);
    return Clock::now() - start;
  };
  // A blocking receive gives up with -6 after about a second. Flag 4 for a single call, or the
  // non-blocking setting for the socket, ends the wait at once.
  const auto blocking = timed(0);
  EXPECT_GT(blocking, 900ms);
  EXPECT_LT(blocking, 2500ms);
  EXPECT_LT(timed(4), 500ms);
  SetNonBlocking(fd);
  // Command 3 reads the flags back: the 4 that SetNonBlocking stored with command 4.
  EXPECT_EQ(Socket(5, {fd, 3, 0}), 4);
  EXPECT_LT(timed(0), 500ms);
}

TEST_F(Sockets, AnswerWithTheConsolesErrors) {
  const u32 listener = Listener(0);
  const u16 port = PortOf(listener);
  EXPECT_EQ(Bind(NewSocket(), port), -3);
  EXPECT_EQ(Socket(20, {}), -3);  // the last error

  // The queue takes one caller; the next one waits for an answer.
  const u32 first = NewSocket(), second = NewSocket(), third = NewSocket();
  // The call only begins a connection: it gives -26 at first, -7 when repeated while still on the
  // way, and -30 once connected. WaitFor has to come between, or the second call might still give
  // -7.
  EXPECT_EQ(Connect(first, port), -26);
  EXPECT_EQ(WaitFor(first, 8), 8u);
  EXPECT_EQ(Connect(first, port), -30);
  EXPECT_EQ(Connect(first, port), -30);
  Connect(second, port);
  EXPECT_EQ(Connect(third, port), -26);
  EXPECT_EQ(Connect(third, port), -7);

  const u32 lost = NewSocket();
  EXPECT_EQ(Send(lost, "x"), -15);  // EPIPE
  EXPECT_EQ(Receive(lost, 4), -56);
  EXPECT_EQ(Socket(6, {lost}, 8), -56);
  const u32 closed = NewSocket();
  Bind(closed, 0);
  const u16 nobody = PortOf(closed);
  Socket(3, {closed});
  EXPECT_EQ(Connect(lost, nobody), -26);
  // The failure shows first as bit 0x20 in the poll, then as -14 from the next connect.
  EXPECT_NE(WaitFor(lost, 8) & 0x20, 0u);
  EXPECT_EQ(Connect(lost, nobody), -14);

  const u32 datagrams = NewSocket(2);
  // The option is accepted, yet connecting to the broadcast address is still refused with -2. An
  // option that the device does not know gives -1.
  EXPECT_EQ(Socket(9, {datagrams, 0xFFFF, 0x20, 4, 0}), 0);
  EXPECT_EQ(Connect(datagrams, 9, 0xFFFFFFFF), -2);
  EXPECT_EQ(Socket(9, {datagrams, 0xFFFF, 0x7777, 4, 0}), -1);

  // What no network of a test provides.
  const std::pair<int, s32> others[] = {{EHOSTUNREACH, -23}, {ENETRESET, -39},  {ENETUNREACH, -40},
                                        {ENOBUFS, -49},      {ECONNRESET, -15}, {EBADF, -8},
                                        {ENOTSOCK, -8},      {ETIMEDOUT, -1}};
  for (const auto& [error, code] : others) {
    EXPECT_EQ(NetworkHle::TranslateSocketError(error, true), code) << error;
  }
}

TEST_F(Sockets, ComeInTwentyFourSlots) {
  // Numbers start at 0 because TearDown released the sockets of the test before. With all 24 in
  // use the next one is refused, and slot 5, once closed, is given out again.
  for (u32 i = 0; i < 24; ++i) EXPECT_EQ(NewSocket(), i);
  testing::internal::CaptureStderr();
  EXPECT_EQ(Socket(15, {2, 2, 17}), -33);
  EXPECT_NE(testing::internal::GetCapturedStderr().find(
                "[net] SO_SOCKET af=2 type=2 proto=17 failed host=0 wii=-33\n"),
            std::string::npos);
  EXPECT_EQ(Socket(3, {5}), 0);
  EXPECT_EQ(Socket(3, {5}), -8);
  EXPECT_EQ(NewSocket(), 5u);
  // Two entries of descriptor, events and result. 24 lies past the last slot, 23, and gets 0x80;
  // that counts as an answer too, so the request returns 2.
  PutWords(kOutput, {5, 8, 0, 24, 1, 0});
  EXPECT_EQ(Request(kIoctl, sockets_, {11, kInput, 8, kOutput, 24}), 2);
  EXPECT_EQ(Memory::Read32(kOutput + 20), 0x80u);
}

TEST_F(Sockets, TranslateAddressesAndOptions) {
  const auto parse = [&](const char* text, u32 code, u32 size) {
    Memory::Write64(kOutput, 0);
    PutText(kInput, text);
    return Request(kIoctl, sockets_, {code, kInput, 0, kOutput, size});
  };
  EXPECT_EQ(parse("10.0.0.1", 21, 4), 1);
  EXPECT_EQ(Memory::Read32(kOutput), 0x0A000001u);
  EXPECT_EQ(parse("10.0.0.1", 22, 8), 1);
  EXPECT_EQ(Memory::Read32(kOutput + 4), 0x0A000001u);
  EXPECT_EQ(parse("a.host.example", 21, 4), 0);
  EXPECT_EQ(parse("10.0.0.1", 21, 3), 0);
  Memory::Write64(kOutput, ~0ull);
  EXPECT_EQ(Socket(23, {0, 0, 0xC0A80001}, 6), 0);
  EXPECT_EQ(Text(kOutput, 7), std::string("192.1\0\xFF", 7));

  const u32 fd = NewSocket();
  PutWords(kOutput, {fd, 0xFFFF, 0x1009, 0, 0xFF});
  EXPECT_EQ(Request(kIoctl, sockets_, {8, 0, 0, kOutput, 20}), 0);
  // Reads length and value as one number: 4 in the upper half and the value in the lower, where 0
  // has replaced 0xFF.
  EXPECT_EQ(Memory::Read64(kOutput + 12), u64{4} << 32);
  // Two of them do something here: reusing addresses, and sending without delay.
  const std::pair<u32, u32> options[] = {{0xFFFF, 0x4},    {0xFFFF, 0x10},   {0xFFFF, 0x80},
                                         {0xFFFF, 0x1005}, {0xFFFF, 0x1006}, {6, 1}};
  for (const auto& [level, option] : options) {
    for (const u32 value : {1u, 0u}) {
      EXPECT_EQ(Socket(9, {fd, level, option, 4, value}), 0) << option;
      PutWords(kOutput, {fd, level, option, 0, 0xFF});
      EXPECT_EQ(Request(kIoctl, sockets_, {8, 0, 0, kOutput, 20}), 0) << option;
      EXPECT_EQ(Memory::Read64(kOutput + 12), u64{4} << 32 | value) << option;
    }
  }

  const auto ask = [&](u32 option, u32 size) {
    PutWords(kInput, {0, option});
    EXPECT_EQ(AskSockets(28, 1, {{kInput, 8}, {kOutput, size}, {kOutput + 0x80, 4}}), 0);
    return Memory::Read32(kOutput);
  };
  EXPECT_EQ(ask(0x3001, 4), 16u);
  EXPECT_EQ(ask(0x1003, 4), 0u);
  // The first of three words is the console's address, the same that code 16 returns. The third
  // has 255 as its last byte, the broadcast address of a network with mask 255.255.255.0.
  const u32 address = ask(0x4003, 12);
  EXPECT_EQ(static_cast<u32>(Socket(16, {})), address);
  EXPECT_EQ(Memory::Read32(kOutput + 8), address | 0xFF);
  EXPECT_EQ(Memory::Read32(kOutput + 0x80), 12u);
  Memory::Write64(kOutput, 8);
  ask(0x4006, 32);
  EXPECT_EQ(Memory::Read32(kOutput + 20), 1u);
  EXPECT_EQ(Memory::Read32(kOutput + 0x80), 32u);
  ask(0x4006, 31);
  EXPECT_EQ(Memory::Read32(kOutput + 0x80), 8u);
}

// Nothing of these may reach the host, or guest memory.
TEST_F(Sockets, RefuseBadBuffers) {
  constexpr u32 kEnd = 0x97FFFFFC;  // four bytes of guest memory are left
  const u32 fd = NewSocket(2);
  Bind(fd, 0);
  Connect(fd, PortOf(fd));  // to itself
  // Leaves one datagram waiting. The refused requests below must not take it from the queue, which
  // the Receive after them proves.
  EXPECT_EQ(Send(fd, "sixteen letters!"), 16);
  PutWords(kHow, {fd, 0, 0, 0, 0});
  EXPECT_EQ(AskSockets(12, 1, {{kHow, 8}, {kEnd, 16}}), -28);
  EXPECT_EQ(AskSockets(12, 1, {{kHow, 7}, {kData, 16}}), -28);
  EXPECT_EQ(AskSockets(12, 1, {{kHow, 8}}), -28);
  EXPECT_EQ(AskSockets(13, 2, {{kEnd, 16}, {kHow, 20}}), -28);
  EXPECT_EQ(AskSockets(13, 1, {{kData, 16}}), -28);
  EXPECT_EQ(Receive(fd, 16), 16);  // still there
  EXPECT_EQ(Request(kIoctl, sockets_, {2, kEnd, 16, 0, 0}), -28);
  EXPECT_EQ(Request(kIoctl, sockets_, {7, kInput, 4, kEnd, 8}), -28);
  // An entry has 12 bytes: 11 hold none, and 300 would be 25 entries, one more than there are
  // slots.
  for (const u32 size : {11u, 300u}) {
    EXPECT_EQ(Request(kIoctl, sockets_, {11, kInput, 8, kOutput, size}), -28);
  }
  EXPECT_EQ(Socket(14, {fd, 3}), -28);
  EXPECT_EQ(Socket(15, {5, 1, 0}), -28);
  EXPECT_EQ(Socket(15, {2, 6, 0}), -28);
  EXPECT_EQ(Socket(99, {}), -28);
  EXPECT_EQ(Socket(17, {}), -1);
  EXPECT_EQ(AskSockets(24, 0, {}), -305);
}

}  // namespace
