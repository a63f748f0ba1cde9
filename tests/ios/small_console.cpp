/*
 * Plays the game's side of the I/O processor's protocol and stands in for the disc services.
 * Requests are laid out as packets in guest memory, started through the registers and polled until
 * a reply comes. Disc reads go to the queues in g_disc, which a test moves along itself. SetUp
 * must run first, since it puts the memory, the registers and the title folder in place.
 */
#include "small_console.h"

#include <cstring>

#include "disc/dvd_services.h"
#include "ios/ipc_registers.h"
#include "ios/nand_root.h"
#include "memory/device_window.h"
#include "tests/support/temporary_folder.h"

DiscDouble g_disc;

// A read that is taken only waits. It completes when the test puts it into the finished queue.
bool DVD_HLE_SubmitKelvanePartitionRead(u32 packet, u32 destination, u32 length, u64 byteOffset,
                                        u64 delayMicros) {
  if (!g_disc.takesReads) return false;
  g_disc.waiting.push_back({packet, destination, length, byteOffset, delayMicros});
  return true;
}
bool DVD_HLE_ReadKelvanePartition(u32 destination, u32 length, u64 byteOffset) {
  if (length != 0 && !Memory::Contains(destination, length)) return false;
  // Each byte is the low byte of its own disc offset, so a test can tell where data came from:
  // offset 0x1FE with length 4 gives FE FF 00 01.
  for (u32 i = 0; i < length; ++i) Memory::Write8(destination + i, static_cast<u8>(byteOffset + i));
  return true;
}
u32 DVD_HLE_KelvaneCompletedReadCount() { return static_cast<u32>(g_disc.finished.size()); }
bool DVD_HLE_TakeCompletedKelvaneRead(u32& packet, bool& succeeded, u64& remainingMicros) {
  if (g_disc.finished.empty()) return false;
  packet = g_disc.finished.front().packet;
  // Outcome and remaining time come from g_disc at the moment of the handover, not from the time
  // the read was submitted.
  succeeded = g_disc.succeeds;
  remainingMicros = g_disc.remainingMicros;
  g_disc.finished.pop_front();
  return true;
}

namespace {

// The root is found once a process, so all tests share one; each begins with an empty title folder.
const std::filesystem::path& DataFolder() {
  static const TemporaryFolder folder;
  static const std::filesystem::path path = [] {
    // The variable must be set before anything looks for the root, as a later change would have no
    // effect in this process.
    setenv("XDG_DATA_HOME", folder.Path().c_str(), 1);
    std::filesystem::create_directories(folder / "nand");
    WriteFile(folder / "Oxbarrow/Config.toml",
              "[paths]\nnand_root = '../nand'\ndvd_root = '../disc'\n");
    return folder.Path();
  }();
  return path;
}

}  // namespace

void SmallConsole::SetUp() {
  g_disc = {};
  DataFolder();
  Memory::InstallDevices({.read32 = ReadKelvaneIpcRegister, .write32 = WriteKelvaneIpcRegister});
  Memory::Init(Memory::Config::WiiDefaults());
  // The game's code has to be in memory before GetNandBasePath: "QX7N" is 51 58 37 4E, the folder
  // that TitleData names.
  PutText(0x80000000, "QX7N24");
  GetNandBasePath();
  std::filesystem::remove_all(TitleData());
  std::filesystem::create_directories(TitleData());
}

std::filesystem::path SmallConsole::NandRoot() { return DataFolder() / "nand"; }
std::filesystem::path SmallConsole::DataHome() { return DataFolder() / "Oxbarrow"; }
std::filesystem::path SmallConsole::TitleData() {
  return NandRoot() / "title/00010000/5158374e/data";
}

void SmallConsole::Submit(u32 packet, u32 command, u32 fd, std::initializer_list<u32> arguments) {
  Memory::Write32(packet, command);
  // The result word starts with a value that isn't a plausible result, so a reply that leaves it
  // alone doesn't pass for 0.
  Memory::Write32(packet + 4, 0xDEADBEEF);
  Memory::Write32(packet + 8, fd);
  u32 at = packet + 12;
  for (const u32 argument : arguments) {
    Memory::Write32(at, argument);
    at += 4;
  }
  // The packet's address must be in place before the control register is written, because that
  // write starts the request.
  Memory::Write32(kMessage, packet);
  Memory::Write32(kControl, 0x31);
}

s32 SmallConsole::TakeReply(u32 packet, u32 command) {
  // There is no time limit: a request that is never answered hangs the test here.
  while ((MemoryKelvaneIpcPollControl() & 4) == 0) {
  }
  EXPECT_EQ(Memory::Read32(kReplyMessage), packet);
  // A reply reuses the packet: its first word becomes 8 and the original command moves to where
  // the descriptor was.
  EXPECT_EQ(Memory::Read32(packet), 8u);
  EXPECT_EQ(Memory::Read32(packet + 8), command);
  Memory::Write32(kControl, 0x36);
  return static_cast<s32>(Memory::Read32(packet + 4));
}

s32 SmallConsole::Request(u32 command, u32 fd, std::initializer_list<u32> arguments) {
  Submit(kPacket, command, fd, arguments);
  return TakeReply(kPacket, command);
}

s32 SmallConsole::Open(std::string_view path, u32 mode) {
  PutText(kPacket + 0x40, path);
  return Request(kOpen, 0, {kPacket + 0x40, mode});
}

u32 SmallConsole::Vectors(std::initializer_list<Buffer> buffers) {
  // The array has one fixed place, clear of the packet and of the path that Open writes, so each
  // call overwrites the array before it.
  constexpr u32 kArray = kPacket + 0x800;
  u32 at = kArray;
  for (const Buffer& buffer : buffers) {
    Memory::Write32(at, buffer.address);
    Memory::Write32(at + 4, buffer.length);
    at += 8;
  }
  return kArray;
}

void SmallConsole::PutText(u32 address, std::string_view text) {
  // One byte more than the text, for the closing zero.
  u8* const host = Memory::GetPointer(address, text.size() + 1);
  std::memcpy(host, text.data(), text.size());
  host[text.size()] = 0;
}

std::string SmallConsole::Text(u32 address, u32 length) {
  const u8* const host = Memory::GetPointer(address, length);
  return std::string(host, host + length);
}
