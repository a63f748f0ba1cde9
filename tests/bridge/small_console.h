// Guest memory, the renderer in a window that only the test sees, and the bridge between them.
//
// The commands of test::CommandBytes go through the game's stores. Run with and without the consumer
// thread: the pictures are the same.
#pragma once

#include <span>

#include "../memory/console_memory.h"
#include "tests/ochre/support/command_bytes.h"
#include "tests/ochre/support/test_renderer.h"
#include "tests/ochre/support/textured_commands.h"

class SmallConsole : public ConsoleMemory {
 protected:
  static constexpr u32 kFrameBuffer = 0x80800000;

  static void SetUpTestSuite();
  void SetUp() override;

  // Where the game's own library puts them: a FIFO in memory that the graphics processor follows.
  static void LinkFifo();
  // Stores them as translated code does.
  static void Store(std::span<const u8> commands);
  // Pads the last burst and waits until everything is decoded.
  static void Finish();
  // Finish, then what the renderer's frame buffer holds.
  static test::Picture Picture();

  static test::TestRenderer* renderer;
};

// The registers that copy the whole frame buffer to a screen buffer.
test::CommandBytes& CopyToScreen(test::CommandBytes& commands, u32 guestAddress, bool clear = false);
