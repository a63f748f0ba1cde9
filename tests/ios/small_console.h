// The console around the I/O processor, as small as it gets: guest memory, a disc drive of the test
// and a flash file system in a folder of its own. Requests go through the registers, as the game's
// do.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <filesystem>
#include <initializer_list>
#include <string>
#include <string_view>

#include "guest_memory.h"

// What the disc services answer. A test sets it; every test begins with a fresh one.
struct DiscDouble {
  struct Read {
    u32 packet, destination, length;
    u64 offset, delay;
  };
  bool takesReads = false;    // on its own thread
  std::deque<Read> waiting;   // taken, not finished
  std::deque<Read> finished;  // to be handed back
  bool succeeds = true;
  u64 remainingMicros = 0;
};
extern DiscDouble g_disc;

class SmallConsole : public testing::Test {
 protected:
  static constexpr u32 kPacket = 0x80100000;
  static constexpr u32 kInput = 0x80110000;
  static constexpr u32 kOutput = 0x80120000;

  static constexpr u32 kMessage = 0xCD000000, kControl = 0xCD000004, kReplyMessage = 0xCD000008,
                       kFlags = 0xCD000030;

  static constexpr u32 kOpen = 1, kClose = 2, kRead = 3, kWrite = 4, kSeek = 5, kIoctl = 6,
                       kIoctlv = 7;

  void SetUp() override;

  // The folder of the title that runs, on the host.
  static std::filesystem::path TitleData();
  static std::filesystem::path NandRoot();
  static std::filesystem::path DataHome();  // of the program itself

  // Lays a request out and starts it.
  void Submit(u32 packet, u32 command, u32 fd, std::initializer_list<u32> arguments);
  // Waits for the reply, acknowledges it and gives its result.
  s32 TakeReply(u32 packet, u32 command);
  // All of it.
  s32 Request(u32 command, u32 fd, std::initializer_list<u32> arguments);
  s32 Open(std::string_view path, u32 mode = 1);

  // An array of buffers for Ioctlv.
  struct Buffer {
    u32 address, length;
  };
  u32 Vectors(std::initializer_list<Buffer> buffers);

  static void PutText(u32 address, std::string_view text);
  static std::string Text(u32 address, u32 length);
};
