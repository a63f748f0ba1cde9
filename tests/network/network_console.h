// The game's side of the network: requests through the registers, arguments in guest memory.
#pragma once

#include <initializer_list>
#include <vector>

#include "ios/device_front_end.h"
#include "network/network_devices.h"
#include "tests/ios/small_console.h"

// Makes requests the way a game does: arguments go into fixed buffers in guest memory, the request
// through the registers, and the answer is read back from memory. The helpers share these buffers,
// so one call may overwrite the answer of the one before; kOutput and kData have to be read before
// asking again.
class NetworkConsole : public SmallConsole {
 protected:
  static constexpr u32 kLoopback = 0x7F000001;
  static constexpr u32 kHow = kInput + 0x8000;  // a second buffer for arguments
  static constexpr u32 kData = kOutput + 0x100;

  void SetUp() override {
    SmallConsole::SetUp();
    // The devices must be attached before Open can find them. A negative answer would turn into a
    // huge descriptor here and show only at the next request.
    AttachIosDevice(NetworkDevices());
    sockets_ = static_cast<u32>(Open("/dev/net/ip/top"));
    secure_ = static_cast<u32>(Open("/dev/net/ssl"));
  }
  void TearDown() override { AskSockets(27, 0, {}); }  // releases all

  static u32 PutWords(u32 address, std::initializer_list<u32> words) {
    for (const u32 word : words) {
      Memory::Write32(address, word);
      address += 4;
    }
    return static_cast<u32>(words.size() * 4);
  }

  // Scalar and vectored requests to the socket device.
  s32 Socket(u32 code, std::initializer_list<u32> input, u32 outputSize = 0) {
    const u32 size = PutWords(kInput, input);
    return Request(kIoctl, sockets_, {code, kInput, size, kOutput, outputSize});
  }
  s32 AskSockets(u32 code, u32 inputs, std::initializer_list<Buffer> buffers) {
    // The first buffers are the inputs and the rest the outputs; with more inputs than buffers the
    // difference would wrap.
    return Request(kIoctlv, sockets_,
                   {code, inputs, static_cast<u32>(buffers.size()) - inputs, Vectors(buffers)});
  }

  // ---- What games do with sockets

  u32 NewSocket(u32 type = 1) { return static_cast<u32>(Socket(15, {2, type, 0})); }
  // An address starts with its length 8 and family 2, followed by the port: port 80 gives
  // 0x08020050.
  s32 Bind(u32 fd, u16 port) { return Socket(2, {fd, 0, 0x08020000u | port, kLoopback}); }
  s32 Connect(u32 fd, u16 port, u32 host = kLoopback) {
    return Socket(4, {fd, 0, 0x08020000u | port, host});
  }
  void SetNonBlocking(u32 fd) { Socket(5, {fd, 4, 4}); }
  u16 PortOf(u32 fd) {
    EXPECT_EQ(Socket(7, {fd}, 8), 0);
    return Memory::Read16(kOutput + 2);
  }
  // Waits until the socket can do one of these.
  u32 WaitFor(u32 fd, u32 events) {
    // Asks without waiting, up to 5000 times with a millisecond between, which is five seconds or
    // more. The entry is written anew each round because the answer lands in it; it stays 0 if
    // nothing happens.
    for (int i = 0; i < 5000; ++i) {
      PutWords(kOutput, {fd, events, 0});
      PutWords(kInput, {0, 0});
      if (Request(kIoctl, sockets_, {11, kInput, 8, kOutput, 12}) != 0) break;
      usleep(1000);
    }
    return Memory::Read32(kOutput + 8);
  }
  u32 ConnectedTo(u16 port) {
    const u32 fd = NewSocket();
    Connect(fd, port);
    EXPECT_EQ(WaitFor(fd, 8), 8u);
    return fd;
  }
  s32 Send(u32 fd, std::string_view text) {
    PutText(kData, text);
    // 0 in the third word means that no destination follows; a datagram to a given address has 1
    // there.
    PutWords(kHow, {fd, 0, 0, 0, 0});
    return AskSockets(13, 2, {{kData, static_cast<u32>(text.size())}, {kHow, 20}});
  }
  // Into kData.
  s32 Receive(u32 fd, u32 size, u32 flags = 0) {
    PutWords(kHow, {fd, flags});
    return AskSockets(12, 1, {{kHow, 8}, {kData, size}});
  }

  // ---- Encrypted connections. The answer comes in the first buffer.

  s32 AskSecure(u32 code, std::initializer_list<Buffer> inputs, std::initializer_list<Buffer> io) {
    // The answer buffer counts as the first input, hence the + 1 below. The request itself must
    // return 0; how the operation went is told by the word in kOutput.
    std::vector<Buffer> all{{kOutput, 4}};
    all.insert(all.end(), inputs);
    all.insert(all.end(), io);
    constexpr u32 kArray = kPacket + 0x900;
    for (u32 i = 0; i < all.size(); ++i) PutWords(kArray + i * 8, {all[i].address, all[i].length});
    EXPECT_EQ(
        Request(kIoctlv, secure_,
                {code, static_cast<u32>(inputs.size()) + 1, static_cast<u32>(io.size()), kArray}),
        0);
    return static_cast<s32>(Memory::Read32(kOutput));
  }
  s32 NewSession(std::string_view host) {
    PutText(kInput + 8, host);
    return AskSecure(1, {}, {{kInput, 4}, {kInput + 8, static_cast<u32>(host.size()) + 1}});
  }
  // Requests of one session, with a word of its own.
  s32 AskSession(u32 code, u32 session, u32 word = 0) {
    PutWords(kInput, {session, word});
    return AskSecure(code, {}, {{kInput, 4}, {kInput + 4, 4}});
  }
  s32 SecureSend(u32 session, std::string_view text) {
    PutText(kData, text);
    PutWords(kInput, {session});
    return AskSecure(5, {{kData, static_cast<u32>(text.size())}}, {{kInput, 4}});
  }
  s32 SecureReceive(u32 session, u32 size) {
    PutWords(kInput, {session});
    // kData stands in the first list although it receives the data: the list settles its place
    // among the vectors, not the direction.
    return AskSecure(4, {{kData, size}}, {{kInput, 4}});
  }

  u32 sockets_ = 0;
  u32 secure_ = 0;
};
