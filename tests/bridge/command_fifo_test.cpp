// The command FIFO: packing stores into bursts, and what the command processor's registers show.
#include <gtest/gtest.h>

#include <stdexcept>

#include "bridge/cp_registers.h"
#include "bridge/cpu_fifo_capture.h"
#include "tests/interrupts/console_registers.h"
#include "tests/interrupts/device_doubles.h"

namespace {

// Stores to the command FIFO are gathered into bursts of 32 bytes, written to guest memory at the
// write pointer and, if the FIFO is linked, handed to the consumer. The tests set up the FIFO
// through its registers, capture stores of one to four bytes and then read memory, the pointers
// and the notes that DeviceDoubles takes in place of the consumer. The last test leaves the stores
// out and moves the pointers itself to follow the reader to a breakpoint. Registers and g_devices
// are global, so SetUp clears both.
constexpr u32 kBase = 0x00100000;

class CommandFifo : public ConsoleRegisters {
 protected:
  void SetUp() override {
    ConsoleRegisters::SetUp();
    g_devices = DeviceDoubles();
    SetFifo(0, 0, 0);
    for (u32 offset = 0; offset < 0x80; offset += 2) KelvaneCpRegister(offset) = 0;
  }
  static void SetFifo(u32 base, u32 end, u32 write) {
    Memory::Write32(0xCC00300C, base);
    Memory::Write32(0xCC003010, end);
    Memory::Write32(0xCC003014, write);
  }
  static void SetPair(u32 address, u32 value) {
    // The registers are 16 bits wide, low half first: 0x00840020 becomes 0x0020 at the address and
    // 0x0084 two bytes behind it.
    Memory::Write16(address, static_cast<u16>(value));
    Memory::Write16(address + 2, static_cast<u16>(value >> 16));
  }
  static u32 WritePointer() { return Memory::Read32(0xCC003014); }
  static void StoreWords(u32 count) {
    // Eight words make a burst. The last byte of word i is i, so byte 4 * i + 3 of the burst tells
    // which word it came from. A failed ASSERT_TRUE leaves this helper, not the test that called
    // it.
    for (u32 i = 0; i < count; ++i) ASSERT_TRUE(KelvaneGpuTryCaptureCpuFifo(0x01020300 + i, 4));
  }
};

// With all three addresses at 0 there is no place for the bytes; false tells the caller that the
// store was not taken.
TEST_F(CommandFifo, NoFifoNoCapture) { EXPECT_FALSE(KelvaneGpuTryCaptureCpuFifo(1, 4)); }

TEST_F(CommandFifo, EveryWidthFillsBurstsInOrder) {
  // Stores of these widths, over and over, until 64 bytes are written.
  constexpr u32 kPatterns[][3] = {{4, 4, 4}, {1, 1, 1}, {2, 4, 1}, {1, 4, 4}};
  for (const auto& widths : kPatterns) {
    SetFifo(kBase, kBase + 0x100, kBase);
    ClearKelvaneCpuFifoCapture();
    u8 next = 0;
    for (u32 written = 0, i = 0; written < 64; ++i) {
      // The last store is cut so that two bursts are filled exactly. {2, 4, 1} has written 63
      // bytes after nine rounds, so the next store of 2 becomes 1.
      const u32 width = std::min(widths[i % 3], 64 - written);
      if (width == 3) continue;
      u32 value = 0;
      // The stream counts up from 0, highest byte of a store first: a first store of four bytes is
      // 0x00010203. Memory must then hold i at offset i, whatever the widths were.
      for (u32 byte = 0; byte < width; ++byte) value = value << 8 | next++;
      ASSERT_TRUE(KelvaneGpuTryCaptureCpuFifo(value, width));
      written += width;
    }
    EXPECT_EQ(WritePointer(), kBase + 64);
    EXPECT_EQ(KelvaneCpuFifoPendingBytes(), 0u);
    for (u32 i = 0; i < 64; ++i) ASSERT_EQ(Memory::Read8(kBase + i), i) << widths[0] << widths[1];
  }
  EXPECT_TRUE(g_devices.bursts.empty()) << "nobody reads an unlinked FIFO";
}

TEST_F(CommandFifo, WrapsBehindTheBurstAtItsEnd) {
  // The end is the address of the last burst, not the first one behind it. The burst still goes to
  // kBase + 0x40, and then the pointer returns to the base, with bit 0x20000000 as the mark of the
  // wrap.
  SetFifo(kBase, kBase + 0x40, kBase + 0x40);
  StoreWords(8);
  EXPECT_EQ(Memory::Read32(kBase + 0x40), 0x01020300u);
  EXPECT_EQ(WritePointer(), 0x20000000u | kBase);
  StoreWords(8);
  EXPECT_EQ(WritePointer(), 0x20000000u | (kBase + 0x20)) << "the wrap stays noted";
}

TEST_F(CommandFifo, LinkedBurstsReachTheConsumer) {
  SetFifo(kBase, kBase + 0x40, kBase + 0x40);
  Memory::Write16(0xCC000002, kCpLink);
  // The ninth word begins a new burst, which stays pending with its 4 bytes until the reset below.
  StoreWords(9);
  ASSERT_EQ(g_devices.bursts.size(), 1u);
  EXPECT_EQ(g_devices.bursts[0][3], 0);
  EXPECT_EQ(g_devices.bursts[0][31], 7);
  EXPECT_EQ(KelvaneCpPair(kCpWritePointer), kBase) << "without the wrap bit";

  // Writing 0 is no reset; 1 drops the pending bytes and tells the consumer once.
  Memory::Write32(0xCC003018, 0);
  EXPECT_EQ(KelvaneCpuFifoPendingBytes(), 4u);
  Memory::Write32(0xCC003018, 1);
  EXPECT_EQ(KelvaneCpuFifoPendingBytes(), 0u);
  EXPECT_EQ(g_devices.fifoResets, 1);
}

TEST_F(CommandFifo, RefusesBrokenSetups) {
  SetFifo(kBase, kBase + 0x40, kBase + 0x60);
  EXPECT_THROW(KelvaneGpuTryCaptureCpuFifo(1, 4), std::logic_error);
  SetFifo(kBase, kBase + 0x40, kBase);
  EXPECT_THROW(KelvaneGpuTryCaptureCpuFifo(1, 3), std::logic_error);
  // No memory answers at these addresses. Seven words are merely gathered; the eighth completes
  // the burst, whose write fails, and the write pointer must not move on for a burst that was not
  // stored.
  SetFifo(0x02000000, 0x02000100, 0x02000000);
  for (int i = 0; i < 7; ++i) KelvaneGpuTryCaptureCpuFifo(1, 4);
  EXPECT_THROW(KelvaneGpuTryCaptureCpuFifo(1, 4), Memory::AccessViolation);
  EXPECT_EQ(WritePointer(), 0x02000000u);
}

// The breakpoint stands where the reader arrives. Whether the consumer thread decodes or the caller
// does, the game sees the same.
TEST_F(CommandFifo, StopsAtTheBreakpoint) {
  for (const bool thread : {false, true}) {
    g_devices = DeviceDoubles();
    g_devices.consumerThread = thread;
    // Write pointer and breakpoint are the same address. While the breakpoint is not enabled, the
    // reader arrives there without being held, and the pair at 0x30 drops from 5 to 0.
    SetPair(0xCC000034, 0x00840020);
    SetPair(0xCC00003C, 0x00840020);
    SetPair(0xCC000030, 5);
    Memory::Write16(0xCC000002, kCpReadEnable | kCpLink);
    EXPECT_EQ(Memory::Read16(0xCC000000), kCpIdle) << thread;
    EXPECT_EQ(KelvaneCpPair(kCpReadPointer), 0x00840020u) << "the reader has caught up";
    EXPECT_EQ(KelvaneCpPair(0x30), 0u);
    EXPECT_EQ(g_devices.fifoResumes, 1);
    EXPECT_FALSE(KelvaneGpuCpReadBlocked());

    g_devices.atPacketBoundary = false;
    Memory::Write16(0xCC000002, 0x33);
    EXPECT_EQ(Memory::Read16(0xCC000000), 0) << "inside a packet nothing is reported";
    g_devices.atPacketBoundary = true;
    EXPECT_TRUE(KelvaneGpuCpInterruptPending());
    EXPECT_TRUE(MemoryKelvaneCpBreakpointPollReady());
    EXPECT_TRUE(KelvaneGpuCpReadBlocked());
    EXPECT_EQ(g_devices.breakpointReports, thread ? 1 : 0);

    SetPair(0xCC000034, 0x00840040);
    EXPECT_EQ(Memory::Read16(0xCC000000), kCpIdle | kCpBreakpointReached);
    EXPECT_EQ(KelvaneCpPair(kCpReadPointer), 0x00840020u) << "new bursts wait behind it";

    // With the breakpoint disabled the reader goes on and takes the 0x20 bytes that waited.
    Memory::Write16(0xCC000002, kCpReadEnable | kCpLink);
    EXPECT_EQ(Memory::Read16(0xCC000000), kCpIdle);
    EXPECT_EQ(KelvaneCpPair(kCpReadPointer), 0x00840040u);
    EXPECT_FALSE(KelvaneGpuCpReadBlocked());
    // Reading is turned off again, as the next pass replaces the doubles but not the registers.
    Memory::Write16(0xCC000002, 0);
  }
}

}  // namespace
