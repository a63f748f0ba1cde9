// The Bluetooth module as the game's own library meets it: commands out, events back.
#include "ios/ipc_registers.h"
#include "tests/ios/small_console.h"

namespace {

class BluetoothAdapter : public SmallConsole {
 protected:
  // Reads have a packet and vectors apart from those of commands, since both may be under way at
  // once.
  static constexpr u32 kReadPacket = kPacket + 0x100;
  static constexpr u32 kReadVectors = kPacket + 0x200;
  static constexpr u32 kEvent = kOutput;

  void SetUp() override {
    SmallConsole::SetUp();
    fd_ = static_cast<u32>(Open("/dev/usb/oh1/57e/305"));
  }

  void PutBytes(u32 address, const std::string& bytes) {
    for (const char byte : bytes) Memory::Write8(address++, static_cast<u8>(byte));
  }

  // Leaves a read waiting for the next event, in a packet of its own.
  void StartRead(u16 length, u8 endpoint = 0x81) {
    Memory::Write8(kReadVectors + 0x40, endpoint);
    Memory::Write16(kReadVectors + 0x44, length);
    // Two inputs, the endpoint and the length the caller takes, then one output of 0x100 bytes for
    // the event.
    const u32 words[] = {kReadVectors + 0x40, 1, kReadVectors + 0x44, 2, kEvent, 0x100};
    for (u32 i = 0; i < 6; ++i) Memory::Write32(kReadVectors + i * 4, words[i]);
    Submit(kReadPacket, kIoctlv, fd_, {endpoint == 0x81 ? 2u : 1u, 2, 1, kReadVectors});
  }

  // A command as a control message. Gives what the request would answer at once.
  void StartCommand(u16 opcode, const std::string& parameters) {
    // Three bytes go before the parameters: the opcode, low byte first, and the number of
    // parameter bytes.
    const u32 size = 3 + static_cast<u32>(parameters.size());
    PutBytes(kInput, std::string("\x20\0\0\0\0\0", 6));
    // The length goes low byte first, unlike the numbers that Memory::Write16 stores: 251 bytes
    // become FB 00.
    PutBytes(kInput + 6, {static_cast<char>(size), static_cast<char>(size >> 8)});
    PutBytes(kInput + 0x10, {static_cast<char>(opcode), static_cast<char>(opcode >> 8),
                             static_cast<char>(parameters.size())});
    PutBytes(kInput + 0x13, parameters);
    // Six inputs and one output. The first five are the fields of the 8-byte setup, the sixth is
    // empty, and the command itself goes in the place of the output.
    const u32 array = Vectors({{kInput, 1},
                               {kInput + 1, 1},
                               {kInput + 2, 2},
                               {kInput + 4, 2},
                               {kInput + 6, 2},
                               {0, 0},
                               {kInput + 0x10, size}});
    Submit(kPacket, kIoctlv, fd_, {0, 6, 1, array});
  }

  std::string Event(s32 size) { return Text(kEvent, static_cast<u32>(size)); }

  u32 fd_ = 0;
};

std::string Completed(u16 opcode, const std::string& returned) {
  // The length counts what follows it: the 1, the two bytes of the opcode and the returned bytes.
  // For 0x0C03 with a single zero returned, that makes 0E 04 01 03 0C 00, six bytes.
  return std::string{0x0E, static_cast<char>(returned.size() + 3), 1, static_cast<char>(opcode),
                     static_cast<char>(opcode >> 8)} +
         returned;
}

TEST_F(BluetoothAdapter, AnswersTheLibrarysSetUp) {
  const std::string done(1, '\0');
  const struct {
    u16 opcode;
    std::string parameters;
    std::string returned;  // empty: refused
  } cases[] = {
      {0x0C03, "", done},
      {0x1001, "", std::string("\0\x03\xA7\x40\x03\x0F\0\x0E\x43", 9)},
      {0x1003, "", std::string("\0\xFF\xFF\x8D\xFE\x9B\xF9\0\x80", 9)},
      {0x1005, "", std::string("\0\x53\x01\0\x0A\0\0\0", 8)},
      {0x1009, "", std::string("\0\x01\0\0\0\0\x02", 7)},
      {0x0C13, std::string(248, 'n'), done},
      {0x0C1A, "\x03", done},
      {0x0C1A, "\x04", ""},
      {0x0C18, std::string(2, '\0'), ""},
      {0x0C18, std::string("\0\x20", 2), done},
      {0x0C0D, std::string("\0\0\0\0\0\0\x01", 7), std::string(5, '\0')},
      {0x0C0D, std::string("\0\0\0\0\0\0\x02", 7), ""},
      {0xFC4C, "\xFF\xFF\xFF\xFFx", ""},
      {0xFC4C, std::string("\0\0\x80\0data", 8), done},
      {0xFC4F, "\x02" + std::string(26, 'p'), done},
      {0xFC4F, "\x01" + std::string(26, 'p'), ""},
      {0x0401, std::string(5, '\0'), ""},  // nobody is ever looked for
      {0x1001, "x", ""},
  };
  for (const auto& [opcode, parameters, returned] : cases) {
    SCOPED_TRACE(opcode);
    StartCommand(opcode, parameters);
    if (returned.empty()) {
      // A refused command must leave no event behind, as the next case that reads would get it
      // instead of its own. No read is started here, since it would go on waiting.
      EXPECT_EQ(TakeReply(kPacket, kIoctlv), -101);
      continue;
    }
    EXPECT_EQ(TakeReply(kPacket, kIoctlv), static_cast<s32>(3 + parameters.size()));
    // The command is over before anybody reads, so its event has to be kept until this read comes.
    StartRead(0xFF);
    const s32 size = TakeReply(kReadPacket, kIoctlv);
    EXPECT_EQ(Event(size), Completed(opcode, returned));
  }
}

TEST_F(BluetoothAdapter, ReadsWaitForEventsAndEventsForReads) {
  StartRead(0xFF);
  StartRead(0x40, 0x82);  // nothing ever comes there
  EXPECT_FALSE(KelvaneIpcWorkInFlight());
  // The event's reply comes before that of the command that caused it.
  StartCommand(0x0C03, "");
  EXPECT_EQ(TakeReply(kReadPacket, kIoctlv), 6);
  EXPECT_EQ(TakeReply(kPacket, kIoctlv), 3);
  EXPECT_EQ(Event(6), Completed(0x0C03, std::string(1, '\0')));

  // Too small for the event, which stays; and there can't be a second read.
  StartRead(4);
  StartCommand(0x1009, "");
  EXPECT_EQ(TakeReply(kPacket, kIoctlv), 3);
  StartRead(0xFF);
  EXPECT_EQ(TakeReply(kReadPacket, kIoctlv), -101);

  const u32 old = fd_;
  // Closing also ends the read that still waits, or the new descriptor couldn't start its own
  // below.
  EXPECT_EQ(Request(kClose, old, {}), 0);
  fd_ = static_cast<u32>(Open("/dev/usb/oh1/x"));
  StartCommand(0x1009, "");
  EXPECT_EQ(TakeReply(kPacket, kIoctlv), 3);
  StartCommand(0x0C03, "");  // drops what nobody has read
  EXPECT_EQ(TakeReply(kPacket, kIoctlv), 3);
  StartRead(0xFF);
  // Six bytes are the event of 0x0C03. The dropped one of 0x1009 would have been 12.
  EXPECT_EQ(TakeReply(kReadPacket, kIoctlv), 6);
  EXPECT_EQ(Open("/dev/usb/oh1"), -106);
}

}  // namespace
