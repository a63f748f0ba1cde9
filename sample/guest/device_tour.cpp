// The eighth stage: asks every device of the I/O processor that the game itself has no use for.
#include "io_requests.h"
#include "sample_calls.h"
#include "tour.h"

namespace {

using Io::Request;
using Tour::kAnswer;
using Tour::kWords;

constexpr u32 kNotThere = static_cast<u32>(-106);

struct Buffer {
  u32 address, length;
};

void PutWords(u32 address, std::initializer_list<u32> words) {
  for (const u32 word : words) {
    sw(address, word);
    address += 4;
  }
}

u32 PutBuffers(u32 array, std::initializer_list<Buffer> buffers) {
  u32 at = array;
  for (const Buffer& buffer : buffers) {
    PutWords(at, {buffer.address, buffer.length});
    at += 8;
  }
  return array;
}

// A request with several buffers, the first `inputs` of them for the device to read.
u32 Ask(CpuContext* c, u32 fd, u32 code, u32 inputs, std::initializer_list<Buffer> buffers) {
  const u32 array = PutBuffers(Io::OwnPlace() + Io::kVectors, buffers);
  // The inputs must come first in the list and mustn't outnumber it, or the subtraction wraps; 7
  // buffers with 6 inputs leave 1 output.
  const u32 outputs = static_cast<u32>(buffers.size()) - inputs;
  return Request(c, IoCommand::kIoctlv, fd, {code, inputs, outputs, array});
}

// Returns the request's result, while the device's answer lies at kAnswer. The words overwrite
// what an earlier call left at kWords.
u32 AskScalar(CpuContext* c, u32 fd, u32 code, std::initializer_list<u32> words, u32 answerSize) {
  PutWords(kWords, words);
  const u32 size = static_cast<u32>(words.size()) * 4;
  return Request(c, IoCommand::kIoctl, fd, {code, kWords, size, kAnswer, answerSize});
}

// Who is this console, and does it sign?
void AskIdentity(CpuContext* c) {
  const u32 fd = Io::Open(c, kTicketPath, 0);
  Check(c, 0x801, Ask(c, fd, 32, 0, {{kAnswer, 8}}), 0);
  Check64(c, 0x802, ld(kAnswer), u64{0x00010000} << 32 | lw(0x80000000));
  // The 8 bytes just answered are the data to sign; the 60 bytes of signature end at 0x4C, short
  // of the certificate at 0x80.
  const u32 signature = kAnswer + 0x10, certificate = kAnswer + 0x80;
  Check(c, 0x803, Ask(c, fd, 48, 1, {{kAnswer, 8}, {signature, 60}, {certificate, 384}}), 0);
  Check(c, 0x804, lw(certificate), 0x00010002);
  Check(c, 0x805, lw(certificate + 128), 0x526F6F74);  // "Root"
  Check(c, 0x806, Ask(c, fd, 7, 0, {{kAnswer, 3}}), static_cast<u32>(-101));
  Io::Close(c, fd);
}

void AskEmulator(CpuContext* c) {
  const u32 fd = Io::Open(c, kEmulatorPath, 0);
  Check(c, 0x811, Ask(c, fd, 5, 0, {{kAnswer, 4}}), 0);
  Check(c, 0x812, lw(kAnswer), 729000000);
  Check(c, 0x813, Ask(c, fd, 6, 0, {{kAnswer, 8}}), 0);
  Check(c, 0x814, lw(kAnswer), lw(0x80000000));
  Io::Close(c, fd);
}

// The event of a command arrives at the read that was there before it.
void AskBluetooth(CpuContext* c) {
  constexpr u32 kEndpoint = kWords, kLength = kWords + 4, kCommand = kWords + 8;
  const u32 fd = Io::Open(c, kBluetoothPath, 0);
  // Memory is big-endian, so 0x81 is the first byte of its word and 0x00FF the first two, just
  // what the buffers of 1 and 2 bytes cover.
  PutWords(kEndpoint, {0x81000000, 0x00FF0000});
  // The read keeps waiting while Ask sends the command, so its vectors lie with it and not in
  // OwnPlace(), where Ask puts its own.
  const u32 array =
      PutBuffers(Tour::kWaiting + Io::kVectors, {{kEndpoint, 1}, {kLength, 2}, {kAnswer, 0xFF}});
  PutWords(Tour::kWaiting, {static_cast<u32>(IoCommand::kIoctlv), 0, fd, 2, 2, 1, array});
  r(3) = Tour::kWaiting;
  CALL(80012600);
  Check(c, 0x821, lw(Tour::kWaiting + Io::kDone), 0);

  // The buffers below are cut from these words: 0x20 at byte 0, the length 3 in little-endian at
  // byte 8, and the command 03 0C 00 at byte 12.
  PutWords(kCommand, {0x20000000, 0, 0x03000000, 0x030C0000});  // reset
  const u32 sent = Ask(c, fd, 0, 6,
                       {{kCommand, 1},
                        {kCommand + 1, 1},
                        {kCommand + 2, 2},
                        {kCommand + 4, 2},
                        {kCommand + 8, 2},
                        {0, 0},
                        {kCommand + 12, 3}});
  Check(c, 0x822, sent, 3);
  Check(c, 0x823, lw(Tour::kWaiting + Io::kDone), 1);
  // Six bytes: event 0x0E, a count of 4, and those 4, of which the answer's first word shows 01
  // and 03.
  Check(c, 0x824, lw(Tour::kWaiting + Io::kResult), 6);
  Check(c, 0x825, lw(kAnswer), 0x0E040103);
  Io::Close(c, fd);
}

void AskNetworkServices(CpuContext* c) {
  const u32 manager = Io::Open(c, kConnectionPath, 0);
  Check(c, 0x831, AskScalar(c, manager, 15, {}, 16), 0);
  Check(c, 0x832, lw(kAnswer + 8), 0x56524B52);
  const u32 clock = Io::Open(c, kClockPath, 0);
  Check(c, 0x833, AskScalar(c, clock, 20, {}, 12), 0);
  // The time isn't known beforehand, so the comparison itself is checked, which gives 1 when true.
  Check(c, 0x834, lw(kAnswer + 8) > 1'600'000'000, 1);  // seconds since 1970
  const u32 settings = Io::Open(c, kNetworkPath, 0);
  Check(c, 0x835, Ask(c, settings, 3, 0, {{kAnswer, 24}, {kAnswer + 0x20, 8}}), 0);
  Check(c, 0x836, lw(kAnswer), 1);
  for (const u32 fd : {manager, clock, settings}) Io::Close(c, fd);
}

// A letter from one socket of the game to another.
void AskSockets(CpuContext* c) {
  constexpr u32 kLoopback = 0x7F000001, kDatagrams = 2;
  const u32 fd = Io::Open(c, kSocketPath, 0);
  if (fd == kNotThere) return;  // the player has switched the network off
  const u32 from = AskScalar(c, fd, 15, {2, kDatagrams, 0}, 0);
  const u32 to = AskScalar(c, fd, 15, {2, kDatagrams, 0}, 0);
  // Port 0 in the low half of 0x08020000 asks for any free port; the next request fetches the one
  // given, and its word becomes part of the letter's destination.
  Check(c, 0x841, AskScalar(c, fd, 2, {to, 0, 0x08020000, kLoopback}, 0), 0);
  Check(c, 0x842, AskScalar(c, fd, 7, {to}, 8), 0);
  Check(c, 0x843, lw(kAnswer + 4), kLoopback);
  // Five words describe the letter and the sixth, at byte 20, is the letter itself; lw(kAnswer) is
  // read before PutWords stores anything.
  PutWords(kWords, {from, 0, 1, lw(kAnswer), kLoopback, 0x4C475244});
  Check(c, 0x844, Ask(c, fd, 13, 2, {{kWords + 20, 4}, {kWords, 20}}), 4);
  PutWords(kWords, {to, 0});
  Check(c, 0x845, Ask(c, fd, 12, 1, {{kWords, 8}, {kAnswer, 16}}), 4);
  Check(c, 0x846, lw(kAnswer), 0x4C475244);
  Check(c, 0x847, Ask(c, fd, 12, 1, {{kWords, 8}, {kAnswer, 16}}), static_cast<u32>(-6));
  for (const u32 socket : {from, to}) Check(c, 0x848, AskScalar(c, fd, 3, {socket}, 0), 0);
  Io::Close(c, fd);
}

void AskSecureConnections(CpuContext* c) {
  const u32 fd = Io::Open(c, kSecurePath, 0);
  if (fd == kNotThere) return;
  PutWords(kWords, {1, 0x61000000});
  // The result comes from the first buffer, not from what Ask returns.
  const auto ask = [&](u32 code) {
    Ask(c, fd, code, 1, {{kAnswer, 4}, {kWords, 4}, {kWords + 4, 2}});
    return lw(kAnswer);
  };
  Check(c, 0x851, ask(1), 1);
  Check(c, 0x852, ask(3), static_cast<u32>(-5));  // it has no socket
  // Call 6 has to stand between the two calls of 3, whose answer it changes from -5 to -8.
  Check(c, 0x853, ask(6), 0);
  Check(c, 0x854, ask(3), static_cast<u32>(-8));
  Io::Close(c, fd);
}

}  // namespace

// The groups share kWords and kAnswer, so they run one after another; sockets and secure
// connections are skipped when their device isn't there.
G(800126C0) {
  const Frame frame(c, 0x20);
  AskIdentity(c);
  AskEmulator(c);
  AskBluetooth(c);
  AskNetworkServices(c);
  AskSockets(c);
  AskSecureConnections(c);
  CALL(800126D0);
}
